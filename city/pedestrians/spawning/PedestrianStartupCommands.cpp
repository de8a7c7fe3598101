/*
 * Brings pedestrians to life at startup through four registered commands: fitting the template,
 * waiting for usable nodes, launching the spawner and checking that somebody appeared. The
 * template has to be fitted before the launch, because the spawner copies it as it is then. The
 * commands share nothing but the default world, and each first checks the settings there and does
 * nothing if pedestrians are not wanted.
 */
#include "city/core/DefaultWorldUtils.h"
#include "city/core/StartupCommands.h"
#include "city/graph/Configs.h"
#include "city/pedestrians/PedestrianAuthoring.h"
#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"
#include "engine/base/Log.h"

namespace city {

namespace {

using DefaultWorldUtils::DefaultWorld;

bool HasPedestrians() {
    const EntityManager& entities = DefaultWorld().Entities();
    const auto* general = entities.TrySingle<PedestrianGeneralSettingsReference>();
    return general && general->Config->HasPedestrian && entities.HasSingle<PedestrianSpawnSettingsReference>();
}

// HasPedestrians comes first because it makes sure that the spawn settings read here exist.
bool WantsPeople() {
    return HasPedestrians() &&
           DefaultWorld().Entities().Single<PedestrianSpawnSettingsReference>().Config->MinPedestrianCount > 0;
}

// Fits the template to the settings in force, and with it whoever was placed in the scene by hand.
void LaunchPedestrianConversionCommand(Component&) {
    if (!HasPedestrians()) return;
    EntityManager& entities = DefaultWorld().Entities();
    const Query<On<StateComponent, CircleColliderComponent>, IncludeTemplates> people(entities);
    // Goes over a snapshot, since Bake adds and removes components and so changes what the query
    // matches.
    for (const Entity pedestrian : people.Snapshot()) PedestrianEntityBakingUtils::Bake(entities, pedestrian);
}
STARTUP_COMMAND(LaunchPedestrianConversionCommand, LaunchPedestrianConversion);

constexpr int LeastNodes = 2;  // for somebody to have a way

// Counts nodes that are in view or in range and not culled; those with a CustomSpawnerTag do not
// count.
bool HasFewNodesNear() {
    using Near = Query<On<NodeSettingsComponent>, Absent<CustomSpawnerTag>, Any<InViewOfCameraTag, InPermittedRangeTag>,
                       NotOn<CulledEventTag>>;
    return Near(DefaultWorld().Entities()).Count() < LeastNodes;
}

// Waits until culling has found nodes at which people can appear.
Routine PedestrianNodeInitCommand(Component& host) {
    const auto* roads = DefaultWorld().Entities().TrySingle<RoadStatConfig>();
    // If the whole city has fewer than two nodes, waiting could not help.
    if (!WantsPeople() || !roads || roads->PedestrianNodeTotal < LeastNodes) co_return;
    co_await WaitAtMost(host, MaxAwaitTime, HasFewNodesNear);
    // Asked again because the wait also ends when the time runs out. The result is just a message;
    // nothing is stopped here.
    if (HasFewNodesNear()) {
        Log::Information(
            "PedestrianNode Initializer skipped. Make sure that you have added pedestrian nodes to the subscene, adjusted the "
            "culling distance & placed the spawn point not too far from the roads. Or disable pedestrians in the general "
            "settings.");
    }
}
STARTUP_COMMAND(PedestrianNodeInitCommand, PedestrianNodeInit);

void PedestrianSpawnCommand(Component&) {
    // Does not ask for a positive minimum: with zero the launch makes nobody, but the system runs
    // and can still serve a ForceSpawnCount.
    if (HasPedestrians()) DefaultWorld().CreateSystem<PedestrianEntitySpawnerSystem>()->Launch();
}
STARTUP_COMMAND(PedestrianSpawnCommand, PedestrianSpawn);

// The launch makes the first people at once, so there is nothing to wait for.
void WaitForPedestrianCommand(Component&) {
    if (!WantsPeople() || DefaultWorld().CreateSystem<PedestrianEntitySpawnerSystem>()->ForceDisable) return;
    if (Query<On<PedestrianMovementSettings>>(DefaultWorld().Entities()).IsEmpty())
        Log::Warning("WaitForPedestrianCommand. Nobody found a place: are there walkways around the cull point?");
}
STARTUP_COMMAND(WaitForPedestrianCommand, WaitForPedestrian);

}  // namespace

}  // namespace city
