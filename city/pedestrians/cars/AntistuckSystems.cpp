// The detour of somebody whom a car has touched, in the order of its steps.
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/pedestrians/AntistuckUtils.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/pedestrians/StateExtensions.h"
#include "engine/entities/Transforms.h"

namespace city {

struct DisableAvoidanceSystem;
struct RevertNavAgentTargetSystem;

using StateExtensions::TryToSetNextState;

void AntistuckUtils::ActivateAntistuck(CommandBuffer& commands, Entity pedestrian) {
    commands.Add<AntistuckActivateTag>(pedestrian);
    commands.Add<AntistuckDestinationComponent>(pedestrian);
    commands.Add<AntistuckDeactivateTag>(pedestrian);
    commands.Switch<AntistuckDeactivateTag>(pedestrian, false);
    commands.Add<CustomMovementTag>(pedestrian);
}

void AntistuckUtils::ActivateAntistuck(CommandBuffer& commands, Entity pedestrian, const AntistuckConfig& config,
                                       DestinationComponent& destination) {
    if (config.AntistuckEnabled) ActivateAntistuck(commands, pedestrian);
    else destination = destination.SwapBack();
}

void AntistuckUtils::RemoveAntistuck(CommandBuffer& commands, Entity pedestrian) {
    commands.Remove<AntistuckActivateTag>(pedestrian);
    commands.Remove<AntistuckDestinationComponent>(pedestrian);
    commands.Remove<AntistuckDeactivateTag>(pedestrian);
    commands.Remove<CustomMovementTag>(pedestrian);
}

namespace {

// Somebody who sits or talks, or whom the game has taken over, is not the detour's to move.
template <typename... Terms>
using Touched = Query<DestinationComponent, On<HasCollisionTag, AliveTag>, Absent<CustomMovementTag>,
                      Absent<CustomLocomotionTag>, Terms...>;

// Straight away from the car's middle, or along the wall that is there. People who stand exactly there walk on as they face.
AntistuckDestinationComponent PlanDetour(const PhysicsWorld& physics, const LocalTransform& at, const Vec3& car, float length) {
    Vec3 away = NormalizedSafe(Flat(at.Position - car));
    if (away == Zero) away = NormalizedSafe(Flat(at.Forward()));
    const Vec3 aside{away.z, 0, -away.x};
    for (const Vec3& way : {away, aside, -aside}) {
        if (LocalAvoidance::MeetsWall(physics, at.Position, {at.Position + way * length})) continue;
        away = way;
        break;
    }
    return {.Destination = at.Position + away * length, .DstDirection = away, .DstRotation = LookRotation(away)};
}

// One step of the detour. True when it is over.
bool FollowDetour(const AntistuckConfig& config, const FrameTime& time, const PedestrianMovementSettings& movement,
                  const StateComponent& state, NextStateComponent& next, AntistuckDestinationComponent& detour,
                  LocalTransform& at) {
    constexpr float MaxMovementTime = 4;
    if (Dot(detour.DstDirection, at.Forward()) < config.TargetDirectionDot) {
        at.Rotation = Slerp(at.Rotation, detour.DstRotation, movement.RotationSpeed * time.Delta);
        return false;
    }
    // The state from before brings the speed back.
    if (!std::exchange(detour.RotationComplete, true) && state.ActionState != detour.PreviousActionState)
        TryToSetNextState(next, detour.PreviousActionState);

    const bool hasTime = static_cast<float>(time.Elapsed) - detour.ActivateTimestamp < MaxMovementTime;
    if (hasTime && DistanceSquared(at.Position, detour.Destination) > config.AchieveDistanceSQ) {
        at.Position += detour.DstDirection * movement.CurrentMovementSpeed * time.Delta;
        return false;
    }
    if (detour.PreviousFlags != ActionState::Default) TryToSetNextState(next, detour.PreviousFlags);
    return true;
}

}  // namespace

// Who follows a planned path is given time first, by the system that gives such a path up.
struct AntistuckActivateSystem : BeginSimulationSystemBase {
    Touched<NotOn<EnabledNavigationTag>> touched_{Required};
    Setting<AntistuckConfigReference> config_;

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        touched_.Each([&](Entity person, DestinationComponent& destination) {
            AntistuckUtils::ActivateAntistuck(commands, person, *config_, destination);
        });
    }
};
SYSTEM(AntistuckActivateSystem).In<MainThreadEventGroup>().After<RevertNavAgentTargetSystem>();

