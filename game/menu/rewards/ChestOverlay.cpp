/*
 * Runs a chest that takes a number of knocks, is paid for as it opens, and then shows a reward.
 * Its state goes from Ready through Opening to Open, and the next OnEnable brings it back to
 * Ready. Knocks lead to DoClickingAnimation until none are left, then to DoOpenAnimation, RaiseLid
 * and, after a delay, ShowReward. The state decides who fetches the reward: ShowReward in the
 * normal course, OnDisable when the overlay closes before that. OnCreate must have run first,
 * because resets put the chest and lid back to the stands recorded there.
 */
#include "game/menu/rewards/ChestOverlay.h"

#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/menu/rewards/RewardManager.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/profile/UIDataSaver.h"

#include <fmt/core.h>

namespace game {

COMPONENT(ChestOverlay) {
    field.Base<MenuOverlay>();
    field("rewardManager", &ChestOverlay::rewardManager);
    field("chestTemplate", &ChestOverlay::chestTemplate).Help("The chest");
    field("chestLid", &ChestOverlay::chestLid);
    field("bulletParticle", &ChestOverlay::bulletParticle).Help("A template: what flies off at a knock");
    field("openingEffect", &ChestOverlay::openingEffect).Help("Is on while the chest stands open");
    field("sound", &ChestOverlay::sound);
    field("knockSound", &ChestOverlay::knockSound);
    field("openingSound", &ChestOverlay::openingSound);
    field("backdrop", &ChestOverlay::backdrop).Help("Is off while this overlay is open");
    field("price", &ChestOverlay::price).Range(0, 1'000'000).Unit("coins").Help("Is paid when it opens");
    // With 0 the very first knock opens the chest, since DoClickingAnimation then finds no knocks
    // left.
    field("maxClickCount", &ChestOverlay::maxClickCount).Range(0, 99).Help("Knocks before the one that opens it");
    field("showRewardDelay", &ChestOverlay::showRewardDelay).Range(0, 60).Unit("s");
    field("spawnPosZOffset", &ChestOverlay::spawnPosZOffset).Unit("m");
    field("punch", &ChestOverlay::punch).Help("Is added to its scale at a knock, and swings back");
    field("punchDuration", &ChestOverlay::punchDuration).Unit("s");
    field("punchVibrato", &ChestOverlay::punchVibrato);
    field("elasticity", &ChestOverlay::elasticity);
    field("endPoint", &ChestOverlay::endPoint).Unit("m").Help("Where a jump leads, from where it stands");
    field("power", &ChestOverlay::power).Unit("m").Help("The height of a jump");
    field("jumpDuration", &ChestOverlay::jumpDuration).Unit("s");
    field("rotationDuration", &ChestOverlay::rotationDuration).Unit("s");
    field("rotationPower", &ChestOverlay::rotationPower).Unit("°");
    field("rotationVibrato", &ChestOverlay::rotationVibrato);
    field("endRotationPoint", &ChestOverlay::endRotationPoint).Unit("°").Help("Of the open chest");
    field("lidEndPositionPoint", &ChestOverlay::lidEndPositionPoint).Help("Of the open lid, in the chest");
    field("lidEndRotationPoint", &ChestOverlay::lidEndRotationPoint).Unit("°");
    field("endRotationDuration", &ChestOverlay::endRotationDuration).Unit("s");
}

SCREEN(ChestOverlay) {
    const ui::Box page = screen.Page("Chest", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true, .HasPanel = false});
    self.hint = page.Text({});
    // All of the chest can be knocked on, and nothing may hide it.
    const ui::Box middle = page.CardButton().Tall().Named("Chest lid");
    // The button lies over the chest, so its image goes without face and shape and the chest is
    // seen through it.
    middle.Get<ui::Image>().isFace = middle.Get<ui::Image>().hasShape = false;
    self.chestButton = middle.Get<ui::Button>();
    self.knock = page.MainButton("Knock");
    self.done = page.BackButton("Done");  // not where the last knock was: one more must not end it

    const ui::Box content = page.Column().Tall();
    content.Get<ui::Layout>().across = ui::Align::Center;
    content.Spacer();  // the chest stays in sight
    // GetReady hides this column, and ShowReward brings it back only when there is a reward to
    // show.
    self.rewardContent = content;
    const ui::Box plate = content.Plate();
    plate.Get<ui::Layout>().across = ui::Align::Center;
    self.rewardText = plate.Heading({});
    const ui::Box holder = plate.Row().Named("rewardHolder");
    self.rewardHolder = holder;
    self.rewardNote = plate.Note({});

    const float side = 1.5f * ui::Theme::Current().slotSize;
    const ui::Box card = screen.Templates().Card();
    ui::Image& image = card.Picture();
    // ShowReward finds the picture in its copies by this name, so the two must stay the same.
    image.Owner().SetName("image");
    image.Owner().Get<ui::Rect>()->size = Vec2(side);
    self.rewardTemplate = card;
}

