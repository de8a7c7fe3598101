#pragma once

#include "city/core/RuntimeConfig.h"
#include "engine/navigation/NavObstacle.h"

// Navigation meshes know nothing of cars. So that plans lead round them, NavMeshObstacleLoader lends an obstacle to each car
// that has these records, while it is in view.
namespace city {

struct NavMeshObstacleData : NavObstacleSettings {
    float LoadTime = 0;  // when it last got an obstacle
};
// On while it has none.
struct NavMeshObstacleLoadTag : Switchable {};

class NavMeshObstacleAuthoring : public Component, public NavObstacleSettings {
public:
    void FitToBounds();  // those of its car
};

struct TrafficNavMeshLoaderConfig {
    float SizeOffset = 0.5f;  // added to the width and the length
    bool LoadOnlyInView = true;
    float LoadFrequency = 2;  // seconds between two obstacles of one car, at least
};
struct TrafficNavMeshLoaderConfigReference {
    RecordRef<TrafficNavMeshLoaderConfig> Config;
};
class TrafficNavMeshLoaderConfigAuthoring
    : public RecordConfig<TrafficNavMeshLoaderConfigReference, TrafficNavMeshLoaderConfig> {};

}  // namespace city
