/*
 * Decides which pedestrian systems a scene needs and creates them. Construct stores what is
 * injected, and Initialize does the work: it sums up the settings in a PedestrianChoice, lets the
 * table of systems be tested against that, passes the ragdolls on and sets up the skins. The
 * settings records must be in the world by then, as the choice is read from them. Dispose switches
 * the spawner off again.
 */
#include "city/pedestrians/PedestrianGlobalInitializer.h"

#include "city/core/SystemTable.h"
#include "city/crowd/PedestrianSkins.h"
#include "city/pedestrians/death/RagdollSystem.h"
#include "city/traffic/Configs.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

// The table names these systems as template arguments, for which a declaration is enough. Each
// name has to match the struct that defines the system, in this same namespace.
struct NpcHashMapSystem;
struct PedestrianStateSystem;
struct PedestrianMovementSystem;
struct PersonalSpaceSystem;
struct LetThroughSystem;
struct PaceSystem;
struct ReachDestinationSystem;
struct ProcessDefaultNodeSystem;
struct DefaultReachProccesingSystem;
struct SequenceNodeReachProccesingSystem;
struct IdleTimeSystem;
struct IdleSystem;
struct NpcRecalculateNavTargetSystem;
struct LocalAvoidanceObstacleSystem;
struct FollowAvoidanceSystem;
struct DisableAvoidanceSystem;
struct UpdateNavAgentTargetSystem;
struct NavAgentCleanStateSystem1;
struct NavAgentCleanStateSystem2;
struct NavAgentNavigationSystem;
struct NavAgentPersistTargetListenerSystem;
struct RevertNavAgentTargetSystem;
struct AntistuckActivateSystem;
struct AntistuckActivateLocalAvoidanceSystem;
struct AntistuckTargetSystem;
struct AntistuckMovementSystem;
struct AntistuckDeactivateSystem;
struct CalculateCollisionSystem;
struct PhysicsCollisionEventSystem;
struct PhysicsCollisionStateSystem;
struct ReactionCollisionSystem;
struct HealthWithRagdollSystem;
struct HealthNoRagdollSystem;
struct NpcRagdollSystem;
struct PoolNoRagdollSystem;
struct ActivateRunningScaryStateSystem;
struct DisableScaryStateSystem;
struct ProcessEnterParkingNodeSystem;
struct ProcessTrafficEntryNodeSystem;
struct ProcessTrafficStationNodeSystem;
struct QueueWaitSystem;
struct CleanQueueWaitSystem;
struct ProcessEnteredSeatNodeSystem;
struct ProcessEnteredEntrySeatPositionSystem;
struct BenchStateSystem;
struct PedestrianMovementSittingSystem;
struct BenchCleanSystem;
struct EnableSpawnAreaSystem;
struct DisableSpawnAreaSystem;
struct PedestrianSpawnTalkAreaSystem;
struct StopTalkStateSystem;
struct DisableTalkStateSystem;
struct SwitchTalkingKeySystem;
// Has no row in the table; Dispose names it to switch it off.
struct PedestrianEntitySpawnerSystem;

COMPONENT(PedestrianGlobalInitializer) {
    field("forceCleanSimulation", &PedestrianGlobalInitializer::forceCleanSimulation)
        .Help("People only stand, walk and run: there are no clips of their own for sitting and talking");
    field.Inject<&PedestrianGlobalInitializer::Construct>();
}

namespace {

// The questions that the rows ask, each answered from several settings at once. It refers to the
// settings and the record instead of copying them, so it must not outlive either.
struct PedestrianChoice {
    const GeneralSettingDataSimulation& Settings;
    const MiscConversionSettings& People;
    // These two come from records of their own. Where such a record is missing, the answer is no.
    bool Hash;
    bool Antistuck;