ChestOverlay::Stand ChestOverlay::StandOf(const SceneObject& object) {
    return {object.Position(), object.LocalScale(), object.Rotation()};
}

void ChestOverlay::Put(SceneObject& object, const Stand& stand) {
    object.SetLocalScale(stand.Scale);
    object.SetPosition(stand.Position);
    object.SetRotation(stand.Rotation);
}

void ChestOverlay::OnCreate() {
    // Taken before the first tween moves anything. Were they read later, a chest in mid-jump would
    // become the place that resets return to.
    chestInitial_ = StandOf(*chestTemplate);
    lidInitial_ = StandOf(*chestLid);
    // Both buttons do the same. The last knock, the one that opens the chest, throws off particles
    // too.
    for (const Ref<ui::Button>& button : {chestButton, knock}) {
        button->Clicked.Add(this, [this] {
            SpawnParticleOnClick();
            DoClickingAnimation();
        });
    }
    done->Clicked.Add(this, [this] { mainMenuManager->ToggleStartMenuOverlay(); });
    UIDataSaver::OnPlayerCurrencyLoaded->Add(this, [this] { Greet(); });  // whoever opened it before had no coins yet
}

void ChestOverlay::OnEnable() {
    backdrop->SetActive(false);
    // A chest that was left between knocks is still Ready and keeps its count: after two of three
    // knocks, one is still left when the overlay is shown again.
    if (!IsReady()) GetReady();
    Greet();
}

PlayerCurrencyController& ChestOverlay::Purse() const { return *rewardManager->playerCurrencyController; }

void ChestOverlay::GiveOne() {
    // A flag and not a count, so two calls before the chest opens still make one free opening.
    // DoOpenAnimation uses it up.
    isPresent_ = true;
    Greet();
}

// Until the first knock.
void ChestOverlay::Greet() {
    // The counter differs from its maximum once a knock has landed, so coins that load later can't
    // overwrite the hint or lock the buttons halfway through.
    if (!IsReady() || clickCounter != maxClickCount) return;
    const int coins = Purse().PlayerCoinCount;
    // With a price of 100 and 80 coins both buttons are locked. After GiveOne the cost is 0, and
    // the same 80 coins unlock them.
    for (const Ref<ui::Button>& button : {chestButton, knock}) button->interactable = coins >= Cost();
    hint->text = "It holds experience for what you carry";
    if (Cost() > 0) hint->text += fmt::format(", and costs {} coins", price);
    hint->text += coins >= Cost() ? ". Knock until it opens." : ". The street and your jobs bring more.";
}

// Whoever leaves while it opens has its reward all the same.
void ChestOverlay::OnDisable() {
    // Without this the delayed ShowReward could still run after closing and fetch a second reward.
    opening_.Stop();
    if (state_ == State::Opening) {
        // Leaving the Opening state also keeps the end of the shake from raising the lid, as its
        // callback checks for that state. The price was paid when the opening began, so the reward
        // is due here.
        state_ = State::Open;
        if (rewardManager) rewardManager->GetReward();
    }
    if (backdrop) backdrop->SetActive(true);
}

void ChestOverlay::GetReady() {
    state_ = State::Ready;
    // Greet compares the counter with this maximum, so it has to be refilled before OnEnable calls
    // Greet.
    clickCounter = maxClickCount;
    ResetTemplateTransform();
    openingEffect->SetActive(false);
    rewardContent->SetActive(false);
    // ShowReward adds cards without clearing the old ones, so those of the last opening must go
    // here.
    DestroyChildrenNow(*rewardHolder);
    chestButton->Owner().SetActive(true);
    knock->Owner().SetActive(true);
    done->Owner().SetActive(false);
}

void ChestOverlay::ResetTemplateTransform() {
    // The tweens stop first, since one that still ran would write over the restored stand.
    StopTweens(*chestTemplate);
    StopTweens(*chestLid);
    Put(*chestTemplate, chestInitial_);
    Put(*chestLid, lidInitial_);
}

void ChestOverlay::DoClickingAnimation() {
    // With three knocks the counter goes 3, 2, 1, 0, and the fourth knock finds 0 and opens the
    // chest.
    if (clickCounter < 1) return DoOpenAnimation();
    ResetTemplateTransform();
    sound->PlayOneShot(knockSound.Get());
    SceneObject& chest = *chestTemplate;
    // The target is reckoned from the place just restored. Without the reset, quick knocks in
    // mid-jump would carry the chest further away each time.
    TweenJump(chest, chest.Position() + endPoint, power, {.Seconds = jumpDuration});
    PunchScale(chest, punch, {.Vibrato = punchVibrato, .Elasticity = elasticity},
               {.Seconds = punchDuration, .Easing = Ease::OutElastic});
    ShakeRotation(chest, rotationPower, {.Vibrato = rotationVibrato},
                  {.Seconds = rotationDuration, .Easing = Ease::OutElastic});
    --clickCounter;
    hint->text = clickCounter > 0 ? "It rattles" : "It is about to open";
}

