/*
 * Turns the local player's input into shots that every peer replays. OnFrame chooses a weapon and
 * pulls the trigger, and Shoot finds what is hit and calls Fire on all peers. For a shot that hits
 * at once, Strike reports to the master client, which checks the hit, passes it on through ShowHit
 * and does the harm. A projectile flies on each peer until the owner's copy hits and GoOff sets
 * off the blast. Magazines aren't sent: each peer counts them from Fire and Reload, judged by the
 * time of sending.
 */
#include "game/character/CharacterShooting.h"

#include "engine/base/Random.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/relay/RoomCalls.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/Damage.h"
#include "game/character/EventBus.h"
#include "game/character/Sounds.h"
#include "game/character/TrajectoryObject.h"
#include "game/character/shots/ShotEffects.h"
#include "game/fright/Alarm.h"
#include "game/rig/Aim.h"
#include "game/rig/InputHandler.h"
#include "game/rig/WeaponManager.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(CharacterShooting) {
    field.Order(11);  // the character has moved
}
ROOM_CALLS(CharacterShooting) {
    calls.Add<&CharacterShooting::Fire>();
    calls.Add<&CharacterShooting::Reload>();
    calls.Add<&CharacterShooting::GoOff>();
    calls.Add<&CharacterShooting::ReportHit>();
    calls.Add<&CharacterShooting::ShowHit>();
}

namespace {

constexpr int WeaponGroup = 0;  // of the item sets
constexpr float Slack = 10;     // m; where a copy stands, its owner was a moment ago

// The sender's clock, but not further back than a message may take. Else whoever rests could fire all at once.
double TimeOf(const RoomMessage& message) {
    constexpr double LongestWay = 0.5;
    // At server time 10.2 a message sent at 10.0 counts as 10.0, but one stamped 9.0 counts as
    // 9.7.
    return std::max(message.SentAt, RoomClient::ServerTime() - LongestWay);
}

}  // namespace

void CharacterShooting::OnCreate() {
    view_ = Owner().Get<RoomView>();
    aim_ = Owner().Get<Aim>();
    character_ = Owner().Get<CharacterLocomotion>();
    inventory_ = Owner().Get<CharacterInventory>();
    items_ = Owner().Get<ItemSetManager>();
    input_ = Owner().Get<InputHandler>();
    inventory_->OnLoaded.Add(this, [this] { TakeLoadout(); });
    EventBus::ListenOn(Owner(), *this, "OnRespawn", [this] { inventory_->LoadDefaultLoadout(); });
}

// What it holds

// After a death, or a round, a player holds what he held before.
void CharacterShooting::TakeLoadout() {
    // A new loadout comes with full magazines. The running reload is dropped too, or it would
    // later clear the count of a weapon that has been fired since.
    used_.clear();
    hasFired_ = false;
    reloading_ = nullptr;
    // The first item comes first, so that the hands aren't empty if the remembered weapon belongs
    // to another loadout.
    if (!inventory_->Items().empty()) items_->Equip(*inventory_->Items().front().Item);
    if (chosen_ && chosenFrom_ == inventory_->ChosenLoadout()) items_->Equip(*chosen_);
}

CharacterWeapon* CharacterShooting::Held() const {
    const ItemSet* set = items_->Equipped(WeaponGroup);
    return set && !set->Items.empty() ? dynamic_cast<CharacterWeapon*>(set->Items.front().Get()) : nullptr;
}

CharacterWeapon* CharacterShooting::WeaponOf(int32_t number) const {
    // The number comes from messages, so it may be anything. The -1 that WriteState sends for
    // empty hands ends here as null.
    const bool exists = number >= 0 && number < static_cast<int32_t>(items_->itemCollection.size());
    return exists ? dynamic_cast<CharacterWeapon*>(items_->itemCollection[number].Get()) : nullptr;
}

