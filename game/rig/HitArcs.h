#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <array>

namespace engine::ui {
class Rect;
}

namespace game {

// From where somebody is hit: arcs around the middle of the screen, which turn with the view.
class HitArcs final : public Component {
public:
    void Show(const SceneObject& victim, const SceneObject& attacker);
    void OnLateFrame() override;

    struct Arc {
        Ref<ui::Rect> Shape;
        Ref<const SceneObject> Victim, Attacker;
        Vec3 From{0, 0, 0};
        float SecondsLeft = 0;
    };
    std::array<Arc, 4> arcs;
};

}  // namespace game
