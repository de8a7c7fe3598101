#pragma once

#include "city/traffic/Components.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Query.h"

// Gives and takes the reasons for which a car stands. Each says whether it changed anything; a reason may have a companion,
// a component that the system in charge of it works on.
namespace city::TrafficStateExtension {

inline bool HasIdleState(const TrafficStateComponent& state, TrafficIdleState reason) {
    return HasAny(state.TrafficIdleState, reason);
}

inline bool AddIdleState(TrafficStateComponent& state, Touch<TrafficIdleTag> idle, TrafficIdleState reason) {
    if (HasIdleState(state, reason)) return false;
    if (!state.IsIdle()) idle.Switch(true);
    state.TrafficIdleState |= reason;
    return true;
}

inline bool RemoveIdleState(TrafficStateComponent& state, Touch<TrafficIdleTag> idle, TrafficIdleState reason) {
    if (!HasIdleState(state, reason)) return false;
    state.TrafficIdleState &= ~reason;
    if (!state.IsIdle()) idle.Switch(false);
    return true;
}

// For code that has only the car's handle.
inline bool SetIdleState(EntityManager& entities, Entity car, TrafficIdleState reason, bool isGiven) {
    TrafficStateComponent& state = entities.Edit<TrafficStateComponent>(car);
    if (HasIdleState(state, reason) == isGiven) return false;
    state.TrafficIdleState = isGiven ? state.TrafficIdleState | reason : state.TrafficIdleState & ~reason;
    entities.Switch<TrafficIdleTag>(car, state.IsIdle());
    return true;
}

template <typename Companion>
bool AddIdleState(CommandBuffer& commands, Entity car, TrafficStateComponent& state, Touch<TrafficIdleTag> idle,
                  TrafficIdleState reason) {
    if (!AddIdleState(state, idle, reason)) return false;
    commands.Add<Companion>(car);
    return true;
}

template <typename Companion>
bool RemoveIdleState(CommandBuffer& commands, Entity car, TrafficStateComponent& state, Touch<TrafficIdleTag> idle,
                     TrafficIdleState reason) {
    if (!RemoveIdleState(state, idle, reason)) return false;
    commands.Remove<Companion>(car);
    return true;
}

}  // namespace city::TrafficStateExtension
