/*
 * Works through the state requests that pedestrians carry. In each update the first request is
 * looked up in the table of states; it then replaces the main state, is laid over it as an
 * additive flag, or is dropped. The movement state follows from the result, and only when that
 * changes are the speed, IdleTag and the change event brought up to date. Other systems should
 * therefore write requests to NextStateComponent rather than change StateComponent.
 */
#include "city/core/Groups.h"
#include "city/pedestrians/states/StateMachine.h"
#include "engine/entities/System.h"

namespace city {

namespace {

constexpr ActionState None = ActionState::Default;

StateData RowOf(const CommonStateData& table, ActionState state) {
    const auto row = std::ranges::find(table.States, state, &StateData::SourceState);
    return row == table.States.end() ? StateData() : *row;
}

MovementState MovementOf(const CommonStateData& table, ActionState state) {
    // The match is exact: if two additive flags are set together, a binding for only one of them
    // is not found, and the main state decides.
    const auto row = std::ranges::find(table.Bindings, state, &MovementStateActionBindingData::PedestrianActionState);
    return state == None || row == table.Bindings.end() ? MovementState::Default : row->PedestrianMovementState;
}

// What is laid over the main state decides how the pedestrian moves, if it has a say.
void SetMainState(const CommonStateData& table, StateComponent& now, ActionState main) {
    if (main == None) return;
    const MovementState additive = MovementOf(table, now.AdditiveStateFlags);
    now.ActionState = main;
    now.MovementState = additive != MovementState::Default ? additive : MovementOf(table, main);
}

bool Switch(const CommonStateData& table, StateComponent& now, NextStateComponent& next, ActionState request) {
    // Looked up before the request is changed below, so a Reset keeps its own row although it ends
    // as another state.
    const StateData row = RowOf(table, request);
    const bool isForced = std::exchange(next.ForceState, false);
    // Force, permission or an AdditiveAny row lets a request in. A refused one becomes None, and
    // the restriction in force stays as it was. The force is used up either way.
    if (!isForced && !next.CanSwitchState(request) && row.StateType != StateType::AdditiveAny) request = None;
    // While an additive state is in force, a state without a restriction does not lift that one's.
    else if (now.AdditiveStateFlags == None || row.NextStates != None) next.NextStateFlags = row.NextStates;

    // Reset is no state to be in: it becomes walking on, and the result tells the caller to
    // restore the target. A refused one is None by now and does not count.
    const bool isReset = request == ActionState::Reset;
    if (isReset) request = ActionState::MovingToNextTargetPoint;
    if (row.StateType == StateType::Additive || row.StateType == StateType::AdditiveAny) {
        now.AdditiveStateFlags |= request;
        // The main state stays; setting it again lets the new flag decide the movement at once.
        SetMainState(table, now, now.ActionState);
    } else if (row.StateType != StateType::ExternalSystem) {
        SetMainState(table, now, request);
    }
    return isReset;
}

float SpeedOf(const PedestrianMovementSettings& movement, MovementState state) {
    return state == MovementState::Idle ? 0 : state == MovementState::Running ? movement.RunningValue : movement.WalkingValue;
}

}  // namespace

bool ApplyNextState(const CommonStateData& table, StateComponent& now, NextStateComponent& next) {
    // The inner exchange runs first: with Idle first and CrossingTheRoad second, Idle is taken
    // now, CrossingTheRoad moves up and the second place becomes empty.
    const ActionState request = std::exchange(next.NextActionState, std::exchange(next.NextActionState2, None));
    // Must be asked before the flags are cleared in the next line.
    const bool removes = HasAny(now.AdditiveStateFlags, next.RemoveState);
    now.AdditiveStateFlags &= ~std::exchange(next.RemoveState, None);
    // After a removal even a state already in force goes through Switch, because its movement may
    // have come from the flag just lifted.
    if (removes || !HasAny(now.ActionState, request)) return Switch(table, now, next, request);

    // It is in force already. Its force must not pass to the next request.
    next.ForceState = false;
    // Asking again for the current state renews its restriction from the table, but does not bring
    // back one that has been lifted.
    if (request == now.ActionState && next.NextStateFlags != None) next.NextStateFlags = RowOf(table, request).NextStates;
    return false;
}

// The only one that changes a pedestrian's state, and with it the speed.
struct PedestrianStateSystem : System {
    Query<Touch<StateComponent>, Touch<NextStateComponent>, Touch<PedestrianMovementSettings>, Touch<HasTargetTag>,
          Touch<IdleTag>, Touch<MovementStateChangedEventTag>>
        people_{Required};
    Setting<CommonStateDataReference> table_;

    void OnUpdate() override {
        people_.Parallel([&](Touch<StateComponent> now, Touch<NextStateComponent> next,
                             Touch<PedestrianMovementSettings> settings, Touch<HasTargetTag> hasTarget, Touch<IdleTag> idle,
                             Touch<MovementStateChangedEventTag> changed) {
            // An accepted Reset needs HasTargetTag on again, as whoever stopped the pedestrian may
            // have switched it off.
            if (next->HasNextState() && ApplyNextState(*table_, now.Edit(), next.Edit())) hasTarget.Switch(true);
            if (now->MovementState == now->PreviousMovementState) [[likely]]
                return;

            // Without this the block would run again in each update, and raise the event each
            // time.
            now.Edit().PreviousMovementState = now->MovementState;
            PedestrianMovementSettings& movement = settings.Edit();
            movement.CurrentMovementSpeed = SpeedOf(movement, now->MovementState);
            movement.CurrentMovementSpeedSQ = movement.CurrentMovementSpeed * movement.CurrentMovementSpeed;
            movement.Aside = Zero;
            // Only switched on here; IdleSystem, which runs later, takes it away.
            if (now->MovementState == MovementState::Idle) idle.Switch(true);
            changed.Switch(true);
        });
    }
};
SYSTEM(PedestrianStateSystem).In<PreEarlyJobGroup>().After<HashMapGroup>();

}  // namespace city
