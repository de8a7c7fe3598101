#pragma once

#include "city/core/CullComponents.h"
#include "engine/entities/RecordRef.h"

// The settings of the roads, as systems read them: each record is immutable and held by one entity of the world. Where they
// come from: the settings components of the same names with "Authoring".
namespace city {

// Which types of traffic nodes ... Sets, with the bit 1 << TrafficNodeType for each. Default nodes are exempt.
struct TrafficRoadConfig {
    int IsAvailableForRouteRandomizeSpawningFlags = 41;  // ... let cars appear anywhere on their paths
    int IsAvailableForSpawnFlags = 59;                   // ... let cars appear
    int IsAvailableForSpawnTargetFlags = 57;             // ... are where cars that appear may be on their way to
    int LinkedNodeFlags = 6;                             // ... hold one car at a time
    friend bool operator==(const TrafficRoadConfig&, const TrafficRoadConfig&) = default;
};
struct TrafficRoadConfigReference {
    RecordRef<TrafficRoadConfig> Config;
};

// When a car stands on a lane.
enum class CalculateMethod : int32_t {
    LowAccuracy,   // it reaches by its length all around
    HighAccuracy,  // by its length ahead and behind, by its width beside
};
struct TrafficRoadOverlapConfig {
    city::CalculateMethod CalculateMethod = CalculateMethod::HighAccuracy;
    float SizeMultiplier = 1.15f;
    friend bool operator==(const TrafficRoadOverlapConfig&, const TrafficRoadOverlapConfig&) = default;
};
struct TrafficRoadOverlapConfigReference {
    RecordRef<TrafficRoadOverlapConfig> Config;
};

// How nodes are culled, and near enough for what they let cars and people appear.
struct CitySpawnConfig {
    CullStateList TrafficNodeStateList = CullStateList::Default;
    CullState TrafficSpawnStateNode = CullState::CloseToCamera;
    CullStateList PedestrianNodeStateList = CullStateList::Default;
    CullState PedestrianSpawnStateNode = CullState::CloseToCamera;
    friend bool operator==(const CitySpawnConfig&, const CitySpawnConfig&) = default;
};
struct CitySpawnConfigReference {
    RecordRef<CitySpawnConfig> Config;
};

// How much there is, counted while baking. Holds the values itself.
struct RoadStatConfig {
    int TrafficNodeTotal = 0;  // lanes and sub nodes
    int PedestrianNodeTotal = 0;
    int TrafficNodeStreamingTotal = 0;     // those with a TrafficNodeDynamicConnection ...
    int TrafficNodeDynamicStreaming = 0;   // ... that lead into another section
    int TrafficNodePassiveConnection = 0;  // ... that others lead to
};

// How roads load and unload around the cull point.
struct RoadStreamingConfig {
    bool StreamingIsEnabled = true;
    bool IgnoreY = false;
    float DistanceForStreamingInSQ = 100 * 100;
    float DistanceForStreamingOutSQ = 120 * 120;
    bool AddsPathReach = false;  // both grow by the length of the longest three paths in a row
    float SectionCellSize = 50;
    float NodeCellSize = 0.25f;  // of the keys that tell single nodes apart

    // The whole city lives, and nothing gets so far away that a road could leave.
    bool KeepsAll() const {
        constexpr float Farthest = 100'000;
        return !StreamingIsEnabled || DistanceForStreamingInSQ > Farthest * Farthest;
    }
    friend bool operator==(const RoadStreamingConfig&, const RoadStreamingConfig&) = default;
};
struct RoadStreamingConfigReference {
    RecordRef<RoadStreamingConfig> Config;
};

// The same for all other sections, such as chunks, by the distance to their boxes. Holds the values itself.
struct StreamingLevelConfig {
    float DistanceForStreamingInSQ = 100 * 100;
    float DistanceForStreamingOutSQ = 120 * 120;
    bool StreamingIsEnabled = true;
};

// Marks the scene that the roads lie in: SceneSection::Scene of the same entity is its number.
struct RoadSceneData {};

}  // namespace city
