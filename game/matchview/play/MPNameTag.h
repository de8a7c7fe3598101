#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>

namespace game {

class MPPlayer;
class WorldLabel;

enum class AutoColoringType : int32_t { TeamColors, FriendlyOrEnemy, None };

// The name above the character of another player. It fades while the character is far away or behind something.
class MPNameTag final : public Component {
public:
    Ref<WorldLabel> text;                           // below it, at the height of the tag
    bool useImmediateDrawing = false;               // always of one size on the screen, instead of that label
    bool guiOutline = false, guiDropShadow = true;  // of a name that is drawn so
    float worldHeightOffset = 2.25f;                // m
    float maxViewDistance = 1000;                   // m from the camera; 0: any
    bool visible = true;
    bool visibleThroughObstacles = false;
    float fadeOutSpeed = 3, fadeInSpeed = 4;  // shares of what is left, per second
    AutoColoringType autoColoringType = AutoColoringType::TeamColors;
    Color defaultColor{1, 1, 1, 1};

    float Alpha() const { return alpha_; }

    void OnStart() override;
    void OnLateFrame() override;

private:
    Color ColorOf(int teamNumber) const;
    Vec3 Place() const;
    bool IsSeen(const Vec3& cameraPosition) const;
    void Fade(float target);
    void Draw(const Vec3& pixel) const;

    Ref<SceneObject> character_;
    Ref<MPPlayer> player_;
    std::string name_ = "Unnamed";
    float alpha_ = 0;
};

}  // namespace game
