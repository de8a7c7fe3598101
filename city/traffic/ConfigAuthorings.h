#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/traffic/Configs.h"

// The settings components of traffic's features. Their fields are those of the records.
namespace city {

class TrafficNavConfigAuthoring : public RecordConfig<TrafficDestinationConfigReference, TrafficDestinationConfig> {};
class TrafficApproachConfigAuthoring : public RecordConfig<TrafficApproachConfigReference, TrafficApproachConfig> {};
class TrafficCustomDestinationConfigAuthoring
    : public RecordConfig<TrafficCustomDestinationConfigReference, TrafficCustomDestinationConfig> {};
class TrafficChangeLaneConfigAuthoring : public RecordConfig<TrafficChangeLaneConfigReference, TrafficChangeLaneConfig> {};
class TrafficObstacleConfigAuthoring : public RecordConfig<TrafficObstacleConfigReference, TrafficObstacleConfig> {};
class TrafficNpcObstacleConfigAuthoring : public RecordConfig<TrafficNpcObstacleConfigReference, TrafficNpcObstacleConfig> {};
class TrafficRaycastConfigAuthoring : public RecordConfig<RaycastConfigReference, RaycastConfig> {};
class TrafficCollisionConfigAuthoring : public RecordConfig<TrafficCollisionConfigReference, TrafficCollisionConfig> {};
class TrafficAvoidanceConfigAuthoring : public RecordConfig<TrafficAvoidanceConfigReference, TrafficAvoidanceConfig> {};
class TrafficAntistuckConfigAuthoring : public RecordConfig<TrafficAntistuckConfigReference, TrafficAntistuckConfig> {};
class TrafficParkingConfigAuthoring : public RecordConfig<TrafficParkingConfigReference, TrafficParkingConfig> {};
class TrafficHornConfigAuthoring : public RecordConfig<TrafficHornConfigReference, TrafficHornConfig> {};
class TrafficRailConfigAuthoring : public RecordConfig<TrafficRailConfigReference, TrafficRailConfig> {};

}  // namespace city
