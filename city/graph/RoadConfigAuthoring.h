#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/graph/Configs.h"
#include "city/road/RoadTypes.h"

#include <vector>

// Where the settings of the roads are made. A scene with roads has one of each.
namespace city {

class TrafficRoadConfigAuthoring : public RuntimeConfigUpdater<TrafficRoadConfigReference, TrafficRoadConfig> {
public:
    std::vector<TrafficNodeType> routeRandomizeNodes{TrafficNodeType::Default, TrafficNodeType::DestroyVehicle,
                                                     TrafficNodeType::Idle};
    std::vector<TrafficNodeType> availableForSpawnNodes{TrafficNodeType::Default, TrafficNodeType::Parking,
                                                        TrafficNodeType::DestroyVehicle, TrafficNodeType::Idle,
                                                        TrafficNodeType::TrafficArea};
    std::vector<TrafficNodeType> availableForSpawnTargetNodes{TrafficNodeType::Default, TrafficNodeType::DestroyVehicle,
                                                              TrafficNodeType::Idle, TrafficNodeType::TrafficArea};
    std::vector<TrafficNodeType> linkedNodes{TrafficNodeType::Parking, TrafficNodeType::TrafficPublicStop};

    TrafficRoadConfig CreateConfigBlob() const override;
};

class TrafficRoadOverlapConfigAuthoring : public RecordConfig<TrafficRoadOverlapConfigReference, TrafficRoadOverlapConfig> {};

class CitySpawnConfigAuthoring : public RecordConfig<CitySpawnConfigReference, CitySpawnConfig> {};

class RoadStreamingConfigAuthoring : public RuntimeConfigUpdater<RoadStreamingConfigReference, RoadStreamingConfig> {
public:
    bool streamingIsEnabled = true;
    bool ignoreY = false;
    float distanceForStreamingIn = 100;
    float distanceForStreamingOut = 120;
    bool addsPathReach = false;
    float sectionCellSize = 50;
    float nodeCellSize = 0.25f;

    bool StreamingIsEnabled() const { return streamingIsEnabled; }
    RoadStreamingConfig CreateConfigBlob() const override;
};

// Streams the sections that are no roads: see SubSceneChunkCreator. Without it they are all loaded.
class StreamingLevelConfigAuthoring : public RuntimeValueConfigUpdater<StreamingLevelConfig> {
public:
    bool streamingIsEnabled = true;
    float distanceForStreamingIn = 100;
    float distanceForStreamingOut = 120;

    StreamingLevelConfig CreateConfig() const override;
};

// Keeps the numbers that baking counts.
class RoadStatConfigAuthoring : public Component {};
// Makes its scene the one that the roads lie in.
class RoadSceneAuthoring : public Component {};
// Keeps the graph.
class PathGraphEntityAuthoring : public Component {};

}  // namespace city