int32_t CharacterShooting::NumberOf(const CharacterItem& item) const {
    // The place in the collection is what names a weapon between peers, so the collection must
    // have the same order on all of them.
    const auto& all = items_->itemCollection;
    const auto found = std::ranges::find_if(all, [&](const auto& each) { return each == &item; });
    return found == all.end() ? -1 : static_cast<int32_t>(found - all.begin());
}

int CharacterShooting::RoundsOf(const CharacterWeapon& weapon) const {
    const auto used = used_.find(&weapon);
    // What the inventory holds includes the rounds in the magazine. With a magazine of 12 and 30
    // rounds carried, five shots leave 25 carried and 7 in the magazine, so SpareRounds stays at
    // 18. With only 4 carried, no more than 4 are in the magazine.
    const int left = std::max(0, weapon.magazine - (used == used_.end() ? 0 : used->second));
    return weapon.rounds ? std::min(left, inventory_->AmountOf(*weapon.rounds)) : left;
}

int CharacterShooting::Rounds() const {
    const CharacterWeapon* weapon = Held();
    return weapon ? RoundsOf(*weapon) : 0;
}

int CharacterShooting::SpareRounds() const {
    const CharacterWeapon* weapon = Held();
    return weapon && weapon->rounds ? inventory_->AmountOf(*weapon->rounds) - RoundsOf(*weapon) : 0;
}

bool CharacterShooting::IsReloading() const { return reloading_ && RoomClient::ServerTime() < reloadedAt_; }

void CharacterShooting::FinishReload(double now) {
    // No timer ends a reload: whoever needs the count calls this first, with the time that matters
    // to it. Without an entry in used_ the magazine is full.
    if (reloading_ && now >= reloadedAt_) used_.erase(std::exchange(reloading_, nullptr).Get());
}

// What the others see of its hands

void CharacterShooting::WriteState(NetWriter& out) {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const CharacterWeapon* weapon = Held();
    // Only the height of the view is sent, as the copy's own Forward gives the rest. It lies
    // between -1 and 1, so times 100 it fits a byte: 0.5 travels as 50.
    const float height = camera && aim_->IsAiming() ? camera->Owner().Forward().y : 0;
    out.Write(static_cast<int8_t>(inventory_->ChosenLoadout()), weapon ? NumberOf(*weapon) : -1, aim_->IsAiming(),
              static_cast<int8_t>(std::lround(height * 100)));
}

void CharacterShooting::ReadState(NetReader& in, const RoomMessage& /*message*/) {
    int8_t loadout = 0, height = 0;
    int32_t weapon = 0;
    in.ReadInto(loadout, weapon, isAiming_, height);
    // Until OnCreate has set view_, the other parts are unset too, and only isAiming_ is kept.
    if (!view_) return;
    // An empty inventory counts as another loadout, so that the first state fills it even if the
    // numbers agree.
    const bool isOther = loadout != inventory_->ChosenLoadout() || inventory_->Items().empty();
    if (isOther && !hasFired_) inventory_->ChooseLoadout(loadout);  // later it would give new rounds
    if (const CharacterWeapon* held = WeaponOf(weapon); !held) items_->UnequipAll();
    else if (held != Held()) items_->Equip(*held);
    if (isAiming_) aim_->PointAlong(Owner().Forward() + Up * (static_cast<float>(height) / 100));
}

void CharacterShooting::OnFrame() {
    // Comes before PullTrigger, which would otherwise see an old count in the frame in which the
    // reload ends.
    FinishReload(RoomClient::ServerTime());
    const CharacterWeapon* weapon = character_->IsAlive() ? Held() : nullptr;
    aim_->Hold(weapon ? aim_->Find(weapon->model) : nullptr);
    // A copy only follows what its owner sent. The rest reads this player's input.
    if (!character_->IsLocal()) return aim_->SetAiming(isAiming_);
    ChooseByKeys();
    // Empty hands don't overwrite the memory, so that TakeLoadout can give the weapon back after a
    // death.
    if (CharacterWeapon* held = Held()) chosen_ = held, chosenFrom_ = inventory_->ChosenLoadout();
    PullTrigger();
}

