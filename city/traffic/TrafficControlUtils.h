#pragma once

#include "city/graph/Components.h"
#include "engine/base/Maths.h"
#include "engine/entities/EntityManager.h"

#include <optional>

// For whoever chooses the ways and lanes of a car in traffic. It has TrafficPlayerControlTag in place of TrafficDefaultTag; all
// else it does like any other. Main thread only.
namespace city::TrafficControlUtils {

void TakeControl(EntityManager& entities, Entity car);
void GiveBack(EntityManager& entities, Entity car);  // it chooses for itself again

// What leads on from the end of the car's path, as far as it may drive there.
std::vector<PathConnectionElement> GetWaysOn(const EntityManager& entities, Entity car);
// The way that its driver takes, once the car would have to slow down without one. None while the lights are red: there is
// time.
std::optional<PathConnectionElement> GetDriversWay(const EntityManager& entities, Entity car, double now);
// Without a way the car waits before the line. False when it has one already.
bool TakeWay(EntityManager& entities, Entity car, const PathConnectionElement& way);

// Where the car would come into a lane beside its own. None: it cannot, or no longer.
std::optional<Vec3> GetLanePoint(const EntityManager& entities, Entity car, int lane);
// The car sets out as soon as there is a gap. It knows no way on when it is there.
bool ChangeLane(EntityManager& entities, Entity car, int lane);
bool IsChangingLane(const EntityManager& entities, Entity car);  // or waits for the gap

}  // namespace city::TrafficControlUtils
