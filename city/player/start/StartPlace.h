#pragma once

#include "city/City.h"
#include "engine/physics/Solid.h"

namespace city {

class CityBuilder;

// A place on a pavement near the middle of the city. Whoever appears within 2 m of it stands neither on a lane nor in a wall.
// From there one looks at the crossing.
RigidTransform FindStartPlace(CityBuilder& city);

}  // namespace city