// The player's own peer

static constexpr Key Numbers[]{Key::Digit1, Key::Digit2, Key::Digit3, Key::Digit4, Key::Digit5};

std::string CharacterShooting::NumberKeys() const {
    const auto isWeapon = [](const ItemAmount& carried) { return dynamic_cast<const CharacterWeapon*>(carried.Item.Get()); };
    // Counts as ChooseByKeys does, in which other items take no number and weapons after the fifth
    // have no key.
    const size_t weapons = std::ranges::count_if(inventory_->Items(), isWeapon);
    std::string keys;
    for (size_t i = 1; i <= std::min(weapons, std::size(Numbers)); ++i) keys += fmt::format("{}{}", i > 1 ? " " : "", i);
    return keys;
}

void CharacterShooting::ChooseByKeys() {
    constexpr double DrawTime = 0.4;  // s
    if (!character_->CanAct()) return;
    const CharacterWeapon *chosen = nullptr, *first = nullptr;
    const bool wantsNext = Attention::WasPressedInPlay(PadButton::LeftShoulder);
    const auto areNumbersFree = [this] { return Held() || !answersByNumber || !answersByNumber(); };
    bool isNext = false;
    size_t number = 0;
    for (const ItemAmount& carried : inventory_->Items()) {
        const auto* weapon = dynamic_cast<const CharacterWeapon*>(carried.Item.Get());
        if (!weapon || number == std::size(Numbers)) continue;
        // The number goes up for each weapon, pressed or not, so that the keys follow the order in
        // the inventory.
        const bool isWanted = Attention::WasPressedInPlay(Numbers[number++]) && areNumbersFree();
        if (isWanted || (wantsNext && isNext)) chosen = weapon;
        // Set after the test above, so it is the following weapon that sees it. If the last one is
        // in hand, or none, nothing is chosen in the loop and the first is taken below.
        isNext = weapon == Held();
        if (!first) first = weapon;
    }
    if (wantsNext && !chosen) chosen = first;
    if (!chosen || chosen == Held() || !items_->Equip(*chosen)) return;
    reloading_ = nullptr;
    readyAt_ = RoomClient::ServerTime() + DrawTime;
}

void CharacterShooting::PullTrigger() {
    constexpr double RaiseTime = 0.15, HipTime = 0.8, LongestWait = 0.3;  // s: a click waits for the weapon
    const double now = RoomClient::ServerTime();
    CharacterWeapon* weapon = Held();
    const bool canAct = character_->CanAct(), isHeld = canAct && input_->shootInput;
    // A shot without aiming raises the weapon by itself and keeps it up for a while after the
    // trigger is let go.
    if (isHeld) aimsUntil_ = now + HipTime;

    const bool wasAiming = aim_->IsAiming();
    aim_->SetAiming(canAct && weapon && (input_->aimInput || now < aimsUntil_));
    // The longer wait wins: a weapon drawn at 10.0 is ready at 10.4, even if it is raised at 10.1,
    // which alone would give 10.25.
    if (!wasAiming) readyAt_ = std::max(readyAt_, now + RaiseTime);
    if (!weapon || !canAct || IsReloading()) return;

    // The call reaches this peer as well, and only there does the reload begin. The same holds for
    // Fire and the rounds.
    const auto reload = [&] { view_->Call<&CharacterShooting::Reload>(RoomTarget::All, NumberOf(*weapon)); };
    const bool canReload = SpareRounds() > 0 || !weapon->rounds;
    if (canReload && Attention::WasPressedInPlay(Key::R)) return reload();
    // A click outlasts the 0.15 s of raising, so one made from the hip still fires once the weapon
    // is up.
    const bool isPulled = input_->IsPullWaiting(LongestWait), wantsToFire = isPulled || (weapon->isAutomatic && isHeld);
    if (!aim_->IsAiming() || !wantsToFire || now < readyAt_ || now < nextUse_) return;
    // Answered only when the weapon is ready. Any earlier and the click would be lost, not at all
    // and it would fire again.
    input_->AnswerPull();
    if (RoundsOf(*weapon) > 0) return Shoot(*weapon);
    if (canReload) return reload();
    // Only for a click, or an automatic weapon held empty would sound in every frame.
    if (isPulled) PlayAt(weapon->emptySound, Owner().Position());
}

