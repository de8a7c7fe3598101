#pragma once

#include "city/traffic/Configs.h"
#include "city/traffic/TrafficStateExtension.h"

namespace city::TrafficNoTargetUtils {

// For a car that has nowhere to go: it waits until there is a road again, or leaves the world, as configured.
void AddNoTarget(CommandBuffer& commands, Entity car, TrafficStateComponent& state, Touch<TrafficIdleTag> idle,
                 NoDestinationReactType react);

}  // namespace city::TrafficNoTargetUtils
