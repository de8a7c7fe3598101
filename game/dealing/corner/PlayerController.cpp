/*
 * Runs a street player's trade on the peer that owns him: his corner, goods, cash, supplier and
 * employees. OnFrame first settles whether he still has his corner and whether the supplier is
 * due, then picks whom or what the use button acts on and hands a press to Use. A talk hides his
 * screens when it starts, and when it ends its dialogue variables become goods, cash or a hired
 * employee. Changes of stock and of sellMode are followed by CheckSellPoints, so that the corners
 * on offer match what he can do. A copy on another peer switches itself off in OnStart and takes
 * its values from ReadState.
 */
#include "game/dealing/corner/PlayerController.h"

#include "engine/animation/Animator.h"
#include "engine/navigation/Navigation.h"
#include "engine/physics/Colliders.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/storage/Preferences.h"
#include "game/character/Attributes.h"
#include "game/character/CharacterInventory.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/CharacterModels.h"
#include "game/character/CharacterShooting.h"
#include "game/character/EventBus.h"
#include "game/dealing/corner/DrugBuyerSpawn.h"
#include "game/dealing/corner/SellPoint.h"
#include "game/dealing/dialogue/DialogueManager.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/people/NPCStateMachine.h"
#include "game/dealing/people/SupplierGlobalController.h"
#include "game/dealing/screens/PhoneController.h"
#include "game/dealing/screens/UIController.h"
#include "game/match/MPPlayer.h"
#include "game/profile/PlayerInfoController.h"
#include "game/profile/UIDataSaver.h"
#include "game/rig/Aim.h"
#include "game/rig/MotionAnimator.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

COMPONENT(PlayerController) {
    using T = PlayerController;
    field("WeedImage", &T::WeedImage).Help("An icon of the interface");
    field("characters", &T::characters).Help("Templates of the main menu's loadout. Their looks are among those beside it");
    field("playersDealer", &T::playersDealer).Help("His supplier: a template that the settings of the room service list");
    field("playerUI", &T::playerUI).Help("What only he sees, with the phone. Inactive");
    field("othersMarks", &T::othersMarks).Help("What only the others see of him. Inactive");
}

// Deaths and respawns are told as in a match, which asks whose the character is.
void PlayerController::OnCreate() {
    const RoomView* view = Owner().Get<RoomView>();
    const RoomPlayer* owner = view ? view->OwnerPlayer() : nullptr;
    // Without an owner in the room there is no number to give, so neither a match player nor a
    // look is set.
    if (!owner) return;
    // The cast gives both branches one type, MPPlayer&, through which the number is set whichever
    // of the two was added.
    MPPlayer& player = IsMine() ? static_cast<MPPlayer&>(Owner().Add<MPLocalPlayer>()) : Owner().Add<MPRemotePlayer>();
    player.ID = owner->ActorNumber();
    CharacterModels* looks = Owner().Get<CharacterModels>();
    if (!looks) return;
    // The first creation value is the look. Without one the player's number decides, and the
    // remainder keeps it within the looks there are: of 4 looks, player 6 gets (6 - 1) % 4 = 1.
    looks->SetActiveIndex(view->CreationValue<int32_t>(0).value_or(player.ID - 1) % looks->Count());
    constexpr Color Tops[] = {Rgb(0x2F6690), Rgb(0x4F7942), Rgb(0xC08A2E)};  // of those who come after one with the same look
    const int32_t top = view->CreationValue<int32_t>(1).value_or(0);
    // Tops are numbered from 1, so 2 picks Tops[1]. With 0, or a number above 3, the look keeps
    // its own top.
    if (top > 0 && top <= std::ssize(Tops)) looks->SetTopColor(Tops[top - 1]);
}

// Takes the first name in the loadout that leads to a look: the name finds a template, its Person
// has a recipe, and the recipe has an index among the looks. A name that fails at one of these
// steps is passed over.
int32_t PlayerController::ChosenLook() const {
    const std::optional<PlayerEquipmentInfoData>& loadout = *UIDataSaver::currentPlayerEquipmentInfoData;
    // No loadout, or one without a list, gives an empty vector, so the loop is skipped and his
    // number decides.
    for (const std::string& name :
         loadout ? loadout->playerEquipmentList.value_or(std::vector<std::string>()) : std::vector<std::string>()) {
        const auto chosen = std::ranges::find(characters, name, [](const auto& character) { return character->Name(); });
        const Person* person = chosen == characters.end() ? nullptr : (*chosen)->Get<Person>();
        const CharacterModels* looks = Owner().Get<CharacterModels>();
        if (const auto look = person && looks ? looks->IndexOf(person->recipe.Get()) : std::nullopt) return *look;
    }
    // This is the number OnCreate falls back to as well, before the remainder is taken.
    return RoomClient::LocalPlayer()->ActorNumber() - 1;
}

