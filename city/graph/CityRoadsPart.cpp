#include "city/graph/RoadConfigAuthoring.h"
#include "city/run/CityRun.h"

namespace city {

CITY_PART(Roads, 10) {
    city.AddConfig<TrafficRoadConfigAuthoring>();
    city.AddConfig<TrafficRoadOverlapConfigAuthoring>();
    auto& streaming = city.AddConfig<RoadStreamingConfigAuthoring>();
    streaming.streamingIsEnabled = false;
    SceneObject& roads = city.Stage().Create("Roads", &city.Root());
    roads.Add<CitySpawnConfigAuthoring>();
    roads.Add<RoadStatConfigAuthoring>();
    roads.Add<RoadSceneAuthoring>();
    roads.Add<PathGraphEntityAuthoring>();
}

}  // namespace city
