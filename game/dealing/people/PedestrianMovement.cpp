#include "game/dealing/people/PedestrianMovement.h"

#include "engine/animation/Animator.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Describe.h"
#include "game/dealing/people/StreetWalker.h"

namespace game {

COMPONENT(PedestrianMovement) {
    field("radius", &PedestrianMovement::radius).Range(1, 1000).Unit("m").Help("In which it looks for the next place");
}

void PedestrianMovement::OnStart() {
    agent_ = Owner().Get<NavMeshAgent>();
    animator_ = Owner().Get<Animator>();
    SetGoal();
}

void PedestrianMovement::OnLateFrame() {
    animator_->SetFloat("AnimatorSpeed", Length(agent_->Velocity()));
    if (agent_->RemainingDistance() <= agent_->stoppingDistance) SetGoal();
}

void PedestrianMovement::SetGoal() {
    if (const std::optional<Vec3> place = RandomPlaceNear(Owner().Position(), radius, AllNavAreas))
        agent_->SetDestination(*place);
}

}  // namespace game