void PlayerController::OnStart() {
    // Being disabled is also the mark of a copy later on: OnTriggerEnter and OnDestroy ask
    // Enabled() and do nothing for it.
    if (!IsMine()) {
        if (othersMarks) othersMarks->SetActive(true);
        return SetEnabled(false);
    }
    drugs[Weed].Icon = WeedImage;
    playerUIController_ = Owner().Get<UIController>();
    characterLocomotion_ = Owner().Get<CharacterLocomotion>();
    playerUI->SetActive(true);
    Ref(Owner().Get<CharacterShooting>())->answersByNumber = [this] { return MeansAnswer(); };
    if (SceneCamera* camera = SceneCamera::Main(GetStage())) camera->opensFor = Owner();  // people pass close by
    EventBus::ListenOn(Owner(), *this, "OnDeath",
                       [this](Vec3, Vec3, SceneObject*) { ExitSellMode(/*isLeftToEmployee=*/false); });
    EventBus::ListenOn(Owner(), *this, "OnHealthDamage", [this](float, Vec3, Vec3, SceneObject*, Collider*) { NoticeHit(); });
    TakeUpgrades();
    MeetSupplier();
    CheckSellPoints();
    StartRoutine(KeepDeeds());
}

// What he did counts for good, also if he leaves before the time is over or his game is killed.
Routine PlayerController::KeepDeeds() {
    while (true) {
        // The wait comes first, so what he did in the last seconds before he goes is left by
        // OnDestroy.
        co_await Seconds(3);
        LeaveDeeds();
    }
}

void PlayerController::OnDestroy() {
    if (Enabled()) LeaveDeeds();
}

// Those since the last time. All that he is paid is for goods, which he or his employees have sold.
void PlayerController::LeaveDeeds() {
    const auto* weapons = Owner().Get<CharacterShooting>();
    const int shots = weapons ? weapons->Shots() : 0;
    // These are totals since he came. With 3 hits of 8 shots the accuracy is 37.5, rounded to 38,
    // and without a shot it is 0. Goods sold follow from earned_, which purchases don't lower: 70
    // earned at 10 each are 7 sold.
    const PlayerStats all{.Kills = playerKills,
                          .Deaths = playerDeaths,
                          .Accuracy = shots > 0 ? std::round(100.0f * weapons->Hits() / shots) : 0,
                          .Headshots = playerHeadshots,
                          .TotalMoneyEarned = earned_,
                          .TotalDrugsSold = earned_ / SalePrice};
    // The totals become the new base before they are handed over, so no deed is handed over twice.
    // If he had 5 kills last time and has 7 now, 2 are left. Accuracy is a ratio and can't be
    // added up, so it goes as it stands.
    const PlayerStats left = std::exchange(left_, all);
    if (all == left) return;
    PlayerInfoController::LeaveDeeds({.Kills = all.Kills - left.Kills,
                                      .Deaths = all.Deaths - left.Deaths,
                                      .Accuracy = all.Accuracy,
                                      .Headshots = all.Headshots - left.Headshots,
                                      .TotalMoneyEarned = all.TotalMoneyEarned - left.TotalMoneyEarned,
                                      .TotalDrugsSold = all.TotalDrugsSold - left.TotalDrugsSold});
}

bool PlayerController::IsFighting() const {
    constexpr double Moment = 3;  // s
    // NoticeHit and each frame in which he aims set foughtAt_ anew, so the 3 s run from the last
    // of these. It starts at -1000, so that he isn't fighting when the clock is at 0.
    return GetStage().Time.Now().Elapsed < foughtAt_ + Moment;
}

// Whoever is shot at while he talks has his hands free at once.
void PlayerController::NoticeHit() {
    foughtAt_ = GetStage().Time.Now().Elapsed;
    DialogueManager* talk = DialogueManager::Instance->Get();
    // IsWith keeps a hit on him from ending a talk that somebody else has.
    if (talk && talk->IsWith(Owner())) talk->TurnAway();
}