    // Without navigationSupport people avoid nothing, whatever type is chosen. As there is one
    // type at a time, at most one of the ways to avoid cars is in force.
    bool Avoids(ObstacleAvoidanceType how) const { return Settings.navigationSupport && People.ObstacleAvoidanceType == how; }
    bool AvoidsLocally() const { return Avoids(ObstacleAvoidanceType::LocalAvoidance); }
    bool PlansPaths() const { return Avoids(ObstacleAvoidanceType::CalcNavPath); }
    // Planning must be on in the first place: Persist changes nothing for people who go from
    // corner to corner.
    bool PlansEveryLeg() const { return PlansPaths() && People.PedestrianNavigationType == NpcNavigationType::Persist; }
    bool Collides() const { return People.CollisionType != CollisionType::Disabled; }
    // The template may have a body with either of the two settings.
    bool CollidesAsBodies() const {
        // People of type NoPhysics with CollisionType Physics count here, and so do people of type
        // Physics with CollisionType Calculate. Disabled rules out both.
        return Collides() && Settings.PellowPhysics() &&
               (People.EntityType == PedestrianEntityType::Physics || People.CollisionType == CollisionType::Physics);
    }
    // This answer and the five after it need a rig: without one, people neither drive, ride, leave
    // bodies, fear, sit nor talk, whatever the settings say.
    bool Drives() const { return People.HasRig && Settings.trafficParkingSupport; }
    bool Rides() const { return People.HasRig && Settings.trafficPublicSupport; }
    // Needs both health and a ragdoll. With health alone the two health systems still get created,
    // but neither RagdollSystem nor NpcRagdollSystem.
    bool LeavesBodies() const { return People.HasRig && Settings.healthSystemSupport && People.HasRagdoll; }
    bool Fears() const { return People.HasRig && Settings.PedestrianTriggerSystemSupport(); }
    bool Sits() const { return People.HasRig && Settings.benchSystemSupport; }
    bool Talks() const { return People.HasRig && Settings.talkingSupport; }
};

using Row = SystemRow<PedestrianChoice>;

// One row for each system, with the condition under which a scene gets it. With LocalAvoidance and
// antistuck on, for example, the systems for going from corner to corner and all five antistuck
// rows apply, while those of the navigation mesh stay out. NpcRecalculateNavTargetSystem serves
// both ways of avoiding, and ProcessTrafficEntryNodeSystem both parked cars and public transport.
// A condition should go through PedestrianChoice where it can, so that systems that depend on each
// other come and go together.
constexpr Row pedestrianSystems[] = {
    Row::When<NpcHashMapSystem>([](auto& on) { return on.Hash; }, /*ignoreDuplicate=*/true),
    Row::Always<PedestrianStateSystem>(),
    Row::Always<PedestrianMovementSystem>(),
    Row::When<PersonalSpaceSystem>([](auto& on) { return on.Hash; }),
    Row::Always<LetThroughSystem>(),
    Row::Always<PaceSystem>(),
    Row::Always<ReachDestinationSystem>(),
    Row::Always<ProcessDefaultNodeSystem>(),
    Row::Always<IdleSystem>(),
    Row::Always<IdleTimeSystem>(),
    Row::Always<DefaultReachProccesingSystem>(),
    Row::Always<SequenceNodeReachProccesingSystem>(),

    Row::When<NpcRecalculateNavTargetSystem>([](auto& on) { return on.AvoidsLocally() || on.PlansPaths(); }),
    Row::When<LocalAvoidanceObstacleSystem>([](auto& on) { return on.AvoidsLocally(); }),
    Row::When<FollowAvoidanceSystem>([](auto& on) { return on.AvoidsLocally(); }),
    Row::When<DisableAvoidanceSystem>([](auto& on) { return on.AvoidsLocally(); }),
    Row::When<UpdateNavAgentTargetSystem>([](auto& on) { return on.PlansPaths(); }, /*ignoreDuplicate=*/true),
    Row::When<NavAgentCleanStateSystem1>([](auto& on) { return on.PlansPaths(); }, /*ignoreDuplicate=*/true),
    Row::When<NavAgentCleanStateSystem2>([](auto& on) { return on.PlansPaths(); }, /*ignoreDuplicate=*/true),
    Row::When<NavAgentNavigationSystem>([](auto& on) { return on.PlansPaths(); }, /*ignoreDuplicate=*/true),
    Row::When<RevertNavAgentTargetSystem>([](auto& on) { return on.PlansPaths(); }),
    Row::When<NavAgentPersistTargetListenerSystem>([](auto& on) { return on.PlansEveryLeg(); }),

    Row::When<AntistuckActivateLocalAvoidanceSystem>([](auto& on) { return on.Antistuck && on.AvoidsLocally(); }),
    Row::When<AntistuckActivateSystem>([](auto& on) { return on.Antistuck; }),
    Row::When<AntistuckTargetSystem>([](auto& on) { return on.Antistuck; }),
    Row::When<AntistuckMovementSystem>([](auto& on) { return on.Antistuck; }),
    Row::When<AntistuckDeactivateSystem>([](auto& on) { return on.Antistuck; }),

    Row::When<CalculateCollisionSystem>([](auto& on) { return on.Collides(); }),
    Row::When<PhysicsCollisionEventSystem>([](auto& on) { return on.CollidesAsBodies(); }),
    Row::When<PhysicsCollisionStateSystem>([](auto& on) { return on.CollidesAsBodies(); }),
    Row::When<ReactionCollisionSystem>([](auto& on) { return on.Collides(); }),

    Row::When<HealthWithRagdollSystem>([](auto& on) { return on.Settings.healthSystemSupport; }, /*ignoreDuplicate=*/true),
    Row::When<HealthNoRagdollSystem>([](auto& on) { return on.Settings.healthSystemSupport; }, /*ignoreDuplicate=*/true),
    Row::Always<PoolNoRagdollSystem>(),
    Row::When<RagdollSystem>([](auto& on) { return on.LeavesBodies(); }),
    Row::When<NpcRagdollSystem>([](auto& on) { return on.LeavesBodies(); }, /*ignoreDuplicate=*/true),
    Row::When<ActivateRunningScaryStateSystem>([](auto& on) { return on.Fears(); }),
    Row::When<DisableScaryStateSystem>([](auto& on) { return on.Fears(); }),

    Row::When<ProcessEnteredSeatNodeSystem>([](auto& on) { return on.Sits(); }),
    Row::When<ProcessEnteredEntrySeatPositionSystem>([](auto& on) { return on.Sits(); }),
    Row::When<BenchStateSystem>([](auto& on) { return on.Sits(); }),
    Row::When<PedestrianMovementSittingSystem>([](auto& on) { return on.Sits(); }),
    Row::When<BenchCleanSystem>([](auto& on) { return on.Sits(); }),
    Row::When<EnableSpawnAreaSystem>([](auto& on) { return on.Talks(); }),
    Row::When<DisableSpawnAreaSystem>([](auto& on) { return on.Talks(); }),
    Row::When<PedestrianSpawnTalkAreaSystem>([](auto& on) { return on.Talks(); }),
    Row::When<StopTalkStateSystem>([](auto& on) { return on.Talks(); }),
    Row::When<DisableTalkStateSystem>([](auto& on) { return on.Talks(); }),
    Row::When<SwitchTalkingKeySystem>([](auto& on) { return on.Talks(); }),

    Row::When<ProcessTrafficStationNodeSystem>([](auto& on) { return on.Rides(); }),
    Row::When<QueueWaitSystem>([](auto& on) { return on.Rides(); }),
    Row::When<CleanQueueWaitSystem>([](auto& on) { return on.Rides(); }),
    Row::When<ProcessEnterParkingNodeSystem>([](auto& on) { return on.Drives(); }),
    Row::When<ProcessTrafficEntryNodeSystem>([](auto& on) { return on.Drives() || on.Rides(); }),
};

}  // namespace

