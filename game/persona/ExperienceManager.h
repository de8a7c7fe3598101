#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <optional>

namespace engine::ui {
class Image;
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

// How far a player is on the way to the next level, on his own screen.
class ExperienceBar final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Label> currentLevelText, nextLevelText, currentXPText;
    Ref<ui::Image> backXPBar, frontXPBar;  // what was gained shows at once behind, and a while later in front

    void Show(int32_t level, int32_t xp, int32_t target);
    void OnFrame() override;

private:
    std::optional<int32_t> level_;          // none before it first shows
    float delayTimer_ = 0, lerpTimer_ = 0;  // s since the last gain, and since the front follows it
};

// What a player's points of experience are worth. The points are his NetPlayer's; the level only rises.
class ExperienceManager final : public Component {
public:
    int32_t currentLevel = 1;
    float additionMultiplier = 300, powerMultiplier = 2, divisionMultiplier = 7;
    Ref<SceneObject>
        ExperienceUI;  // a template with an ExperienceBar, for the local player. Others read his level below his name

    int32_t CalculateRequiredXp() const;  // in all, to leave the level behind

    // On the server only. The later a player comes to something, the more he gains by it.
    void GainExperienceFlatRate(float xpGained);
    void GainExperienceScalable(float xpGained, int32_t passedLevel);

    void OnStart() override;
    void OnFrame() override;

private:
    void LevelUp();

    int32_t targetXP_ = 0;
    Ref<ExperienceBar> bar_;
    Ref<ui::Label> currentLevelPlayerText_;
};

}  // namespace game