// Number keys answer people. Somebody comes up to him, or a talk has just ended: he means the answer, and no weapon. One answer
// too many is forgiven for longer. After he has hired somebody, it is until he moves: he may not have noticed that he no longer
// works here.
bool PlayerController::MeansAnswer() {
    constexpr float Near = 4, Step = 0.3f;    // m
    constexpr double Moment = 1, ForOne = 3;  // s
    // A fight is asked about first, and leaves the two marks below as they are for a later press.
    if (IsFighting()) return false;
    const double sinceTalk = GetStage().Time.Now().Elapsed - talkedAt_;
    // Asking uses up both marks, so this has to be called once for each press of a number. If he
    // presses 2.5 s and 2.8 s after a talk, the first press is within the 3 s for one answer, but
    // the second is past 1 s and means a weapon, unless somebody is coming up to him.
    const bool isFirst = std::exchange(isTalkFresh_, false);
    const std::optional<Vec3> relievedAt = std::exchange(relievedAt_, std::nullopt);
    if (relievedAt && Distance(*relievedAt, Owner().Position()) < Step) return true;
    const auto comesToHim = [this](const NPCStateMachine* person) {
        return person->currentState == NPCStateMachine::NPCState::ApproachGoal && !person->IsDead() &&
               person->goal == &Owner() && Distance(person->Owner().Position(), Owner().Position()) < Near;
    };
    return sinceTalk < (isFirst ? ForOne : Moment) || std::ranges::any_of(GetStage().FindAll<NPCStateMachine>(), comesToHim);
}

bool PlayerController::IsMine() const { return Ref(Owner().Get<RoomView>())->IsMine(); }

void PlayerController::TakeUpgrades() {
    AttributeManager& attributes = *Ref(Owner().Get<AttributeManager>());
    const int health = Preferences::GetInt("health"), armor = Preferences::GetInt("armor");
    Attribute *body = attributes.Find("Health"), *vest = attributes.Find("Armor");
    // Each level adds 10 to the maximum, so level 3 gives 130. Armor is set to the stored number
    // itself. At 0 or below, either stays as it is.
    if (body && health > 0) body->Max = 100 + 10 * static_cast<float>(health);
    if (vest && armor > 0) vest->SetValue(static_cast<float>(armor));
}

void PlayerController::MeetSupplier() {
    constexpr float Away = 15, Reach = 20;  // m
    const RoomPlayer* player = RoomClient::LocalPlayer();
    if (!player) return;  // the connection to the room has just gone
    // The direction is a fixed one, whichever way he faces. If no pedestrian ground lies within
    // reach of that point, the point itself is used.
    const Vec3 there = Owner().Position() + Forward * Away;
    const std::optional<Vec3> ground = Navigation::NearestPoint(there, Reach, {.Areas = MaskOf(NavArea::Pedestrians)});
    const RoomArray look{player->ActorNumber() - 1};  // so that friends tell theirs apart
    SceneObject* dealer = RoomClient::Instantiate(playersDealer->Name(), ground.value_or(there), Identity, look);
    // When nobody could be created, myDealer_ isn't touched, and WaitForSupplier tries again after
    // its Absence.
    if (!dealer) return;
    myDealer_ = dealer;
    Ref(dealer->Get<NPCStateMachine>())->goal = Owner();
    Ref(dealer->Get<SupplierGlobalController>())->Welcome(Owner());
}

NPCStateMachine* PlayerController::Supplier() const {
    auto* supplier = myDealer_ ? myDealer_->Get<NPCStateMachine>() : nullptr;
    return supplier && !supplier->IsDead() ? supplier : nullptr;
}

