/*
 * Runs a chain of states, each of which reports its own result. OnStart enters the initial state
 * and OnFrame ticks it until a result appears, then processes the result, leaves the state and
 * enters the successor chosen by success or failure. A missing successor ends the run, which
 * listeners see as a null in StateChanged.
 */
#include "city/utility/SimpleStateMachine.h"

#include "engine/scene/Describe.h"

namespace city {

COMPONENT(SimpleStateBase) {
    field("nextSuccessState", &SimpleStateBase::nextSuccessState);
    field("nextFailState", &SimpleStateBase::nextFailState);
}
COMPONENT(DefaultState) { field.Base<SimpleStateBase>(); }
COMPONENT(SimpleStateMachine) { field("initialState", &SimpleStateMachine::initialState); }

void SimpleStateMachine::Stop() {
    if (currentState_) currentState_->LeaveState();
    currentState_ = nullptr;
}

void SimpleStateMachine::OnStart() {
    currentState_ = initialState;
    if (currentState_) currentState_->EnterState();
}

void SimpleStateMachine::OnFrame() {
    const Ref<SimpleStateBase> state = currentState_;
    if (!state) return;
    if (state->StateResult == StateResult::None) {
        state->Tick();
        return;
    }
    Ref<SimpleStateBase> next;
    if (state->StateResult == StateResult::Success) {
        state->ProcessSuccess();
        // A handler may have destroyed the state, hence the new test; `next` then stays null.
        if (state) next = state->nextSuccessState;
    } else {
        state->ProcessFail();
        if (state) next = state->nextFailState;
    }
    if (state) state->LeaveState();
    currentState_ = next;
    if (currentState_) currentState_->EnterState();
    StateChanged(currentState_.Get());
}

}  // namespace city
