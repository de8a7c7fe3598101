#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class Animator;
class NavMeshAgent;
}  // namespace engine

namespace game {

// Lets somebody wander about whom only this peer sees.
class PedestrianMovement final : public Component {
public:
    float radius = 20;  // m, in which it looks for the next place

    void OnStart() override;
    void OnLateFrame() override;

private:
    void SetGoal();

    Ref<NavMeshAgent> agent_;
    Ref<Animator> animator_;
};

}  // namespace game
