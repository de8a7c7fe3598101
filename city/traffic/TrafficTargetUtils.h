#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

// What cars and trains have in common while they are measured against their way.
namespace city::TrafficTargetUtils {

// A node counts as the car's until it lies well behind. `own`: the car's own distances, if it has some.
inline void LetGoOfPassedNode(const TrafficDestinationConfig& config, const TrafficDestinationSharedConfig* own,
                              const Vec3& node, const LocalTransform& car, TrafficDestinationComponent& destination) {
    const Vec3 toNode = node - car.Position;
    const float farthestSQ = own ? own->MaxDistanceFromPreviousLightSQ : config.MaxDistanceFromPreviousLightSQ;
    if (LengthSquared(toNode) > farthestSQ && Dot(toNode, car.Forward()) < 0) destination.CurrentNode = {};
}

}  // namespace city::TrafficTargetUtils
