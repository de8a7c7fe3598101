#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

#include <span>

namespace city {

// The road around something that stands there, as drivers see it who wait for that.
struct BlockedRoad {
    EntityManager& Entities;
    const PathGraph& Graph;
    const CarGrid& Cars;
    std::span<const CarHashEntityComponent> Standing;  // cars that were left, wrecks and people: none of them will go
    double Now;
    float FrameSeconds;
};

inline constexpr float SightAroundBlock = 60;  // metres

// Whether somebody drives the car, and belongs to the traffic.
bool IsDriver(const BlockedRoad& road, Entity car);
bool HasRed(const BlockedRoad& road, Entity car);
// Whether something but a red light has held up a driver for so long.
bool IsHeldUp(const BlockedRoad& road, Entity car, float seconds);
// Whether a way over a crossing has green, for long enough to cross.
bool HasGreen(const BlockedRoad& road, int way);

// Whether a car stands behind another one that faces the same way, with no larger gap between the two.
bool IsRightBehind(const CarHashEntityComponent& car, const CarHashEntityComponent& other, float gap);

}  // namespace city