// A way round a car that leads into one is given up, or its walker would come back to the same corner again and again.
struct AntistuckActivateLocalAvoidanceSystem : BeginSimulationSystemBase {
    Touched<On<EnabledNavigationTag, LocalAvoidanceAgentTag>> touched_{Required};
    Setting<AntistuckConfigReference> config_;

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        touched_.Each([&](Entity person, DestinationComponent& destination) {
            AntistuckUtils::ActivateAntistuck(commands, person, *config_, destination);
            commands.Switch<UpdateNavTargetTag>(person, false);
            commands.Switch<EnabledNavigationTag>(person, false);
        });
    }
};
SYSTEM(AntistuckActivateLocalAvoidanceSystem).In<StructuralSystemGroup>();

struct AntistuckTargetSystem : System {
    Query<const LocalTransform, const StateComponent, const CollisionComponent, NextStateComponent,
          AntistuckDestinationComponent, On<AntistuckActivateTag>, Off<AntistuckDeactivateTag>>
        starting_{Required};
    Setting<AntistuckConfigReference> config_;

    void OnUpdate() override {
        starting_.Each([&](Entity person, const LocalTransform& at, const StateComponent& state,
                           const CollisionComponent& contact, NextStateComponent& next, AntistuckDestinationComponent& detour) {
            if (next.HasNextState() || state.ActionState == ActionState::Default || state.ActionState == ActionState::Idle)
                return Entities().Switch<AntistuckDeactivateTag>(person, true);

            TryToSetNextState(next, ActionState::Idle, /*force=*/true);
            // A car that has gone on meanwhile left no place to step away from.
            const Vec3 car = contact.FirstCollisionTime != 0 ? contact.CollidablePosition : at.Position + at.Forward();
            detour = PlanDetour(PhysicsWorld::Of(GetWorld()), at, car, config_->TargetPointOffset);
            detour.ActivateTimestamp = static_cast<float>(Time().Elapsed);
            detour.PreviousActionState = state.ActionState;
            detour.PreviousFlags = state.AdditiveStateFlags;
            Entities().Switch<AntistuckActivateTag>(person, false);
        });
    }
};
SYSTEM(AntistuckTargetSystem).In<LateEventGroup>().After<DisableAvoidanceSystem>();

struct AntistuckMovementSystem : System {
    Query<LocalTransform, AntistuckDestinationComponent, NextStateComponent, const StateComponent,
          const PedestrianMovementSettings, On<CustomMovementTag, AliveTag>, Off<AntistuckActivateTag>,
          Off<AntistuckDeactivateTag>, Absent<PedestrianInteractTempInfo>>
        detouring_{Required};
    Setting<AntistuckConfigReference> config_;

    void OnUpdate() override {
        detouring_.Each([&](Entity person, LocalTransform& at, AntistuckDestinationComponent& detour, NextStateComponent& next,
                            const StateComponent& state, const PedestrianMovementSettings& movement) {
            if (FollowDetour(*config_, Time(), movement, state, next, detour, at)) End(person);
        });
    }

    void End(Entity person) {
        Entities().Switch<AntistuckDeactivateTag>(person, true);
        Entities().Switch<AchievedNavTargetTag>(person, false);
        if (!Entities().Has<PersistNavigationTag>(person)) return;
        Entities().Edit<NavAgentComponent>(person).PathEndPosition = Entities().Get<DestinationComponent>(person).Value;
        Entities().Switch<UpdateNavTargetTag>(person, true);
    }
};
SYSTEM(AntistuckMovementSystem).In<PedestrianFixedSimulationGroup>();

struct AntistuckDeactivateSystem : System {
    Query<On<AntistuckDeactivateTag, AntistuckDestinationComponent>> done_{Required};

    void OnUpdate() override {
        CommandBuffer commands(Entities(), Name());
        for (const Entity person : done_.Snapshot()) AntistuckUtils::RemoveAntistuck(commands, person);
        commands.Play();
    }
};
SYSTEM(AntistuckDeactivateSystem).In<MainThreadEventGroup>().After<AntistuckActivateSystem>();

}  // namespace city
