#include "city/core/CullComponents.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/GeneralSettings.h"
#include "city/core/StartupCommands.h"
#include "city/graph/Configs.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficEntityBakingUtils.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "engine/base/Log.h"

namespace city {

namespace {

using DefaultWorldUtils::DefaultWorld;

bool HasTraffic() {
    const EntityManager& entities = DefaultWorld().Entities();
    const auto* general = entities.TrySingle<TrafficGeneralSettingsReference>();
    return general && general->Config->HasTraffic && entities.HasSingle<TrafficSpawnerConfigBlobReference>();
}

bool WantsCars() {
    return HasTraffic() && DefaultWorld().Entities().Single<TrafficSpawnerConfigBlobReference>().Reference->PreferableCount > 0;
}

// Fits the cars' templates to the settings in force. Also without traffic: the player's car may be a copy of one.
void LaunchTrafficConversionCommand(Component&) {
    EntityManager& entities = DefaultWorld().Entities();
    if (!entities.HasSingle<TrafficSettingsConfigBlobReference>()) return;
    TrafficEntityBakingUtils::SayWhatDoesNotFit(entities);
    const Query<On<TrafficTag, TemplateTag>, IncludeTemplates> templates(entities);
    for (const Entity car : templates.Snapshot()) TrafficEntityBakingUtils::Bake(entities, car);
}
STARTUP_COMMAND(LaunchTrafficConversionCommand, LaunchTrafficConversion);

constexpr int LeastNodes = 2;  // for a car to have a way

bool HasFewNodesNear() {
    using Near = Query<On<TrafficNodeComponent, TrafficNodeAvailableTag>, Any<InViewOfCameraTag, InPermittedRangeTag>,
                       NotOn<CulledEventTag>>;
    return Near(DefaultWorld().Entities()).Count() < LeastNodes;
}

// Waits until culling has found nodes at which cars can appear.
Routine TrafficNodeInitCommand(Component& host) {
    const auto* roads = DefaultWorld().Entities().TrySingle<RoadStatConfig>();
    if (!WantsCars() || !roads || roads->TrafficNodeTotal < LeastNodes) co_return;
    co_await WaitAtMost(host, MaxAwaitTime, HasFewNodesNear);
    if (HasFewNodesNear()) {
        Log::Information(
            "TrafficNode Initializer skipped. Make sure that you have added traffic nodes to the subscene, adjusted the culling "
            "distance & placed the spawn point not too far from the roads. Or disable traffic in the general settings.");
    }
}
STARTUP_COMMAND(TrafficNodeInitCommand, TrafficNodeInit);

void TrafficSpawnCommand(Component&) {
    if (!HasTraffic()) return;
    if (TrafficSpawnUtils::GetPrefabs(DefaultWorld().Entities()).empty()) {
        Log::Error(
            "TrafficSpawnCommand. No cars can appear: no preset of TrafficEntityPoolBakerRef has a car of the type in force");
    }
    TrafficSpawnUtils::LaunchSpawner(DefaultWorld());
}
STARTUP_COMMAND(TrafficSpawnCommand, TrafficSpawn);

// Trains are there before.
bool HasNoCars() { return Query<On<TrafficTag>, Absent<TrainTag>>(DefaultWorld().Entities()).IsEmpty(); }

// The launch makes the first cars at once, so this only waits when they found no place.
Routine WaitForTrafficCommand(Component& host) {
    if (!WantsCars()) co_return;
    co_await WaitAtMost(host, MaxAwaitTime, HasNoCars);
    if (WantsCars() && HasNoCars())
        Log::Warning("WaitForTrafficCommand. No car found a place: are there roads around the cull point?");
}
STARTUP_COMMAND(WaitForTrafficCommand, WaitForTraffic);

}  // namespace

}  // namespace city
