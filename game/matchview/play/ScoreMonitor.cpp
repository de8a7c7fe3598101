#include "game/matchview/play/ScoreMonitor.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/character/EventBus.h"

namespace game {

COMPONENT(ScoreMonitor) {
    using T = ScoreMonitor;
    field.Base<CharacterMonitor>();
    field("objectVisibilityDuration", &T::objectVisibilityDuration).Range(0, 60).Unit("s").Help("Before it begins to fade");
    field("objectFadeSpeed", &T::objectFadeSpeed).Range(0.001f, 1).Help("Opacity that it loses in a hundredth of a second");
    field("icon", &T::icon).Help("Beside the points");
}

SCREEN(ScoreMonitor) {
    const ui::Box middle = screen.Corner(ui::Corner::Top);
    self.place = middle.Get<ui::Rect>();
    self.place->Anchor({0.5f, 0.3f});  // below the crosshair
    self.place->letsPointerThrough = true;
    const ui::Box row = middle.Row();
    if (!self.icon.empty()) row.Icon(self.icon, ui::Tone::Accent);
    self.text = row.Title({});
    self.text->color = ui::Theme::Current().accent;
    middle.Object().SetActive(false);
}

void ScoreMonitor::OnCreate() { place->Owner().SetActive(false); }

void ScoreMonitor::OnAttachCharacter(SceneObject* character) {
    if (SceneObject* before = Character()) EventBus::StopListeningOn(*before, *this, "OnScorePoints");
    if (character) EventBus::ListenOn(*character, *this, "OnScorePoints", [this](int32_t score) { OnScorePoints(score); });
}

void ScoreMonitor::OnScorePoints(int32_t score) {
    currentScoreValue_ += score;
    text->text = fmt::format("{:+}", currentScoreValue_);
    opacity_ = 1;
    secondsLeft_ = objectVisibilityDuration;
}

void ScoreMonitor::OnFrame() {
    const float seconds = GetStage().Time.Now().Delta;
    secondsLeft_ -= seconds;
    if (secondsLeft_ < 0) opacity_ = std::max(0.0f, opacity_ - objectFadeSpeed * 100 * std::min(seconds, -secondsLeft_));
    if (opacity_ == 0) currentScoreValue_ = 0;
    place->opacity = opacity_;
    place->Owner().SetActive(CanShowUI());
}

}  // namespace game