// The supplier goes when his player does, or else stays where they have talked. He looks in again on one who has run out, and
// not so soon on one who wanted nothing.
void PlayerController::WaitForSupplier() {
    constexpr double Absence = 15, Pause = 5, AfterNo = 60;  // s
    NPCStateMachine* supplier = Supplier();
    const bool stands = supplier && supplier->currentState == NPCStateMachine::NPCState::Idle;
    const double now = GetStage().Time.Now().Elapsed;
    // The wait starts over in each frame in which a living supplier is busy, he works a corner or
    // he has goods. So one who sells out at the wall has to leave it before the time begins to
    // run.
    if ((supplier && !stands) || sellMode || HasGoods()) suppliedAt_ = now;
    // If the last such moment was at 100 s, an idle supplier comes again after 105 s, or after 160
    // s if he wanted nothing. With no living supplier, a new one is sent for after 115 s.
    if (now <= suppliedAt_ + (!supplier ? Absence : wantedNothing_ ? AfterNo : Pause)) return;
    // Set before the attempt, so that one which fails is repeated after the full wait and not in
    // the next frame.
    suppliedAt_ = now;
    if (!supplier) return MeetSupplier();
    Ref(supplier->Owner().Get<SupplierGlobalController>())->Welcome(Owner());
    supplier->ComeAgain();
}

// What he can use: who listens to him, or else a corner.

void PlayerController::OnTriggerEnter(Collider& other) {
    if (!Enabled()) return;
    const std::string_view tag = other.Owner().Tag();
    // While he sells, currentSellPoint is the corner he works, and another trigger must not
    // replace it.
    if (tag == "SellPoint" && !sellMode) currentSellPoint = other.Owner();
    if (tag == "EmployeeTrigger" || tag == "SupplierTrigger") talkTriggers_.emplace_back(other.Owner());
}

void PlayerController::OnTriggerExit(Collider& other) {
    // EnterSellPoint moves him to the wall, which may take him out of the trigger. The corner has
    // to outlast that, since OnFrame and ExitSellMode use it without a test while sellMode is set.
    if (!sellMode && currentSellPoint == other.Owner()) currentSellPoint = nullptr;
    if (std::erase(talkTriggers_, Ref(other.Owner())) > 0 && heard_ == other.Owner().Parent()) heard_ = nullptr;
}

// Whom he looks at and stands nearest to. Whoever he has just talked to makes way for others, and doesn't keep him from a
// corner or at it. Nobody tells that he left a trigger which was switched off, as each is after a talk. When it is on again, he
// enters it anew.
SceneObject* PlayerController::WhoListens() {
    constexpr float ArmsLength = 1, WayMade = 3;  // m
    std::erase_if(talkTriggers_, [](const Ref<SceneObject>& trigger) { return !trigger || !trigger->IsActive(); });
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const Vec3 view = camera ? camera->Owner().Forward() : Owner().Forward();
    // Measuring from a point 1 m ahead favours whom he looks at: somebody 1.5 m in front is 0.5 m
    // from it, somebody 1.5 m behind is 2.5 m from it.
    const Vec3 before = Owner().Position() + Normalized(Flat(view)) * ArmsLength;
    SceneObject* listener = nullptr;
    float nearest = INFINITY;
    for (const Ref<SceneObject>& trigger : talkTriggers_) {
        SceneObject* person = trigger->Parent();
        const bool wasHeard = heard_ == person;
        // Whoever was heard last counts as 3 m farther off. At 0.5 m he ranks as 3.5 m and loses
        // to another at 2 m, but alone he can still be talked to.
        const float distance = Distance(person->Position(), before) + (wasHeard ? WayMade : 0);
        if (distance >= nearest || (currentSellPoint && wasHeard)) continue;
        listener = person;
        nearest = distance;
    }
    return listener;
}

void PlayerController::OnFrame() {
    if (sellMode && Ref(currentSellPoint->Get<DrugBuyerSpawn>())->CurrentPlayer() != &Owner())
        ExitSellMode(/*isLeftToEmployee=*/false);  // somebody else was a moment quicker
    // Nobody tells him that he left the trigger of a corner which was switched off. When it is on again, he enters it anew.
    if (!sellMode && currentSellPoint && !Ref(currentSellPoint->Get<SellPoint>())->CanBeTaken()) currentSellPoint = nullptr;
    if (Ref(Owner().Get<Aim>())->IsAiming()) foughtAt_ = GetStage().Time.Now().Elapsed;
    WaitForSupplier();
    playerUIController_->ShowStock(drugs[Weed].Count);
    // The steps above also run for a dead player, so his corner and supplier are kept up to date.
    // What follows offers him something to do, and is cleared instead.
    if (!characterLocomotion_->IsAlive()) {
        playerUIController_->MarkListener(nullptr);
        playerUIController_->ToggleUseButton(false);
        return playerUIController_->Advise("");
    }
    const bool hasCorner = static_cast<bool>(currentSellPoint);
    SceneObject* listener = WhoListens();
    playerUIController_->MarkListener(listener);
    const bool isSupplier = listener && listener->Get<SupplierGlobalController>();
    // The order is that of Use, where a listener comes before the corner, so that the label names
    // what a press will do.
    const char* use = isSupplier ? "Talk to the supplier"
                      : listener ? "Talk to your dealer"
                      : sellMode ? "Leave the corner"
                                 : "Sell here";
    playerUIController_->ToggleUseButton(listener || hasCorner, use);
    // With an employee, or at a corner he hasn't taken, the label is enough. Otherwise the advice
    // is shown, also beside a supplier.
    const bool saysButtonAll = listener ? !isSupplier : hasCorner && !sellMode;
    playerUIController_->Advise(saysButtonAll ? "" : WhatToDo());
    if (playerUIController_->UseWasPressed() && (listener || hasCorner)) Use(listener);
}

