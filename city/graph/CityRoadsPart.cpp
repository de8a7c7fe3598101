#include "city/core/CullConfig.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "city/graph/TrafficLightHybridService.h"
#include "city/road/ParkingStreets.h"
#include "city/run/CityBuilder.h"

namespace city {

CITY_ROADS_PART(ParkingStreets, 100) {
    if (city.HasLaidGrid()) AddParkingStreets(city.Roads(), plan.ParkingStreets, plan.Roads.Seed);
}

CITY_PART(Roads, 10) {
    city.AddConfig<TrafficRoadConfigAuthoring>();
    city.AddConfig<TrafficRoadOverlapConfigAuthoring>();
    city.AddConfig<CitySpawnConfigAuthoring>();
    city.AddConfig<RoadStreamingConfigAuthoring>([&](auto& streaming) {
        // A living car has roads around it, also in the far corner of a section.
        streaming.distanceForStreamingIn = city.Culling().maxDistance + 1.5f * streaming.sectionCellSize;
        streaming.distanceForStreamingOut = streaming.distanceForStreamingIn + 25;
        streaming.addsPathReach = true;
        streaming.ignoreY = true;  // the cull point may fly high above those who live
    });
    SceneObject& roads = city.Stage().Create("Roads", &city.Root());
    city.Add<RoadStatConfigAuthoring>(roads);
    city.Add<RoadSceneAuthoring>(roads);
    city.Add<PathGraphEntityAuthoring>(roads);
    city.Add<TrafficLightHybridService>(roads);
    // Only a scene that brings these settings streams more than its roads.
    if (city.Find<StreamingLevelConfigAuthoring>()) city.AddConfig<StreamingLevelConfigAuthoring>();
}

}  // namespace city
