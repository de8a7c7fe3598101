#pragma once

#include "game/character/CharacterMonitor.h"

namespace engine::ui {
class Label;
class Panel;
class Rect;
}  // namespace engine::ui

namespace game {

// The points that the local character has just earned. What comes while they are seen is added to them.
class ScoreMonitor final : public CharacterMonitor {
public:
    float objectVisibilityDuration = 1.5f;  // s, before it begins to fade
    float objectFadeSpeed = 0.05f;          // opacity that it loses in a hundredth of a second
    std::string icon;                       // beside the points

    Ref<ui::Label> text;
    Ref<ui::Rect> place;

    bool CanShowUI() const override { return CharacterMonitor::CanShowUI() && opacity_ > 0; }

    void OnCreate() override;
    void OnFrame() override;

protected:
    void OnAttachCharacter(SceneObject* character) override;

private:
    void OnScorePoints(int32_t score);

    int32_t currentScoreValue_ = 0;
    float opacity_ = 0, secondsLeft_ = 0;
};

}  // namespace game