// It swells and shakes, then the lid comes up.
void ChestOverlay::DoOpenAnimation() {
    constexpr float Seconds = 3;
    const Vec3 Swelling(80, 40, 80);
    // Pay before the flag is cleared: Cost() reads it, and a present would otherwise be charged
    // the full price.
    Purse().DecreasePlayerCoinCount(Cost());
    isPresent_ = false;
    state_ = State::Opening;
    // The counter stays at 0 while the chest opens, so another knock would pay and start the
    // opening again. Hiding both buttons prevents that.
    chestButton->Owner().SetActive(false);
    knock->Owner().SetActive(false);
    hint->text = "";
    ResetTemplateTransform();
    // The swelling is added to the scale, not multiplied: a scale of 100 on each axis ends at 180,
    // 140 and 180.
    TweenLocalScale(*chestTemplate, chestTemplate->LocalScale() + Swelling, {.Seconds = Seconds, .Easing = Ease::OutCirc});
    // The shake lasts as long as the swelling, and its end leads on to the lid. The callback holds
    // a Ref and tests it, since the overlay may be gone by then.
    ShakeRotation(*chestTemplate, 10, {.Vibrato = 5},
                  {.Seconds = Seconds, .Easing = Ease::OutElastic, .OnComplete = [self = Ref(*this)] {
                       if (self && self->state_ == State::Opening) self->RaiseLid();
                   }});
}

void ChestOverlay::RaiseLid() {
    openingEffect->SetActive(true);
    sound->PlayOneShot(openingSound.Get());
    TweenLocalRotation(*chestTemplate, FromEuler(endRotationPoint), {.Seconds = endRotationDuration, .Easing = Ease::OutCirc});
    TweenLocalPosition(*chestLid, lidEndPositionPoint, {.Seconds = 1});
    TweenLocalRotation(*chestLid, FromEuler(lidEndRotationPoint), {.Seconds = 1});
    // The handle is kept so that OnDisable can stop the wait.
    opening_ = CallLaterInRealTime(*this, showRewardDelay, [this] { ShowReward(); });
}

void ChestOverlay::ShowReward() {
    // Set before the reward is fetched, so that closing the overlay from here on doesn't fetch
    // another.
    state_ = State::Open;
    const auto [reward, quantity] = rewardManager->GetReward();
    // Comes before the test for a reward, so the player has a way out even when there is none.
    done->Owner().SetActive(true);
    if (!reward) return;
    rewardContent->SetActive(true);
    rewardText->text = fmt::format("{}x {}", quantity, reward->rewardName);
    rewardNote->text = reward->rewardType == ChestRewardType::Coin
                           ? "For your purse"
                           : fmt::format("{} gains {} experience. Ten make a level.", reward->rewardName, quantity);
    // One card for each unit of the quantity. They start together but settle in turn: the first
    // takes 0.6 seconds, the sixth 0.6 + 5 * 0.08 = 1 second.
    for (int i = 0; i < quantity; ++i) {
        SceneObject& card = GetStage().Copy(*rewardTemplate, &*rewardHolder);
        card.FindChild("image")->Get<ui::Image>()->model = reward->rewardImage;
        StartTween(card, 0.0f, 1.0f,
                   {.Seconds = 0.6f + 0.08f * static_cast<float>(i), .Easing = Ease::OutElastic, .RealTime = true},
                   [&card](float scale) { card.SetLocalScale(Vec3(scale)); });
    }
}

void ChestOverlay::SpawnParticleOnClick() {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    // Without a camera there are no particles, but the knock still counts, as the animation is a
    // separate call.
    if (!camera) return;
    const Vec2 middle = Vec2(camera->PixelSize()) / 2.0f;
    // Aims through the pointer, or through the middle of the picture when there is no pointer
    // position.
    const ViewRay ray = camera->RayThroughScreen(Input::Current().MousePosition().value_or(middle));
    SceneObject& effect = GetStage().Copy(*bulletParticle, &Owner());
    effect.SetPosition(ray.Origin + ray.Direction * spawnPosZOffset);
    constexpr float LongEnough = 3;  // seconds, until the last spark is out
    // The wait is tied to the copy itself, so each knock clears up its own effect, also when
    // several overlap.
    CallLaterInRealTime(effect, LongEnough, [&effect] { Destroy(&effect); });
}

void MainMenuManager::ToggleChestOverlay() { ShowOverlay<ChestOverlay>(); }

}  // namespace game