std::string_view PlayerController::WhatToDo() const {
    const bool hasGoods = HasGoods();
    // The tests go from the most pressing to the least, and the first that holds wins. The views
    // returned point to string literals, which outlive the call.
    if (hasGoods && Phone().HasToRestock()) return "Your dealer needs goods. Walk up, or call all of them with C";
    if (sellMode) return hasGoods ? "Buyers walk up to you" : "Sold out. Leave the corner, and your supplier looks in";
    if (hasGoods && std::ranges::any_of(SellPoint::All(), &SellPoint::CanBeTaken))
        return "Sell at a corner that is green on the map";
    if (hasGoods && recruitedCurrent > 0) return "All corners are taken. Call your dealers with C, and hand them your goods";
    if (hasGoods) return "All corners are taken. Wait until one is green on the map";
    return Supplier() ? "Your supplier has goods for you" : "Your supplier looks in soon";
}

void PlayerController::Use(SceneObject* listener) {
    constexpr double ShortestStay = 2;  // s; a second press in a hurry changes nothing
    if (auto* employee = listener ? listener->Get<EmployeeController>() : nullptr) return employee->TalkToPlayer(Owner());
    if (auto* supplier = listener ? listener->Get<SupplierGlobalController>() : nullptr) return supplier->AskForStock(Owner());
    // The shortest stay holds for taking and leaving a corner, and not for talks, which have
    // returned above. After a change at 50 s, a press counts once 52 s are past.
    if (GetStage().Time.Now().Elapsed <= changedAt_ + ShortestStay) return;
    if (sellMode) ExitSellMode(/*isLeftToEmployee=*/false);
    else EnterSellPoint();
}

// At the corner

void PlayerController::EnterSellPoint() {
    if (!currentSellPoint || sellMode) return;
    // Has to be set before CheckSellPoints, which then withdraws the offer of all corners, and
    // before Lean, whose ShareInput reads it.
    sellMode = true;
    changedAt_ = GetStage().Time.Now().Elapsed;
    DrugBuyerSpawn& buyers = *Ref(currentSellPoint->Get<DrugBuyerSpawn>());
    buyers.player = true;
    buyers.SetPlayer(RoomView::IdOf(&Owner()));
    buyers.StartSpawning();
    CheckSellPoints();

    // Kept before he is moved, because ExitSellMode puts him back there.
    placeBefore_ = Owner().Position();
    const SceneObject& place = Ref(currentSellPoint->Get<SellPoint>())->SellPlayerPosition();
    Owner().SetPositionAndRotation(place.Position(), place.Rotation());
    Ref(Owner().Get<ThirdPersonController>())->LookAlong(place.EulerAngles().y - 95);  // along the wall, and the street
    if (ItemSetManager* hands = Owner().Get<ItemSetManager>()) hands->UnequipAll();
    Lean(true);
}

