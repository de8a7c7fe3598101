#include "game/menu/rewards/SeasonPassOverlay.h"

#include "engine/scene/Describe.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "game/menu/rewards/RewardManager.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/profile/UIDataSaver.h"

#include <fmt/core.h>

namespace game {

RECORD(SeasonPassReward) {
    field("rewardQuantity", &SeasonPassReward::rewardQuantity).Range(1, 9999);
    field("rewardSO", &SeasonPassReward::rewardSO);
    field("rewardId", &SeasonPassReward::rewardId).Help("Its place on the track, from 0");
}

COMPONENT(RewardTypeButtonComponent) { field("place", &RewardTypeButtonComponent::place).Hidden(); }

COMPONENT(SeasonPassOverlay) {
    field.Base<MenuOverlay>();
    field("rewardManager", &SeasonPassOverlay::rewardManager);
    field("currency", &SeasonPassOverlay::currency);
    field("rewardTestsList", &SeasonPassOverlay::rewardTestsList).Help("The track");
}

SCREEN(SeasonPassOverlay) {
    const ui::Box page = screen.Page("Season", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    page.Note("Each level opens the next reward. Weapons and items gain experience, and ten make a level of theirs.");
    const ui::Box bar = page.Row();
    bar.Text("Level", ui::Tone::Note);
    self.levelText = bar.Number("0");
    self.fill = bar.Bar(ui::Tone::Good);
    self.experienceText = bar.Number({}, ui::Tone::Note);

    const ui::Box track = page.Scrolling().Wide().Tall();
    track.Get<ui::Layout>().flow = ui::Flow::Row;
    track.Get<ui::Layout>().gap = ui::Theme::Current().gap;
    self.rewardContainer = track;
    self.content = track.Get<ui::ScrollView>();

    const ui::Box card = screen.Templates().Card();
    card.Object().Add<RewardTypeButtonComponent>();
    ui::Box(card.Text({}, ui::Tone::Note).Owner()).Named("levelText");
    ui::Box(card.Picture().Owner()).Named("image").Tall();
    ui::Box(card.Heading({}).Owner()).Named("quantityText");
    ui::Box(card.Text({}).Owner()).Named("name");
    // One of these shows, and all are as high as the button.
    const auto addState = [&](const char* name, const char* icon, const char* text, ui::Tone tone) {
        const ui::Box state = card.Row().Named(name);
        state.Get<ui::Rect>().size.y = ui::Theme::Current().controlHeight;
        state.Icon(icon, tone);
        state.Text(text, tone);
        state.Object().SetActive(false);
    };
    addState("lockedText", "lock", "Locked", ui::Tone::Note);
    addState("claimedText", "check_circle", "Claimed", ui::Tone::Good);
    ui::Box(card.MainButton("Claim").Owner()).Named("unlockImage").Object().SetActive(false);
    self.rewardTemplate = card;
}

void SeasonPassOverlay::OnCreate() {
    UIDataSaver::OnPlayerCurrencyLoaded->Add(this, [this] { InitializeRewards(); });
    currency->OnExpChanged.Add(this, [this] {
        UpdateExperienceBar();
        CheckNextRewardAvailable();
    });
}

void SeasonPassOverlay::OnStart() {
    if (rewardContainer->ChildCount() == 0) InitializeRewards();
}

void SeasonPassOverlay::OnEnable() { ShowNextStep(); }

void SeasonPassOverlay::OnDisable() {
    if (content) content->SetPosition(1);
}

void SeasonPassOverlay::UpdateExperienceBar() {
    const int gained = currency->PlayerExperienceCount - currency->PreviousLevelExp;
    const int needed = currency->NextLevelExp - currency->PreviousLevelExp;
    experienceText->text = fmt::format("{} exp / {} exp", gained, needed);
    levelText->text = std::to_string(currency->PlayerCurrentLevel);
    fill->fill = needed > 0 ? std::clamp(static_cast<float>(gained) / static_cast<float>(needed), 0.0f, 1.0f) : 1;
}

SceneObject* SeasonPassOverlay::CardAt(int place) const {
    for (SceneObject* card : rewardContainer->Children()) {
        if (card->Get<RewardTypeButtonComponent>()->place == place) return card;
    }
    return nullptr;
}

void SeasonPassOverlay::InitializeRewards() {
    DestroyChildrenNow(*rewardContainer);
    currentRewardIndex = 0;
    std::map<int, bool>& claimed = currency->ClaimedRewards;
    if (claimed.empty()) {
        for (const SeasonPassReward& step : rewardTestsList) claimed[step.rewardId] = false;
    }
    for (int place = 0; place < std::ssize(rewardTestsList); ++place) {
        SeasonPassReward& step = rewardTestsList[static_cast<size_t>(place)];
        SceneObject& card = GetStage().Copy(*rewardTemplate, &*rewardContainer);
        const auto& button = card.Get<RewardTypeButtonComponent>();
        button->place = place;
        card.FindChild("unlockImage")->Get<ui::Button>()->Clicked.Add(this, [this, card = Ref(*button)] {
            ClaimReward(*card);
        });
        card.FindChild("levelText")->Get<ui::Label>()->text = fmt::format("Level {}", place);
        card.FindChild("image")->Get<ui::Image>()->model = step.rewardSO->rewardImage;
        card.FindChild("name")->Get<ui::Label>()->text = step.rewardSO->rewardName;
        card.FindChild("quantityText")->Get<ui::Label>()->text = fmt::format("{}x", step.rewardQuantity);
        const auto known = claimed.find(place);
        step.isClaimed = step.isUnlocked = known != claimed.end() && known->second;
        if (step.isClaimed) currentRewardIndex = place + 1;
        card.FindChild("claimedText")->SetActive(step.isClaimed);
        card.FindChild("lockedText")->SetActive(!step.isClaimed);
    }
    UpdateExperienceBar();
    CheckNextRewardAvailable();
}

void SeasonPassOverlay::CheckNextRewardAvailable() {
    SceneObject* card = CardAt(currentRewardIndex);
    if (!card || currency->PlayerCurrentLevel < currentRewardIndex) return;
    rewardTestsList[static_cast<size_t>(currentRewardIndex)].isUnlocked = true;
    card->FindChild("lockedText")->SetActive(false);
    card->FindChild("unlockImage")->SetActive(true);
}

void SeasonPassOverlay::ClaimReward(const RewardTypeButtonComponent& card) {
    if (card.place != currentRewardIndex) return;
    SeasonPassReward& step = rewardTestsList[static_cast<size_t>(card.place)];
    rewardManager->GiveReward(*step.rewardSO, step.rewardQuantity);
    card.Owner().FindChild("unlockImage")->SetActive(false);
    card.Owner().FindChild("claimedText")->SetActive(true);
    step.isClaimed = currency->ClaimedRewards[currentRewardIndex] = true;
    ++currentRewardIndex;
    CheckNextRewardAvailable();
    ShowNextStep();
}

void SeasonPassOverlay::ShowNextStep() const {
    if (const SceneObject* next = CardAt(currentRewardIndex)) ui::ScrollIntoView(*next);
}

void MainMenuManager::ToggleSeasonPassOverlay() { ShowOverlay<SeasonPassOverlay>(); }

}  // namespace game
