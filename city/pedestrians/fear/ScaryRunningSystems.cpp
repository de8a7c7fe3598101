// Who has been frightened runs away, may scream, and calms down.
#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/pedestrians/StateExtensions.h"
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

// Towards the danger, or onto the road for who waits at a kerb. Talkers can leave either way.
bool MustTurnBack(const Vec3& danger, const Vec3& position, const StateComponent& now, const DestinationComponent& way) {
    const bool waits = now.MovementState == MovementState::Idle && now.ActionState != ActionState::Talking;
    return waits || Dot(position - danger, way.Value - way.PreviousDestination) < 0;
}

}  // namespace

struct ActivateRunningScaryStateSystem : BeginSimulationSystemBase {
    Query<const LocalTransform, const ImpactTriggerData, const StateComponent, DestinationComponent, NextStateComponent,
          Touch<ScaryRunningTag>, Touch<ProcessScaryRunningTag>, On<ProcessScaryRunningTag>>
        frightened_{Required};
    Query<On<ScreamSoundTag>> screams_;
    SoundQuery sounds_{SoundType::Tracking};
    Setting<ScaryTriggerConfigReference> config_;
    bool saidNoSound_ = false;

    void OnUpdate() override {
        Screams screams{GetCommandBuffer(), sounds_.Template(), screams_.Count()};
        frightened_.Each([&](Entity person, const LocalTransform& at, const ImpactTriggerData& impact,
                             const StateComponent& now, DestinationComponent& destination, NextStateComponent& next,
                             Touch<ScaryRunningTag> runs, Touch<ProcessScaryRunningTag> request) {
            request.Switch(false);
            const bool ranAlready = runs.IsOn();  // and has the state, and has screamed
            if (!ranAlready && !StateExtensions::TryToSetNextState(next, ActionState::ScaryRunning)) return;
            runs.Switch(true);
            if (MustTurnBack(impact.TriggerPosition, at.Position, now, destination)) FleeTheWayItCame(person, destination);
            if (!ranAlready) Scream(screams, person, at.Position);
        });
    }

    // Whoever sits, queues or lingers at a place is sent on by the system that serves the place.
    void FleeTheWayItCame(Entity person, DestinationComponent& destination) {
        EntityManager& entities = Entities();
        if (!entities.IsOn<HasTargetTag>(person)) return;
        TurnBack(entities, destination);
        entities.Switch<ProcessEnterDefaultNodeTag>(person, false);
        entities.Switch<ReachTargetTag>(person, false);
        if (entities.IsOn<EnabledNavigationTag>(person)) entities.Switch<EnabledNavigationTag>(person, false);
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
    Query<const ImpactTriggerData, const DestinationComponent, NextStateComponent, Touch<ScaryRunningTag>, On<ScaryRunningTag>,
          Absent<CustomMovementTag>>
        running_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        running_.Each([&](const ImpactTriggerData& impact, const DestinationComponent& destination, NextStateComponent& next,
                          Touch<ScaryRunningTag> runs) {
            // The end of a detour asks for the state from before it, and would bring the fright back for good.
            if (now < impact.EndTime || StateExtensions::HasNextState(next, ActionState::ScaryRunning)) return;
            StateExtensions::TryToSetNextState(next,
                                               PedestrianCheckTrafficLightUtils::GetCrossingState(Entities(), destination));
            next.RemoveState = ActionState::ScaryRunning;
            runs.Switch(false);
        });
    }
};
SYSTEM(DisableScaryStateSystem).In<MainThreadEventGroup>().After<ActivateRunningScaryStateSystem>();

}  // namespace city
