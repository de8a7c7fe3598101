#pragma once

#include "city/road/RoadTypes.h"

#include <vector>

namespace city {

class CityBuilder;

namespace Railway {

// Lays a track clockwise around the roads in a rectangle, with a station at its south side and one at its north side. The
// platforms face the city. Gives its paths, in order.
std::vector<Path*> LayRing(CityBuilder& city, const Vec3& low, const Vec3& high);

// Where people wait on the platform of a station, and their way to the pavement.
void AddPlacesToWait(CityBuilder& city, TrafficNode& station);

}  // namespace Railway

}  // namespace city
