// People who stand: at a light, or for a while at a node.
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/graph/Components.h"
#include "city/pedestrians/Configs.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/pedestrians/walking/NextNode.h"
#include "engine/base/Random.h"

namespace city {

struct NavAgentCleanStateSystem2;

using namespace StateExtensions;

struct PedestrianStateSystem;
struct ProcessDefaultNodeSystem;

namespace {

// False once anything else has taken over, such as a fright.
bool StillLingers(const StateComponent& now, const NextStateComponent& next) {
    // A request for Idle counts while it is still pending, so the time between asking for it and
    // its being applied does not end the stay. Once Idle is in force the movement must be Idle
    // too, because an additive state can set somebody moving while the main state remains.
    return now.ActionState == ActionState::Idle ? now.MovementState == MovementState::Idle
                                                : HasNextState(next, ActionState::Idle);
}

// What somebody who waits at a kerb may do now; none while the light holds them, or they let a car pass.
std::optional<ActionState> StateAfterWaiting(const EntityManager& entities, const CarGrid* cars,
                                             const DestinationComponent& destination) {
    using namespace PedestrianCheckTrafficLightUtils;
    const Entity light = destination.DestinationLightEntity;
    // Asked before the light, so a car that has to pass holds people back even on green or where
    // no light is.
    if (LetsCarPass(entities, cars, destination.PreviuosDestinationNode, destination.DestinationNode)) return std::nullopt;
    // Without a handler there is no signal to ask, and GetCrossingState chooses the state from the
    // destination alone.
    if (!entities.Has<LightHandlerComponent>(light)) return GetCrossingState(entities, destination);
    if (Holds(entities, light)) return std::nullopt;
    return ActionState::CrossingTheRoad;
}

}  // namespace

// Draws how long somebody lingers, and sends them on afterwards.
struct IdleTimeSystem : BeginSimulationSystemBase {
    Query<IdleTimeComponent, const StateComponent, NextStateComponent, DestinationComponent> lingering_{Required};

    void OnUpdate() override {
        const auto time = static_cast<float>(Time().Elapsed);
        CommandBuffer& commands = GetCommandBuffer();
        lingering_.Each([&](Entity person, IdleTimeComponent& idle, const StateComponent& now, NextStateComponent& next,
                            DestinationComponent& destination) {
            // The exchange gives the old value: the first update goes to the branches below, where
            // the time is drawn, and later ones only check whether the stay is over.
            if (std::exchange(idle.IsInitialized, true)) {
                if (time < idle.DisableIdleTimestamp && StillLingers(now, next)) return;
                TryToSetNextState(next, ActionState::MovingToNextTargetPoint);
                commands.Switch<ProcessEnterDefaultNodeTag>(person, true);
            } else if (const auto* times = Entities().TryGet<NodeIdleComponent>(idle.IdleNode)) {
                // A point in time, not a duration: with limits of 5 and 10 seconds and 100
                // elapsed, it lies between 105 and 110.
                idle.DisableIdleTimestamp = time + GetRandomValue(times->MinIdleTime, times->MaxIdleTime, time, person.Index);
                // If Idle is accepted, the component has to stay for the check above. If it is
                // refused, they go on without a stop and lose it below.
                if (TryToSetNextState(next, ActionState::Idle, destination)) return;
                commands.Switch<HasTargetTag>(person, true);
            } else {
                commands.Switch<ProcessEnterDefaultNodeTag>(person, true);
            }
            commands.Remove<IdleTimeComponent>(person);
        });
    }
};
SYSTEM(IdleTimeSystem).In<MainThreadEventGroup>().After<NavAgentCleanStateSystem2>();

// Lets those go who wait for green, and takes IdleTag from whoever no longer stands.
struct IdleSystem : System {
    Query<On<IdleTag>, Touch<IdleTag>, const StateComponent, NextStateComponent, const DestinationComponent,
          Maybe<const IdleTimeComponent>>
        standing_{Required};
    Setting<CommonStateDataReference> table_;
    MaybeSingleton<CarHashMap> cars_;

    void OnUpdate() override {
        // Null where no such singleton exists; it is handed on to LetsCarPass like that.
        const CarGrid* cars = cars_ ? cars_->Cars : nullptr;
        standing_.Parallel([&](Touch<IdleTag> idle, const StateComponent& now, NextStateComponent& next,
                               const DestinationComponent& destination, const IdleTimeComponent* lingers) {
            if (HasActionState(now, next, ActionState::WaitForGreenLight, /*checkAnyAdditiveFlag=*/true)) {
                const std::optional<ActionState> state = StateAfterWaiting(Entities(), cars, destination);
                // The tag stays on, so the same question is asked again in the next update.
                if (!state) return;
                TryToSetNextState(next, *state);
            }
            // The pending request counts as well, so somebody about to stand does not lose the tag
            // before that state is applied.
            const bool stands = HasAny(table_->IdleStates, now.ActionState | next.NextActionState);
            // Whoever still has an IdleTimeComponent keeps the tag, whatever the states say;
            // IdleTimeSystem ends that stay. For others an additive state is enough to lose it,
            // even if the main state is one of standing.
            if (!lingers && (!stands || HasAnyAdditiveStateFlags(now))) idle.Switch(false);
        });
    }
};
// PedestrianStateSystem switches the tag on, so this order lets a new state be judged in the same
// update. What is requested here waits for that system's next run.
SYSTEM(IdleSystem).In<PreEarlyJobGroup>().After<PedestrianStateSystem, ProcessDefaultNodeSystem>();

}  // namespace city