void CharacterShooting::Shoot(CharacterWeapon& weapon) {
    const Vec3 chest = Aim::ChestOf(Owner());
    Vec3 way = Normalized(aim_->PointInView() - chest);
    if (Dot(way, Owner().Forward()) <= 0) way = Owner().Forward();  // it stands between the shooter and the weapon
    const float turn = SharedRandom().NextFloat(0, 360), off = SharedRandom().NextFloat(0, weapon.spread);
    // Read from the right: Forward is tipped by up to the spread, rolled round the line of fire
    // and then turned towards the target. Rolling before tipping would change nothing.
    way = LookRotation(way) * AngleAxis(turn, Forward) * AngleAxis(off, Right) * Forward;

    const std::optional<Hit> hit = WhatIsHit(Owner(), way, weapon.range);
    // A miss ends at full range, so that every peer has a point to draw the shot to.
    const Vec3 target = hit ? hit->Point : chest + way * weapon.range;
    // Fire has to go out before the report of the hit, since ReportHit needs the fired_ that Fire
    // leaves on the master client.
    view_->Call<&CharacterShooting::Fire>(RoomTarget::All, NumberOf(weapon), ++shots_, target);
    if (hit && !weapon.projectile) Strike(weapon, *hit);
}

void CharacterShooting::CountHit() {
    ++hits_;
    aim_->ShowHit();
}

void CharacterShooting::Strike(const CharacterWeapon& weapon, const Hit& hit) {
    DamageTarget* target = DamageTarget::Of(*hit.Collider);
    if (!target || !target->IsAlive()) return;
    CountHit();
    const SceneObject& object = target->HitObject();
    if (RoomView::IdOf(&object) == 0) return Harm(weapon, *target, hit.Collider, hit.Point);  // each peer has its own
    const std::vector<Collider*> colliders = object.GetAllInChildren<Collider>(/*includeInactive=*/true);
    // A pointer means nothing on another peer, so the collider goes as its place in the list.
    // Inactive ones are counted, or a part switched off on one peer would shift the numbers.
    const auto number = static_cast<int32_t>(std::ranges::find(colliders, hit.Collider) - colliders.begin());
    const HitReport report{NumberOf(weapon), RoomView::IdOf(&object), number, hit.Point - object.Position()};
    // Not on the master client or outside a room: there ReportHit does the harm on this very peer,
    // and it would be done twice.
    if (RoomClient::CurrentRoom() && !RoomClient::IsMasterClient()) Harm(report);  // is seen and heard at once
    view_->Call<&CharacterShooting::ReportHit>(RoomTarget::MasterClient, report);
}

// Every peer

// Outside a room, all is this peer's. On the master client a character sleeps until its player has it, and has no parts yet.
bool CharacterShooting::IsFromOwner(const RoomMessage& message) const {
    return view_ && (!RoomClient::CurrentRoom() || view_->OwnerPlayer() == &message.Sender);
}

