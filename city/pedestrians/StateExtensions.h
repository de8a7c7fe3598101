#pragma once

#include "city/pedestrians/Components.h"

// Who wants a pedestrian to do something else asks here, and never writes its StateComponent. At most two requests wait.
namespace city::StateExtensions {

// False when the state may not follow, is the first request already, or finds no room. Force works only for a first request.
inline bool TryToSetNextState(NextStateComponent& next, ActionState state, bool force = false) {
    if (!force && !next.CanSwitchState(state)) return false;
    if (!next.HasNextState()) {
        next.NextActionState = state;
        next.ForceState |= force;
        return true;
    }
    if (state == next.NextActionState || next.NextActionState2 != ActionState::Default) return false;
    next.NextActionState2 = state;
    return true;
}
// The same, but who is refused turns back.
inline bool TryToSetNextState(NextStateComponent& next, ActionState state, DestinationComponent& destination) {
    if (TryToSetNextState(next, state)) return true;
    destination = destination.SwapBack();
    return false;
}

// Who flees and has no way out stands until the danger is over, or has moved.
inline void StopRunning(NextStateComponent& next) {
    if (TryToSetNextState(next, ActionState::Idle, /*force=*/true)) next.RemoveState = ActionState::ScaryRunning;
}

inline bool HasNextState(const NextStateComponent& next, ActionState state) {
    return state != ActionState::Default && (next.NextActionState == state || next.NextActionState2 == state);
}
inline bool HasAnyAdditiveStateFlags(const StateComponent& now) { return now.AdditiveStateFlags != ActionState::Default; }
// It is the main state, or has been asked for.
inline bool HasActionState(const StateComponent& now, const NextStateComponent& next, ActionState state,
                           bool checkAnyAdditiveFlag = false) {
    return (now.ActionState == state || HasNextState(next, state)) && !(checkAnyAdditiveFlag && HasAnyAdditiveStateFlags(now));
}

}  // namespace city::StateExtensions
