#include "game/dealing/people/PedestrianStateMachine.h"

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(PedestrianStateMachine) {
    field("radius", &PedestrianStateMachine::radius).Range(1, 1000).Unit("m").Help("In which he looks for the next place");
}

std::string_view PedestrianStateMachine::Doing() const {
    return engine::detail::ChoicesOfEnum<NPCState>()[static_cast<size_t>(currentState)];
}

void PedestrianStateMachine::ChangeState(NPCState state) {
    if (!ThinksHere() || IsDead()) return;
    currentState = state;
    if (state == NPCState::Idle) Do(Wait());
    if (state == NPCState::Walking) Do(Walk());
    if (state == NPCState::Run) Do(Run());
}

Routine PedestrianStateMachine::Wait() {
    Agent().IsStopped = true;
    co_await Seconds(SharedRandom().NextFloat(0.5f, 3));
    ChangeState(NPCState::Walking);
}

Routine PedestrianStateMachine::Walk() {
    constexpr float RoadCost = 100;  // he crosses it only where he must
    Agent().SetAreaCost(NavArea::Road, RoadCost);
    SetGoal();
    Agent().IsStopped = false;
    do co_await Seconds(0.5f);
    while (!HasArrived());
    ChangeState(NPCState::Idle);
}

Routine PedestrianStateMachine::Run() {
    Agent().SetAreaCost(NavArea::Road, 1);
    co_await Flee();
    CalmDown();
    ChangeState(NPCState::Idle);
}

void PedestrianStateMachine::SetGoal() {
    constexpr float Highest = 5;  // m; above it lie roofs
    const std::optional<Vec3> place = RandomPlaceNear(Owner().Position(), radius, MaskOf(NavArea::Pedestrians));
    if (place && place->y < Highest) Agent().SetDestination(*place);
}

}  // namespace game
