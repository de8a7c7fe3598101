#pragma once

#include "city/ground/CityGround.h"
#include "city/ground/FootprintGrid.h"
#include "engine/base/Random.h"

// Trees and lamps.
namespace city {

Thing TreeAt(Vec2 place, ThingKind kind, RandomGenerator& random);
bool HasRoom(const Thing& thing, const FootprintGrid& keptFree);
Solid TrunkOf(const Thing& thing);  // or its post

// Woods on the land around the city.
std::vector<Thing> PlantCountry(const Region& city, const Region& land);
// Along all kerbs, but not at crosswalks or in sharp bends.
std::vector<Thing> PlaceStreetLamps(const CityGround& ground);

}  // namespace city
