#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

namespace city {

class CityBuilder;

// A place on a pavement near the middle of the city. Whoever appears within 2 m of it stands neither on a lane nor in a wall.
Vec3 FindStartPlace(CityBuilder& city);

}  // namespace city