// Creates nothing yet. The ragdolls come as a pointer, because a scene may have none; the other
// two are required.
void PedestrianGlobalInitializer::Construct(GeneralSettingDataSimulation& settings, PedestrianSpawnerConfigHolder& holder,
                                            PedestrianRagdollSpawner* ragdolls) {
    generalSettings_ = settings;
    holder_ = holder;
    ragdolls_ = ragdolls;
}

// The world must hold a MiscConversionSettingsReference by now, as Single asks for it without an
// alternative.
void PedestrianGlobalInitializer::CreateSystems(const GeneralSettingDataSimulation& settings) {
    // Filled by TryToGetConfig below. The record behind it is read only after that has succeeded,
    // so the order within each condition matters.
    NpcCommonConfigReference common;
    AntistuckConfigReference antistuck;
    const PedestrianChoice choice{
        .Settings = settings,
        .People = *DefaultWorldUtils::EntityManager().Single<MiscConversionSettingsReference>().Config,
        .Hash = DefaultWorldUtils::TryToGetConfig(common) && common.Config->HashEnabled,
        .Antistuck = DefaultWorldUtils::TryToGetConfig(antistuck) && antistuck.Config->AntistuckEnabled};
    // The qualifier is needed: the member function of the same name would hide the free one that
    // goes through the table.
    city::CreateSystems(pedestrianSystems, choice);

    // Null in a world without traffic settings, which is treated like traffic whose cars leave no
    // hole in the mesh.
    const auto* cars = DefaultWorldUtils::EntityManager().TrySingle<TrafficSettingsConfigBlobReference>();
    // Only a message: the planning systems have been created above and stay.
    if (choice.PlansPaths() && !(cars && cars->Reference->HasNavMeshObstacle)) {
        Log::Information(
            "PedestrianGlobalInitializer. ObstacleAvoidanceType.CalcNavPath enabled for pedestrians. Make sure, that NavMesh "
            "obstacle for traffic is enabled in the traffic settings");
    }
    // No row asks for this type, so none of the avoidance systems has been created for it.
    if (choice.Avoids(ObstacleAvoidanceType::CrowdNavigation)) {
        Log::Information(
            "PedestrianGlobalInitializer. With ObstacleAvoidanceType.CrowdNavigation people stand where they appear, until code "
            "from outside moves them");
    }
}

