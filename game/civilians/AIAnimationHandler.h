#pragma once

#include "engine/scene/Component.h"
#include "game/civilians/Traits.h"

#include <string_view>

namespace engine {
class Animator;
class NavMeshAgent;
}  // namespace engine

namespace game {

// Plays the states of a civilian's animator by name. Their steps follow its speed.
class AIAnimationHandler final : public Component {
public:
    void PlaySpecificAnimation(const char* state);
    void SetWaitingAnimation(Gender gender);
    void PlayArms(const char* state);  // whatever the legs do

    void OnCreate() override;
    void OnFrame() override;

private:
    Ref<Animator> animator_;
    Ref<NavMeshAgent> agent_;
    const char* playing_ = nullptr;
    std::string_view arms_ = "Free";
};

}  // namespace game