void CharacterShooting::Fire(int32_t number, int32_t shot, const Vec3& target, const RoomMessage& message) {
    constexpr double Frame = 1 / 30.0;  // s; a shot that comes late by a frame doesn't delay the next one
    if (!IsFromOwner(message) || !character_->IsAlive()) return;
    CharacterWeapon* weapon = WeaponOf(number);
    const double sentAt = TimeOf(message);
    if (!weapon || sentAt < nextUse_) return;
    // By the time of sending: the owner may have fired just after its reload, before OnFrame has
    // ended it here.
    FinishReload(sentAt);
    if (reloading_ == weapon || inventory_->AmountOf(*weapon) == 0 || RoundsOf(*weapon) == 0) return;
    if (Distance(target, Owner().Position()) > weapon->range + Slack) return;
    // With an interval of 0.25 and nextUse_ at 10.25, a shot sent at 10.27 sets it to 10.50, not
    // 10.52. The max keeps that allowance from adding up over many shots.
    nextUse_ = std::max(nextUse_, sentAt - Frame) + weapon->useInterval;
    ++used_[weapon];
    hasFired_ = true;
    if (weapon->rounds) inventory_->Remove(*weapon->rounds, 1);
    if (Held() != weapon) items_->Equip(*weapon);  // the state that says so is still on its way
    // Leave for one ReportHit. A projectile gets none, as its harm comes from the explosion in
    // GoOff.
    fired_ = weapon->projectile ? nullptr : weapon;
    ShowShot(*weapon, shot, target);
}

void CharacterShooting::Reload(int32_t number, const RoomMessage& message) {
    if (!IsFromOwner(message) || !character_->IsAlive()) return;
    CharacterWeapon* weapon = WeaponOf(number);
    const double sentAt = TimeOf(message);
    FinishReload(sentAt);
    // Refuses a full magazine and a second call during the same reload, which would put off its
    // end. Another weapon's reload takes the place of the one that runs.
    if (!weapon || reloading_ == weapon || !used_.contains(weapon)) return;
    reloading_ = weapon;
    // Counted from the sending: a call that took 0.2 s leaves 1.3 s of a reload of 1.5 s.
    reloadedAt_ = sentAt + weapon->reloadTime;
    PlayAt(weapon->reloadSound, Owner().Position());
}

void CharacterShooting::ShowShot(CharacterWeapon& weapon, int32_t shot, const Vec3& target) {
    if (!character_->IsLocal()) aim_->PointAlong(target - Aim::ChestOf(Owner()));
    // Fire may have equipped this weapon just now. Without this, the muzzle would be that of the
    // model held since the last frame.
    aim_->Hold(aim_->Find(weapon.model));
    aim_->ShowShot();
    const WeaponManager* model = aim_->Weapon();
    const Vec3 muzzle = model ? model->Muzzle().Position() : Aim::ChestOf(Owner());
    PlayAt(weapon.shotSound, muzzle);
    Alarm::Raise(Owner(), muzzle, Alarm::OfShot);
    for (FireModule* module : model ? model->Owner().GetAllInChildren<FireModule>() : std::vector<FireModule*>())
        module->OnFire(Owner());
    if (weapon.projectile) LetFly(weapon, shot, target);
    else ShowFlight(weapon, Owner(), muzzle, target);
    // Where a projectile will end isn't known yet.
    if (!weapon.projectile) Alarm::Raise(Owner(), target, Alarm::OfImpact, muzzle);
}

// Hits

void CharacterShooting::ReportHit(const HitReport& hit, const RoomMessage& message) {
    if (!IsFromOwner(message) || !character_->IsAlive()) return;
    // Taken before the checks, so that one shot allows one report, even if that is refused.
    const Ref<CharacterWeapon> fired = std::exchange(fired_, nullptr);
    if (!fired || fired != WeaponOf(hit.Weapon)) return;
    const SceneObject* object = RoomView::ObjectOf(hit.TargetView);
    if (!object || Distance(object->Position() + hit.Point, Owner().Position()) > fired->range + Slack) return;
    view_->Call<&CharacterShooting::ShowHit>(RoomTarget::Others, hit);  // before it changes anything there
    Harm(hit);
}

void CharacterShooting::ShowHit(const HitReport& hit, const RoomMessage& message) {
    if (view_ && message.Sender.IsMasterClient() && !character_->IsLocal()) Harm(hit);  // the shooter has seen it
}