// He is where he stood before, and looks the same way. At the wall there may be his employee now, who needs room.
void PlayerController::ExitSellMode(bool isLeftToEmployee) {
    // Death, a lost corner, a hired employee and the button can all lead here. The exchange lets
    // the first call do the work, and a further one returns at once.
    if (!std::exchange(sellMode, false)) return;
    changedAt_ = GetStage().Time.Now().Elapsed;
    // From here on currentSellPoint is null, so whoever needs the corner has to read it before he
    // calls this.
    DrugBuyerSpawn& buyers = *Ref(std::exchange(currentSellPoint, nullptr)->Get<DrugBuyerSpawn>());
    buyers.DestroyAllSpawnedCustomers();
    // With an employee taking over, the point isn't freed, so it doesn't go on offer in between.
    if (!isLeftToEmployee) buyers.SetPlayer(0);
    Lean(false);
    constexpr float Room = 1.2f;  // m
    const Vec3 wall = Owner().Position();
    const bool isInTheWay = isLeftToEmployee && Distance(placeBefore_, wall) < Room;
    // If he stood 0.8 m from the wall place and an employee takes over, he is put 1.2 m forward of
    // it. From 3 m away he simply goes back. A dead player isn't moved.
    if (characterLocomotion_->IsAlive()) Owner().SetPosition(isInTheWay ? wall + Owner().Forward() * Room : placeBefore_);
    CheckSellPoints();
}

void PlayerController::Lean(bool leans) {
    Ref(Owner().Get<ThirdPersonController>())->BlockPlayer(/*blockMovement=*/leans, /*blockCamera=*/false);
    Animator& animator = *Ref(Owner().Get<Animator>());
    animator.SetBool("WallLeanBool", leans);
    if (leans) ShowGait(animator, Zero);
    // Reads sellMode, so both callers change that before they call Lean.
    ShareInput();
}

// He stands as on his own leaderboard, for which he collects the takings.
void PlayerController::WriteState(NetWriter& out) {
    // Points are 100 for each rival shot, corner and recruit, plus his cash: 2 rivals, 1 corner, 1
    // recruit and 50 in cash make 450. An employee who still holds 30 brings it to 480.
    int32_t points = Points();
    for (const EmployeeController* employee : Employees()) points += employee->dealerCash;
    out.Write(sellMode, points, playerKills, playerDeaths, playerRecruited);
}

void PlayerController::ReadState(NetReader& in, const RoomMessage&) {
    // The order must be the one in which WriteState writes. points_ is what Points() returns on a
    // copy.
    in.ReadInto(sellMode, points_, playerKills, playerDeaths, playerRecruited);
    Ref(Owner().Get<Animator>())->SetBool("WallLeanBool", sellMode);
}

// What he has

bool PlayerController::HasGoods() const {
    return std::ranges::any_of(drugs, [](const auto& stock) { return stock.second.Count > 0; });
}

void PlayerController::CheckSellPoints() {
    // All corners are offered or none. Call this after each change of his goods or of sellMode, or
    // the offers no longer fit.
    for (SellPoint* point : SellPoint::All()) point->Offer(HasGoods() && !sellMode);
}

DealResult PlayerController::Deals() const {
    // The second value is rivalsShot and not playerKills, so other kills bring no points.
    return {playerCash, rivalsShot, playerSpots, playerRecruited, earned_ / SalePrice};
}

void PlayerController::CountCorner(const SceneObject& point) {
    // A corner counts once, however much is sold there.
    if (std::ranges::find(corners_, &point) == corners_.end()) corners_.emplace_back(point);
    playerSpots = static_cast<int32_t>(corners_.size());
}

void PlayerController::RecieveCash(int32_t payment) {
    playerCash += payment;
    // A purchase comes in as a negative payment, and lowers the cash alone. After three sales and
    // a purchase for 20, he has 10 in cash, but 30 earned and 3 sold.
    earned_ += std::max(payment, 0);
    playerUIController_->UpdateCashString(playerCash);
}

void PlayerController::RemoveDrugs(const std::string& drugName, int32_t volume) {
    // A name he doesn't have yet gets an entry with 0, and stays at 0. Taking 10 from 4 leaves 0
    // as well.
    int32_t& count = drugs[drugName].Count;
    count = std::max(count - volume, 0);
    CheckSellPoints();
}

void PlayerController::ReceiveDrugs(int32_t amountReceived) {
    drugs[Weed].Count = amountReceived;
    CheckSellPoints();
}

void PlayerController::GiveDrugsToEmployee(SceneObject& actor) {
    constexpr int32_t Share = 10;
    // Of 25 he hands over 10 and keeps 15, and of 6 he hands over all.
    const int32_t given = std::clamp(drugs[Weed].Count, 0, Share);
    RemoveDrugs(Weed, given);
    Ref(actor.Get<EmployeeController>())->RecieveDrugs(Weed, given);
}

