#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/obstacles/TrafficObstacles.h"

#include <functional>
#include <optional>

// Drivers who are no part of the traffic, such as the player, keep to no path. They are taken to follow the lane that they are
// in, to go straight on, and to stop at red if they still can.
namespace city::TrafficStrangers {

constexpr float Sight = 200;  // metres

// Whether the light before a path is red.
using RedLights = std::function<bool(int path)>;

// The metres that a stranger has to drive to a place on a path. None: he is past it, or does not come there.
std::optional<float> MetresTo(const PathGraph& graph, const RedLights& hasRed, const CarHashData& stranger, int path,
                              float fromStart);

// A stranger on the lane who is nearer to a place than `gap`, or could not stop that far before it.
const CarHashData* FindNear(const PathGraph& graph, std::span<const CarHashData> strangers, int lane, const Vec3& place,
                            float gap);

}  // namespace city::TrafficStrangers
