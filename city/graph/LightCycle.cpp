#include "city/graph/LightCycle.h"

#include "city/core/Groups.h"
#include "engine/entities/System.h"

#include <cmath>
#include <limits>

namespace city {

double LightCycle::Duration(Steps cycle) {
    double duration = 0;
    for (const LightHandlerStateElement& step : cycle) duration += step.Duration;
    return duration;
}

bool LightCycle::Join(LightHandlerComponent& handler, Steps cycle, double now) {
    handler.NextSwitchTime = now;
    const double time = std::fmod(now, handler.CycleDuration);  // not a number for a cycle without duration
    double end = 0;
    for (size_t i = 0; i < cycle.size(); ++i) {
        end += cycle[i].Duration;
        if (!(end > time)) continue;
        handler.NextSwitchTime = now + (end - time);
        handler.State = cycle[i].LightState;
        handler.StateIndex = static_cast<int>(i);
        return true;
    }
    return false;
}

bool LightCycle::Advance(LightHandlerComponent& handler, Steps cycle, double now) {
    if (!(handler.NextSwitchTime <= now)) return false;
    const int count = static_cast<int>(cycle.size());
    for (int step = 1; step <= count; ++step) {
        const int index = (handler.StateIndex + step) % count;
        if (!(cycle[index].Duration > 0)) continue;
        handler.StateIndex = index;
        handler.State = cycle[index].LightState;
        // Counted from the old end, not from now: lights never fall behind the clock.
        handler.NextSwitchTime += cycle[index].Duration;
        return true;
    }
    return false;
}

// How long a cycle shows the state of one of its steps before that step, or after it. A green may have several steps, also
// across the end of the cycle; a cycle of one state shows it for ever.
static double SecondsBeside(LightCycle::Steps cycle, size_t index, bool before) {
    double seconds = 0;
    for (size_t i = 1; i < cycle.size(); ++i) {
        const LightHandlerStateElement& step = cycle[(index + (before ? cycle.size() - i : i)) % cycle.size()];
        if (step.Duration > 0 && step.LightState != cycle[index].LightState) return seconds;
        seconds += step.Duration;
    }
    return std::numeric_limits<double>::infinity();
}

bool LightCycle::IsEnding(const LightHandlerComponent& handler, Steps cycle, double now) {
    constexpr double ToGetOver = 12;  // seconds that people need for a wide road
    const auto index = static_cast<size_t>(handler.StateIndex);
    const double left = handler.NextSwitchTime - now;
    if (left >= ToGetOver || index >= cycle.size() || !(cycle[index].Duration > 0)) return false;
    const double after = SecondsBeside(cycle, index, /*before=*/false);
    const double whole = SecondsBeside(cycle, index, /*before=*/true) + cycle[index].Duration + after;
    return left + after < std::min(whole / 2, ToGetOver);
}

LightState LightCycle::StateForPeople(const EntityManager& entities, Entity light) {
    const auto* handler = entities.TryGet<LightHandlerComponent>(light);
    if (!handler) return LightState::Uninitialized;
    const bool hasEnded = handler->State == LightState::Green && handler->IsEnding;
    return hasEnded && !entities.Has<LightHandlerOverrideStateTag>(light) ? LightState::Red : handler->State;
}

// Gives handlers that enter the world, or go back to their cycle, their place in it.
struct LightStartSyncTimeSystem : System {
    Query<LightHandlerComponent, const LightHandlerStateElement, Touch<LightHandlerInitTag>, Touch<LightHandlerStateUpdateTag>,
          On<LightHandlerInitTag>, Absent<LightHandlerOverrideStateTag>>
        handlers_{Required};

    void OnUpdate() override {
        handlers_.Each([now = Time().Elapsed](LightHandlerComponent& handler, LightCycle::Steps cycle,
                                              Touch<LightHandlerInitTag> init, Touch<LightHandlerStateUpdateTag> update) {
            if (LightCycle::Join(handler, cycle, now)) update.Switch(true);
            init.Switch(false);
        });
    }
};
SYSTEM(LightStartSyncTimeSystem).In<PreEarlyJobGroup>().WithWorld();

struct LightHandlerSwitchSystem : System {
    Query<Touch<LightHandlerComponent>, const LightHandlerStateElement, Touch<LightHandlerStateUpdateTag>,
          NotOn<LightHandlerInitTag>, Absent<LightHandlerOverrideStateTag>>
        handlers_{Required};

    void OnUpdate() override {
        handlers_.Parallel([now = Time().Elapsed](Touch<LightHandlerComponent> handler, LightCycle::Steps cycle,
                                                  Touch<LightHandlerStateUpdateTag> update) {
            if (handler->NextSwitchTime <= now && LightCycle::Advance(handler.Edit(), cycle, now)) update.Switch(true);
            const bool isEnding = LightCycle::IsEnding(*handler, cycle, now);
            if (handler->IsEnding == isEnding) return;
            handler.Edit().IsEnding = isEnding;
            update.Switch(true);
        });
    }
};
SYSTEM(LightHandlerSwitchSystem).In<SimulationGroup>().WithWorld();

}  // namespace city
