/*
 * Drives states whose exits are decided by separate condition components. OnFrame ticks the
 * current state, then goes through its transitions in list order until one has both a result and
 * somewhere to go. Enter and Leave pass each change on to the state first and to its conditions
 * after it, so conditions work only while their state is current.
 */
#include "city/utility/StateMachine.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TransitionCondition) {}
RECORD(TransitionInfo) {
    field("TransitionCondition", &TransitionInfo::TransitionCondition);
    field("OnSuccessState", &TransitionInfo::OnSuccessState);
    field("OnFailState", &TransitionInfo::OnFailState);
}
COMPONENT(StateBase) { field("transitions", &StateBase::transitions); }
COMPONENT(StateMachine) { field("initialState", &StateMachine::initialState); }

void TransitionCondition::Leave() {
    OnLeave();
    // A result left over from this visit would fire the transition at once on the next one.
    StateResult = city::StateResult::None;
}

void StateMachine::SwitchEnabledState(bool isActive) {
    if (isActive) {
        currentState_ = initialState;
        Enter(CurrentState());
    } else {
        Leave(CurrentState());
    }
    Owner().SetActive(isActive);
}

bool StateMachine::CheckForInitialStateExist(bool showWarning) const {
    if (!initialState && showWarning) Log::Information("Add initial state!");
    return bool(initialState);
}

void StateMachine::OnCreate() {
    if (!initialState) Destroy(&Owner());
    if (DisableByDefault) SwitchEnabledState(false);
}

// SwitchEnabledState has entered the state before it activates the object, so entering here would
// do it twice.
void StateMachine::OnEnable() { currentState_ = initialState; }

void StateMachine::OnDisable() { Leave(CurrentState()); }

void StateMachine::OnFrame() {
    const Ref<StateBase> state = currentState_;
    if (!state) return;
    state->Tick();
    // By index and with a copy of the entry: a condition may change the list, or destroy the state.
    for (size_t i = 0; state && i < state->transitions.size(); ++i) {
        const TransitionInfo transition = state->transitions[i];
        if (!transition.TransitionCondition) continue;
        const StateResult result = transition.TransitionCondition->StateResult;
        const Ref<StateBase>& target = result == StateResult::Success ? transition.OnSuccessState : transition.OnFailState;
        // With None the target above is the fail state, but this test comes first and keeps it
        // from being used. A result without a target, or one that leads back to the current state,
        // does not move the machine either; the condition just goes on ticking.
        if (result == StateResult::None || !target || target == currentState_) {
            transition.TransitionCondition->Tick();
            continue;
        }
        Leave(CurrentState());
        currentState_ = target;
        Enter(CurrentState());
        StateChanged(CurrentState());
        // One change per frame: the remaining entries belong to the state just left.
        return;
    }
}

void StateMachine::Enter(StateBase* state) {
    if (!state) return;
    state->EnterState();
    for (size_t i = 0; i < state->transitions.size(); ++i)
        if (const auto condition = state->transitions[i].TransitionCondition) condition->Enter();
}

void StateMachine::Leave(StateBase* state) {
    if (!state) return;
    state->LeaveState();
    for (size_t i = 0; i < state->transitions.size(); ++i)
        if (const auto condition = state->transitions[i].TransitionCondition) condition->Leave();
}

}  // namespace city