// Conversations

void PlayerController::DisableInput() {
    playerUI->SetActive(false);
    ShareInput();
}

void PlayerController::EnableInput() {
    playerUI->SetActive(true);
    ShareInput();
}

// At the wall his arms are folded, also after a talk.
void PlayerController::ShareInput() { EventBus::RaiseOn(Owner(), "OnEnableGameplayInput", playerUI->IsActive() && !sellMode); }

// A purchase adds to what he has then: he may sell meanwhile.
void PlayerController::OnConversationStart(SceneObject& other) {
    if (!IsMine()) return;
    if (!sellMode) FaceTo(Owner(), other);
    DisableInput();
    stockBeforeTalk_ = drugs[Weed].Count;
    Dialogue::Set("Weed", stockBeforeTalk_);
    // Cleared at the start, so that a sale from an earlier talk isn't paid again at the end of
    // this one.
    Dialogue::Set("SellsOne", false);
}

void PlayerController::OnConversationEnd(SceneObject& other) {
    if (!IsMine()) return;
    heard_ = other;
    talkedAt_ = GetStage().Time.Now().Elapsed;
    isTalkFresh_ = true;
    EnableInput();
    const auto* supplier = other.Get<SupplierGlobalController>();
    if (supplier && Dialogue::GetBool("getDrugs")) {
        // Adds what the talk changed, and not the number it ended with. If he began with 5, the
        // talk ended at 25 and he has 3 by now, he gets 3 + 25 - 5 = 23.
        ReceiveDrugs(drugs[Weed].Count + Dialogue::GetInteger("Weed") - stockBeforeTalk_);
        RecieveCash(-supplier->cost);
        wasSupplied = true;
    }
    // Without goods there is no sale and no pay. The corner is counted here, before Hire below can
    // take him away from it.
    if (Dialogue::GetBool("SellsOne") && HasGoods()) {
        if (sellMode) CountCorner(*currentSellPoint);
        RecieveCash(SalePrice);
        RemoveDrugs(Weed, 1);
    }
    // Asked after the purchase was added, so it is true just when he leaves the talk with nothing
    // to sell. WaitForSupplier then takes the longer pause.
    if (supplier) wantedNothing_ = !HasGoods();
    if (other.Get<EmployeeController>() && Dialogue::GetBool("EmployeeThisStaff")) Hire(other);
}

void PlayerController::Hire(SceneObject& employee) {
    ++recruitedCurrent;
    // Keeps the peak: with three hired, one run away and another hired, it stays 3.
    playerRecruited = std::max(playerRecruited, recruitedCurrent);
    GiveDrugsToEmployee(employee);
    // From now on Employees() finds this one, so his cash counts in the points and is collected at
    // the end.
    Ref(employee.Get<EmployeeController>())->EmployerPlayer = Owner();
    if (!sellMode) return;
    ExitSellMode(/*isLeftToEmployee=*/true);
    // Taken after ExitSellMode has moved him, since MeansAnswer measures from here whether he has
    // stepped away.
    relievedAt_ = Owner().Position();
}

// Employees

PhoneController& PlayerController::Phone() const { return *Ref(playerUI->Get<PhoneController>()); }

void PlayerController::EmployeeHasRunAway() {
    --recruitedCurrent;
    CheckSellPoints();
}

void PlayerController::RecieveNotification(const std::string& message, SceneObject& employee) {
    Phone().RecieveMessage(message, employee);
}

std::vector<EmployeeController*> PlayerController::Employees() const {
    // The stage is searched on each call and EmployerPlayer decides, so there is no list of
    // employees to keep in step when one is hired or lost.
    std::vector<EmployeeController*> employees = GetStage().FindAll<EmployeeController>();
    std::erase_if(employees, [this](const EmployeeController* each) { return each->EmployerPlayer != &Owner(); });
    return employees;
}

void PlayerController::CollectTakings() {
    for (EmployeeController* employee : Employees()) employee->PayThePlayer();
}

void PlayerController::AddToContacts(SceneObject& employee) { Phone().AddToContacts(employee); }

void PlayerController::RemoveFromContacts(SceneObject& employee) { Phone().RemoveFromContacts(employee); }

}  // namespace game
