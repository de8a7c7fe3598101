#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// A gate in the city's edge. It slides open for whoever stands before it, on foot or at the wheel, and shuts behind him. Cities
// are not networked: each player's peer moves its own gates, by the players whom it sees.
class CityGate final : public Component {
public:
    Ref<SceneObject> leaf;  // what moves
    Vec3 opensBy{0, 0, 0};  // metres, seen from the gate
    Vec3 size{1, 2, 1};     // of the ground on both sides from which it opens

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;

private:
    bool IsWanted() const;

    bool isOpen_ = false;
    double nextLook_ = 0;  // s
    Vec3 shutAt_{0, 0, 0};
};

}  // namespace game