void CharacterShooting::Harm(const HitReport& hit) {
    const CharacterWeapon* weapon = WeaponOf(hit.Weapon);
    const SceneObject* object = RoomView::ObjectOf(hit.TargetView);
    DamageTarget* target = object ? object->Get<DamageTarget>() : nullptr;
    if (!weapon || !target) return;
    const std::vector<Collider*> colliders = object->GetAllInChildren<Collider>(/*includeInactive=*/true);
    // A number outside the list, such as Strike sends for a collider it didn't find, still does
    // harm, but to no particular part.
    const bool exists = hit.Collider >= 0 && hit.Collider < static_cast<int32_t>(colliders.size());
    Harm(*weapon, *target, exists ? colliders[hit.Collider] : nullptr, object->Position() + hit.Point);
}

void CharacterShooting::Harm(const CharacterWeapon& weapon, DamageTarget& target, Collider* collider, const Vec3& point) {
    const WeaponManager* model = aim_->Find(weapon.model);
    target.Damage({.Amount = weapon.damage,
                   .Position = point,
                   .Direction = Normalized(point - Aim::ChestOf(Owner())),
                   .ForceMagnitude = weapon.force,
                   .Source = {.Owner = Owner(), .Object = model ? &model->Owner() : nullptr, .Part = this},
                   .HitCollider = collider});
}

// Projectiles

void CharacterShooting::LetFly(CharacterWeapon& weapon, int32_t shot, const Vec3& target) {
    constexpr size_t MostFlights = 8;  // those that hit nothing are forgotten
    // From the chest, as in Shoot, so that it follows the line on which the target was found.
    const Vec3 from = Aim::ChestOf(Owner()), way = Normalized(target - from);
    SceneObject& object = GetStage().Copy(*weapon.projectile);
    object.SetPositionAndRotation(from, LookRotation(way));
    auto* projectile = Ref(object.Get<TrajectoryObject>()).Get();
    projectile->OnHit.Add(this, [this, shot, &object](const Hit& hit) {
        // Read before the object is destroyed.
        const Vec3 place = object.Position();
        Destroy(&object);
        // Only the owner's copy decides where the shot ends; the others just vanish and wait for
        // the call. The 5 cm along the normal lift the blast off the surface.
        if (character_->IsLocal()) view_->Call<&CharacterShooting::GoOff>(RoomTarget::All, shot, place + hit.Normal * 0.05f);
    });
    projectile->Launch(way * weapon.projectileSpeed, &Owner());
    // The ninth flight pushes out the oldest, whose GoOff then finds nothing and is dropped.
    if (flights_.size() == MostFlights) flights_.erase(flights_.begin());
    flights_.push_back({shot, weapon, projectile, from});
}

// Where the shooter's own projectile has ended. Those of the others end there, too.
void CharacterShooting::GoOff(int32_t shot, const Vec3& place, const RoomMessage& message) {
    const auto found = std::ranges::find(flights_, shot, &Flight::Shot);
    // Unlike Fire, it doesn't ask whether the shooter is alive: a projectile may outlast him.
    if (!IsFromOwner(message) || found == flights_.end()) return;
    const Flight flight = *found;
    flights_.erase(found);
    // On the owner's peer it is gone already; elsewhere it may still be flying.
    if (flight.Projectile) Destroy(&flight.Projectile->Owner());
    if (!flight.Weapon->explosion || Distance(place, flight.From) > flight.Weapon->range + Slack) return;
    SceneObject& blast = GetStage().Copy(*flight.Weapon->explosion);
    blast.SetPosition(place);
    const WeaponManager* model = aim_->Find(flight.Weapon->model);
    const bool hasHit = Ref(blast.Get<Explosion>())->Explode(&Owner(), model ? &model->Owner() : nullptr);
    if (hasHit && character_->IsLocal()) CountHit();
}

}  // namespace game
