// Who has been frightened ducks, runs away, may scream, and calms down.
#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/pedestrians/benches/BenchUtils.h"
#include "city/pedestrians/fear/Flight.h"
#include "city/pedestrians/fear/Scream.h"
#include "city/pedestrians/walking/NextNode.h"
#include "city/sound/SoundExtension.h"
#include "engine/base/Log.h"

namespace city {

struct AntistuckDeactivateSystem;

struct ScreamSoundTag {};

std::optional<float> DrawScream(const ScaryTriggerConfig& config, float now, int entityIndex, const Vec3& position) {
    const uint32_t seed = GetSeed(now, entityIndex, position);
    if (GeneratorFrom(seed).NextFloat() >= config.ChanceToScream) return std::nullopt;
    const float share = GeneratorFrom(seed + static_cast<uint32_t>(entityIndex) * SeedStep).NextFloat();
    return Lerp(config.MinScreamDelay, config.MaxScreamDelay, share);
}

namespace {

bool RunsAlready(const StateComponent& now, const NextStateComponent& next) {
    return HasAny(now.AdditiveStateFlags, ActionState::ScaryRunning) && !HasAny(next.RemoveState, ActionState::ScaryRunning);
}

// Most run soon, a few take long.
float SecondsOfStartle(const ScaryTriggerConfig& config, const ImpactTriggerData& impact, Entity person) {
    const float share = GeneratorFrom(GetSeed(impact.StartTime, person.Index, Zero)).NextFloat();
    return config.LongestStartle * share * share;
}

}  // namespace

struct ActivateRunningScaryStateSystem : BeginSimulationSystemBase {
    Query<const LocalTransform, const ImpactTriggerData, const StateComponent, DestinationComponent, NextStateComponent,
          Touch<ScaryRunningTag>, Touch<ProcessScaryRunningTag>, Touch<MovementStateChangedEventTag>,
          On<ProcessScaryRunningTag>>
        frightened_{Required};
    Query<On<ScreamSoundTag>> screams_;
    SoundQuery sounds_{SoundType::Tracking};
    Setting<ScaryTriggerConfigReference> config_;
    MaybeSetting<NavAgentConfigReference> navigation_;
    MaybeSingleton<CarHashMap> cars_;
    bool saidNoSound_ = false;

    void OnUpdate() override {
        Screams screams{GetCommandBuffer(), sounds_.Template(), screams_.Count()};
        frightened_.Each([&](Entity person, const LocalTransform& at, const ImpactTriggerData& impact,
                             const StateComponent& now, DestinationComponent& destination, NextStateComponent& next,
                             Touch<ScaryRunningTag> runs, Touch<ProcessScaryRunningTag> request,
                             Touch<MovementStateChangedEventTag> changed) {
            const bool isNew = !runs.IsOn();
            const float startle = SecondsOfStartle(*config_, impact, person);
            const bool isStartled = Time().Elapsed < impact.StartTime + startle;
            if (isStartled && isNew && Ducks(person, startle, now)) {
                StateExtensions::StopRunning(next);
                runs.Switch(true);
                return Scream(screams, person, at.Position);
            }
            if (isStartled && !isNew && now.MovementState == MovementState::Idle) return;
            request.Switch(false);
            const bool stands = !FindWayOut(person, isNew, impact, at.Position, now, destination);
            if (stands) StateExtensions::StopRunning(next);
            else if (!RunsAlready(now, next) && !StateExtensions::TryToSetNextState(next, ActionState::ScaryRunning)) return;
            runs.Switch(true);
            if (stands) changed.Switch(true);
            if (isNew) Scream(screams, person, at.Position);
        });
    }

    // Before they run. Nobody stops on the road.
    bool Ducks(Entity person, float startle, const StateComponent& now) const {
        constexpr float Shortest = 0.3f;  // seconds
        return startle > Shortest && now.ActionState == ActionState::MovingToNextTargetPoint &&
               Entities().IsOn<HasTargetTag>(person) && !Entities().Has<CustomMovementTag>(person);
    }

    // False: there is none. Whoever queues or lingers at a place is mostly sent on by the system that serves the place.
    bool FindWayOut(Entity person, bool isNew, const ImpactTriggerData& impact, const Vec3& position, const StateComponent& now,
                    DestinationComponent& destination) {
        using enum ActionState;
        EntityManager& entities = Entities();
        const bool sits = entities.Has<SeatSlotLinkedComponent>(person) && now.ActionState == Sitting;
        if (sits || (isNew && destination.DestinationNode == destination.PreviuosDestinationNode)) {
            const Entity node = sits ? destination.PreviuosDestinationNode : destination.DestinationNode;
            if (!RunAcross(person, impact, position, node, destination)) Aim(person, node, node, destination);
            return true;
        }
        if (!entities.IsOn<HasTargetTag>(person)) {
            LeaveThePlace(person, impact, position, destination);
            return true;
        }

        const bool waits = now.ActionState == WaitForGreenLight && now.MovementState == MovementState::Idle;
        const Flight::Pace pace = waits                                         ? Flight::Pace::Waits
                                  : now.MovementState == MovementState::Running ? Flight::Pace::Runs
                                                                                : Flight::Pace::Walks;
        const Flight::Choice choice = Flight::OnLeg(entities, impact, position, destination, pace);
        if (choice == Flight::Choice::GoOn) {
            if (now.ActionState == Talking) SpreadOut(person, destination);
            return true;
        }
        if (choice == Flight::Choice::Stand) {
            // Nobody stops on the road.
            if (now.ActionState == CrossingTheRoad) return true;
            if (!RunAcross(person, impact, position, destination.DestinationNode, destination))
                return now.ActionState == Talking;
        } else {
            TurnBack(entities, destination);
            SpreadOut(person, destination);
        }
        entities.Switch<ProcessEnterDefaultNodeTag>(person, false);
        entities.Switch<ReachTargetTag>(person, false);
        if (entities.IsOn<EnabledNavigationTag>(person)) entities.Switch<EnabledNavigationTag>(person, false);
        return true;
    }

