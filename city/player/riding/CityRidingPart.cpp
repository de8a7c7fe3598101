// What a player who rides in traffic needs, in every city with a player.
#include "city/player/CitySettingsInitializer.h"
#include "city/player/PlayerSpawn.h"
#include "city/player/PlayerTrafficControl.h"
#include "city/road/Path.h"
#include "city/road/RoadParent.h"
#include "city/road/TrafficNode.h"
#include "city/run/CityBuilder.h"

namespace city {

namespace {

// The lane of the nearest straight street, as scene objects know it. 0: there is none. Paths between roads are streets. Those
// within a road may lead over a crossing, and only count where there are no others.
int FindLane(const CityBuilder& city, const Vec3& near) {
    constexpr float Shortest = 40;  // metres, of a path within a road
    const auto rank = [&](const Path& path) { return std::pair(!path.IsExternal(), Distance(path.StartPosition(), near)); };
    const Path* best = nullptr;
    for (const Path* path : city.Roads().Owner().GetAllInChildren<Path>()) {
        if (path->rail || path->pathCurveType != PathCurveType::StraightLine || !path->sourceTrafficNode) continue;
        if (!path->IsExternal() && Distance(path->StartPosition(), path->EndPosition()) < Shortest) continue;
        if (!best || rank(*path) < rank(*best)) best = path;
    }
    if (!best) return 0;
    TrafficNode& node = *best->sourceTrafficNode;
    node.GenerateIds();
    const LaneArray* lane = node.TryToGetLaneData(best->SourceLaneIndex(), best->IsExternal());
    return lane ? lane->UniqueID : 0;
}

}  // namespace

CITY_PART(Riding, 15) {
    if (!CitySettingsInitializer::HasPlayer(city)) return;
    SceneObject& riding = city.Stage().Create("Riding in traffic", &city.Root());
    auto& points = city.Add<TrackingPointFactory>(riding, [](auto& factory) {
        if (const SceneObject* point = Assets::LoadTemplate("City/InTraffic/TrackingPoint"))
            factory.trackingPointPrefab = point->Get<PlayerActor>();
    });
    auto& camera = city.Add<TrackingCameraService>(riding, [&](auto& service) { service.trackingPointFactory = points; });
    auto& service = city.Add<PlayerSpawnTrafficControlService>(riding);
    if (!service.trackingCameraService) service.trackingCameraService = camera;
    if (!service.trafficNodeEntitySelectorService) {
        auto& buttons = city.Stage().Create("Buttons over the road", &riding).Add<TrafficNodeEntitySelectorService>();
        buttons.sceneMesh = "WayArrow";
        if (const SceneObject* button = Assets::LoadTemplate("City/InTraffic/WayButton"))
            buttons.prefab = button->Get<WorldInteractView>();
        service.trafficNodeEntitySelectorService = buttons;
    }
    if (service.spawnPoint.Id == 0) service.spawnPoint = EntityWeakRef(FindLane(city, city.Sights().Crossing));
    city.Find<PlayerCitySpawnController>()->playerSpawnTrafficControlService = service;
}

}  // namespace city