// The order counts. RagdollSystem can be found only once the table has created it, and the skins
// come last.
void PedestrianGlobalInitializer::Initialize() {
    // Without settings, or in a city without pedestrians, neither systems nor skins are set up.
    if (!generalSettings_ || !generalSettings_->hasPedestrian) return;
    CreateSystems(*generalSettings_);
    // Null unless the choice leaves bodies, or something else has created the system; then there
    // is nobody to hand the ragdolls to.
    if (auto* ragdolls = DefaultWorldUtils::DefaultWorld().FindSystem<RagdollSystem>()) ragdolls->Initialize(ragdolls_.Get());
    InitSkins(*DefaultWorldUtils::EntityManager().Single<MiscConversionSettingsReference>().Config);
}

// Picks the systems that draw people by the rig and skin type of their template, so both must be
// those that the template was composed with.
void PedestrianGlobalInitializer::InitSkins(const MiscConversionSettings& people) const {
    // People without a rig have no skin, so a missing pedestrianSkins is no error for them.
    if (!people.HasRig) return;
    const PedestrianSkins* skins = holder_->pedestrianSkins.Get();
    // The systems from the table exist by now and go on: people walk about, but nobody sees them.
    if (!skins) return Log::Error("{}: people are invisible. Give it pedestrianSkins, or choose NoSkin", holder_->Name());
    // Every rig type but PureGPU uses these rigs, and the pool is filled before the skin systems
    // are created. If the rigs or the spawner's config are missing, this step is left out, yet the
    // skin systems still follow.
    if (HasLegacySkin(people.PedestrianRigType) && skins->Rigs() && holder_->pedestrianSpawnerConfig)
        skins->Rigs()->InitPool(holder_->pedestrianSpawnerConfig->poolSize);
    // Gets the skins by reference, after the check for null above.
    CreateSkinSystems({.RigType = people.PedestrianRigType,
                       .SkinType = people.PedestrianSkinType,
                       .ForceCleanSimulation = forceCleanSimulation},
                      *skins);
}

// Switches off the spawner alone; the systems that the table has created are not removed here.
// Without a default world there is nothing to do.
void PedestrianGlobalInitializer::Dispose() {
    // The world may outlive the scene. The start-up of the next one launches the spawner again.
    if (World* world = World::FindDefault()) world->SwitchSystem<PedestrianEntitySpawnerSystem>(false);
}

}  // namespace city
