#pragma once

#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

// The plan of an entity. Navigation::PlanFor makes it; walking it is up to the entity's own systems.
namespace engine {

// The corners after the start, backwards: the first element is the end of the path, and the last one the next corner.
struct NavWaypointElement : BufferElement {
    Vec3 Position{0, 0, 0};
};
// On from a plan, also a failed one, until whoever follows it is done with it.
struct NavPlannedTag : Switchable {};
// The last plan found no way, and left no waypoints.
struct NavPathFailedTag : Switchable {};

}  // namespace engine