    // Whoever queues or lingers where all ways on lead to the danger.
    void LeaveThePlace(Entity person, const ImpactTriggerData& impact, const Vec3& position,
                       DestinationComponent& destination) {
        const Entity place = destination.DestinationNode;
        if (!Entities().Has<IdleTimeComponent>(person) || Flight::WayOn(Entities(), impact, place, position, /*seed=*/0) ||
            !RunAcross(person, impact, position, place, destination))
            return;
        GetCommandBuffer().Remove<IdleTimeComponent>(person);
        Entities().Switch<HasTargetTag>(person, true);
    }

    // From a bench, out of a group, or where both ends of the walkway lead to the danger.
    bool RunAcross(Entity person, const ImpactTriggerData& impact, const Vec3& position, Entity node,
                   DestinationComponent& destination) {
        const Entity aim = Flight::WayAcross(Entities(), impact, position, node, [&](const Vec3& end) {
            return StandsAtCar(position, end) || LocalAvoidance::MeetsWall(PhysicsWorld::Of(GetWorld()), position, {end});
        });
        if (aim) Aim(person, node, aim, destination);
        return static_cast<bool>(aim);
    }

    // Whoever stands beside a car runs to a side where it is not.
    bool StandsAtCar(const Vec3& position, const Vec3& end) const {
        constexpr float Beside = 1.5f, Radius = 0.3f;  // metres
        const Vec3 step = position + NormalizedSafe(Flat(end - position)) * Beside;
        return cars_ && navigation_ &&
               LocalAvoidance::FindBlockingCar(*cars_->Cars, *navigation_, position, step, Radius) != nullptr;
    }

    void Aim(Entity person, Entity from, Entity to, DestinationComponent& destination) {
        const auto* place = Entities().TryGet<const LocalToWorld>(from);
        if (!place || !Entities().Has<NodeSettingsComponent>(to)) return;
        destination = {.Value = PlaceOfTheirOwn(person, to),
                       .PreviousDestination = place->Position,
                       .DestinationNode = to,
                       .PreviuosDestinationNode = from};
        destination.SetCustomAchieveDistance(Entities().Get<NodeSettingsComponent>(to).CustomAchieveDistance);
    }

    // The members of a group share an aim, and would run there as one body.
    void SpreadOut(Entity person, DestinationComponent& destination) {
        const auto* node = Entities().TryGet<const NodeSettingsComponent>(destination.DestinationNode);
        if (node && node->NodeType == PedestrianNodeType::Default)
            destination.Value = PlaceOfTheirOwn(person, destination.DestinationNode);
    }
    Vec3 PlaceOfTheirOwn(Entity person, Entity node) const {
        const uint32_t seed = GetSeed(static_cast<float>(Time().Elapsed), person.Index, Zero);
        return DestinationNodeUtils::GetDestination(GeneratorFrom(seed), Entities(), node);
    }

    struct Screams {
        CommandBuffer& Commands;
        Entity Template;
        int Count;
    };
    void Scream(Screams& screams, Entity person, const Vec3& position) {
        constexpr float LongestScream = 3;  // seconds
        const auto now = static_cast<float>(Time().Elapsed);
        if (!config_->HasScreamSound || screams.Count >= config_->ScreamEntityLimit) return;
        if (!screams.Template || !Entities().IsOn<InViewOfCameraTag>(person)) return;
        const std::optional<float> delay = DrawScream(*config_, now, person.Index, position);
        if (!delay) return;
        if (config_->ScreamSoundId < 0) {
            if (!std::exchange(saidNoSound_, true)) Log::Error("Scream sound not found.");
            return;
        }
        const Entity scream =
            SoundExtension::CreateTrackedSoundEntity(screams.Commands, screams.Template, config_->ScreamSoundId, person);
        screams.Commands.Add<ScreamSoundTag>(scream);
        screams.Commands.Add(scream, SoundDelayData{.Duration = *delay});
        // A sound that follows somebody would otherwise count for as long as they live.
        screams.Commands.Add(scream, LifeTimeComponent{now + *delay + LongestScream});
        ++screams.Count;
    }
};
SYSTEM(ActivateRunningScaryStateSystem).In<MainThreadEventGroup>().After<AntistuckDeactivateSystem>();

struct DisableScaryStateSystem : System {
    Query<const ImpactTriggerData, const DestinationComponent, NextStateComponent, Touch<ScaryRunningTag>,
          Touch<MovementStateChangedEventTag>, On<ScaryRunningTag>, Absent<CustomMovementTag>>
        running_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        running_.Each([&](const ImpactTriggerData& impact, const DestinationComponent& destination, NextStateComponent& next,
                          Touch<ScaryRunningTag> runs, Touch<MovementStateChangedEventTag> changed) {
            // The end of a detour asks for the state from before it, and would bring the fright back for good.
            if (now < impact.EndTime || StateExtensions::HasNextState(next, ActionState::ScaryRunning)) return;
            StateExtensions::TryToSetNextState(next,
                                               PedestrianCheckTrafficLightUtils::GetCrossingState(Entities(), destination));
            next.RemoveState = ActionState::ScaryRunning;
            runs.Switch(false);
            changed.Switch(true);
        });
    }
};
SYSTEM(DisableScaryStateSystem).In<MainThreadEventGroup>().After<ActivateRunningScaryStateSystem>();

}  // namespace city
