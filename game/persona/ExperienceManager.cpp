#include "game/persona/ExperienceManager.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/combat/Health.h"
#include "game/screens/Attention.h"
#include "game/screens/KeyPrompt.h"
#include "game/screens/WorldLabel.h"
#include "game/world/NetPlayer.h"

namespace game {

// The bar

COMPONENT(ExperienceBar) {
    field("panel", &ExperienceBar::panel).Hidden();
    field("currentLevelText", &ExperienceBar::currentLevelText).Hidden();
    field("nextLevelText", &ExperienceBar::nextLevelText).Hidden();
    field("currentXPText", &ExperienceBar::currentXPText).Hidden();
    field("backXPBar", &ExperienceBar::backXPBar).Hidden();
    field("frontXPBar", &ExperienceBar::frontXPBar).Hidden();
}

SCREEN(ExperienceBar) {
    const ui::Box corner = screen.Corner(ui::Corner::Top), row = corner.Plate().Row();
    corner.Get<ui::Rect>().maxSize.x = INFINITY;  // millions are long
    self.panel = corner.Panel();
    self.panel->Owner().Add<PromptsStayBelow>();
    self.currentLevelText = row.Counter("star", {});
    self.backXPBar = row.Bar(ui::Tone::Blue);
    SceneObject& back = self.backXPBar->Owner();
    self.frontXPBar = back.GetStage().Copy(back, back.Parent()).Get<ui::Image>();
    self.frontXPBar->color = ui::Theme::Current().accent;
    self.nextLevelText = row.Counter("star", {});
    self.currentXPText = row.Number({}, ui::Tone::Note);
}

void ExperienceBar::Show(int32_t level, int32_t xp, int32_t target) {
    std::string points = fmt::format("{} / {}", xp, target);
    if (currentXPText->text == points) return;
    currentXPText->text = std::move(points);
    currentLevelText->text = std::to_string(level);
    nextLevelText->text = std::to_string(level + 1);

    backXPBar->fill = target > 0 ? static_cast<float>(xp) / static_cast<float>(target) : 0;
    if (!level_) frontXPBar->fill = backXPBar->fill;
    else if (level != *level_) frontXPBar->fill = 0;
    level_ = level;
    delayTimer_ = lerpTimer_ = 0;
}

void ExperienceBar::OnFrame() {
    constexpr float Delay = 3, LongestWay = 4;  // s
    const Health* health = Health::localPlayer->Get();
    panel->SetShown(!(health && health->isDeath) && Attention::IsScreenFree());  // the time until the respawn stands there
    if (frontXPBar->fill == backXPBar->fill) return;
    const float seconds = GetStage().Time.Now().Delta;
    if ((delayTimer_ += seconds) <= Delay) return;
    lerpTimer_ += seconds;
    frontXPBar->fill = Lerp(frontXPBar->fill, backXPBar->fill, std::min(lerpTimer_ / LongestWay, 1.0f));
}

// The level

COMPONENT(ExperienceManager) {
    using T = ExperienceManager;
    field("currentLevel", &T::currentLevel).Range(0, 1000).Help("Of who has no experience");
    field("additionMultiplier", &T::additionMultiplier).Range(0, 1e6);
    field("powerMultiplier", &T::powerMultiplier).Range(1, 100);
    field("divisionMultiplier", &T::divisionMultiplier).Range(0.1, 1000);
    field("ExperienceUI", &T::ExperienceUI).Help("A template with an ExperienceBar");
}

// In single precision, as all figures of levels are.
int32_t ExperienceManager::CalculateRequiredXp() const {
    constexpr double Most = INT32_MAX;
    double sum = 0;
    for (int level = 1; level <= currentLevel && sum < 4 * Most; ++level) {
        const auto step = static_cast<float>(level);
        sum += std::floor(additionMultiplier * std::pow(powerMultiplier, step / divisionMultiplier) + step);
    }
    return static_cast<int32_t>(std::min(std::floor(sum / 4), Most));
}

void ExperienceManager::LevelUp() {
    ++currentLevel;
    targetXP_ = CalculateRequiredXp();
}

void ExperienceManager::GainExperienceFlatRate(float xpGained) {
    if (NetPlayer* player = Owner().Get<NetPlayer>()) player->SetExperience(static_cast<int32_t>(std::lround(xpGained)));
}

void ExperienceManager::GainExperienceScalable(float xpGained, int32_t passedLevel) {
    constexpr float PerLevel = 0.1f;
    GainExperienceFlatRate(xpGained * (1 + PerLevel * static_cast<float>(std::max(0, currentLevel - passedLevel))));
}

void ExperienceManager::OnStart() {
    targetXP_ = CalculateRequiredXp();
    const NetPlayer* player = Owner().Get<NetPlayer>();
    if (!player || !player->isClient() || player->IsBot()) return;
    if (player->isLocalPlayer()) {
        if (ExperienceUI) bar_ = GetStage().Copy(*ExperienceUI, &Owner()).Get<ExperienceBar>();
    } else if (player->nameplate) {
        currentLevelPlayerText_ = ui::Box(*player->nameplate->label->Owner().Parent()).Note({});
        currentLevelPlayerText_->align = ui::Align::Center;
    }
}

void ExperienceManager::OnFrame() {
    const NetPlayer* player = Owner().Get<NetPlayer>();
    if (!player) return;
    while (player->experiencePoints > targetXP_) LevelUp();
    if (bar_) bar_->Show(currentLevel, player->experiencePoints, targetXP_);
    if (currentLevelPlayerText_) currentLevelPlayerText_->text = fmt::format("Level {}", currentLevel);
}

}  // namespace game
