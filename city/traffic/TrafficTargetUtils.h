#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

// What cars and trains have in common while they are measured against their way.
namespace city::TrafficTargetUtils {

// A node counts as the car's until it lies well behind.
inline void LetGoOfPassedNode(const TrafficDestinationConfig& config, const Vec3& node, const LocalTransform& car,
                              TrafficDestinationComponent& destination) {
    const Vec3 toNode = node - car.Position;
    if (LengthSquared(toNode) > config.MaxDistanceFromPreviousLightSQ && Dot(toNode, car.Forward()) < 0)
        destination.CurrentNode = {};
}

}  // namespace city::TrafficTargetUtils
