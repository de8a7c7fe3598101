#include "game/dealing/people/NPCStateMachine.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(NPCStateMachine) {
    using T = NPCStateMachine;
    field("currentNPCType", &T::currentNPCType);
    field("currentState", &T::currentState).Help("With which it begins");
}

void NPCStateMachine::ChangeState(NPCState state) { currentState = state; }

}  // namespace game
