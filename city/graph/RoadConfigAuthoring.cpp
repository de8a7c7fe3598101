#include "city/graph/RoadConfigAuthoring.h"

#include "city/graph/PathGraph.h"
#include "engine/baking/OnlyOne.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficRoadConfigAuthoring) {
    field("routeRandomizeNodes", &TrafficRoadConfigAuthoring::routeRandomizeNodes)
        .Help("Nodes on whose paths cars may appear anywhere");
    field("availableForSpawnNodes", &TrafficRoadConfigAuthoring::availableForSpawnNodes).Help("Nodes at which cars may appear");
    field("availableForSpawnTargetNodes", &TrafficRoadConfigAuthoring::availableForSpawnTargetNodes)
        .Help("Nodes that cars which appear may be on their way to");
    field("linkedNodes", &TrafficRoadConfigAuthoring::linkedNodes).Help("Nodes that hold one car at a time");
}
COMPONENT(TrafficRoadOverlapConfigAuthoring) {
    field("calculateMethod", &TrafficRoadOverlapConfig::CalculateMethod);
    field("sizeMultiplier", &TrafficRoadOverlapConfig::SizeMultiplier)
        .Range(0, 10)
        .Help("How much room a car takes, as a multiple of its size");
}
COMPONENT(CitySpawnConfigAuthoring) {
    field("trafficNodeStateList", &CitySpawnConfig::TrafficNodeStateList);
    field("trafficSpawnStateNode", &CitySpawnConfig::TrafficSpawnStateNode);
    field("pedestrianNodeStateList", &CitySpawnConfig::PedestrianNodeStateList);
    field("pedestrianSpawnStateNode", &CitySpawnConfig::PedestrianSpawnStateNode);
}
COMPONENT(RoadStreamingConfigAuthoring) {
    field("streamingIsEnabled", &RoadStreamingConfigAuthoring::streamingIsEnabled);
    field("ignoreY", &RoadStreamingConfigAuthoring::ignoreY).ShowIf("streamingIsEnabled");
    field("distanceForStreamingIn", &RoadStreamingConfigAuthoring::distanceForStreamingIn).Range(0, 10000).Unit("m");
    field("distanceForStreamingOut", &RoadStreamingConfigAuthoring::distanceForStreamingOut)
        .Range(0, 10000)
        .Unit("m")
        .Help("A farther section goes; less than the distance at which it comes counts as that");
    field("addsPathReach", &RoadStreamingConfigAuthoring::addsPathReach)
        .Help("Both distances grow with the longest paths, so that a car within them always has its next path");
    field("sectionCellSize", &RoadStreamingConfigAuthoring::sectionCellSize).Range(1, 10000).Unit("m");
    field("nodeCellSize", &RoadStreamingConfigAuthoring::nodeCellSize)
        .Range(0.01f, 10)
        .Unit("m")
        .Help("Less than the distance between any two nodes");
}
COMPONENT(StreamingLevelConfigAuthoring) {
    using T = StreamingLevelConfigAuthoring;
    field("streamingIsEnabled", &T::streamingIsEnabled);
    field("distanceForStreamingIn", &T::distanceForStreamingIn).Range(0, 10000).Unit("m").Help("A nearer section is loaded");
    field("distanceForStreamingOut", &T::distanceForStreamingOut).Range(0, 10000).Unit("m").Help("A farther one is unloaded");
}
COMPONENT(RoadStatConfigAuthoring) {}
COMPONENT(RoadSceneAuthoring) {}
COMPONENT(PathGraphEntityAuthoring) {}
ONLY_ONE(RoadStatConfigAuthoring);
ONLY_ONE(RoadSceneAuthoring);
ONLY_ONE(PathGraphEntityAuthoring);

BAKER(RoadStatConfigAuthoring) { baker.Add(baker.Self(Place::None), RoadStatConfig()); }
BAKER(RoadSceneAuthoring) { baker.Add<RoadSceneData>(baker.Self(Place::None)); }
BAKER(PathGraphEntityAuthoring) { baker.Add(baker.Extra(), PathGraph()); }

TrafficRoadConfig TrafficRoadConfigAuthoring::CreateConfigBlob() const {
    const auto flags = [](const std::vector<TrafficNodeType>& types) {
        int set = 0;
        for (const TrafficNodeType type : types) set |= 1 << static_cast<int>(type);
        return set;
    };
    return {.IsAvailableForRouteRandomizeSpawningFlags = flags(routeRandomizeNodes),
            .IsAvailableForSpawnFlags = flags(availableForSpawnNodes),
            .IsAvailableForSpawnTargetFlags = flags(availableForSpawnTargetNodes),
            .LinkedNodeFlags = flags(linkedNodes)};
}

// Less than the distance at which a section comes would make it come and go all the time.
static float SquaredDistanceOut(float in, float out) {
    const float farther = std::max(in, out);
    return farther * farther;
}

RoadStreamingConfig RoadStreamingConfigAuthoring::CreateConfigBlob() const {
    return {.StreamingIsEnabled = streamingIsEnabled,
            .IgnoreY = ignoreY,
            .DistanceForStreamingInSQ = distanceForStreamingIn * distanceForStreamingIn,
            .DistanceForStreamingOutSQ = SquaredDistanceOut(distanceForStreamingIn, distanceForStreamingOut),
            .AddsPathReach = addsPathReach,
            .SectionCellSize = sectionCellSize,
            .NodeCellSize = nodeCellSize};
}

StreamingLevelConfig StreamingLevelConfigAuthoring::CreateConfig() const {
    return {.DistanceForStreamingInSQ = distanceForStreamingIn * distanceForStreamingIn,
            .DistanceForStreamingOutSQ = SquaredDistanceOut(distanceForStreamingIn, distanceForStreamingOut),
            .StreamingIsEnabled = streamingIsEnabled};
}

}  // namespace city
