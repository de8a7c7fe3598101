#include "game/civilians/AIAnimationHandler.h"

#include "engine/animation/Animator.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Describe.h"
#include "engine/scene/SceneObject.h"

namespace game {

COMPONENT(AIAnimationHandler) {}

void AIAnimationHandler::OnCreate() {
    animator_ = Owner().Get<Animator>();
    agent_ = Owner().Get<NavMeshAgent>();
}

void AIAnimationHandler::OnFrame() {
    if (animator_ && agent_) animator_->SetFloat("Speed", Length(agent_->Velocity()));
}

// One that runs already goes on, but a blow may follow another.
void AIAnimationHandler::PlaySpecificAnimation(const char* state) {
    constexpr float Fade = 0.25f;
    const bool isBlow = std::string_view(state) == "Attack";
    if (std::exchange(playing_, state) == state && !isBlow) return;
    if (!animator_) return;
    animator_->Play(state, {.NormalizedTime = isBlow ? std::optional(0.0f) : std::nullopt, .Fade = isBlow ? 0.1f : Fade});
}

void AIAnimationHandler::PlayArms(const char* state) {
    constexpr int Layer = 1;
    if (std::exchange(arms_, state) == state || !animator_) return;
    animator_->SetLayerWeight(Layer, 1);
    animator_->Play(state, {.Layer = Layer, .Fade = 0.25f});
}

void AIAnimationHandler::SetWaitingAnimation(Gender gender) {
    PlaySpecificAnimation(gender == Gender::Woman ? "Idle_Hand_On_Hip" : "Idle");
}

}  // namespace game
