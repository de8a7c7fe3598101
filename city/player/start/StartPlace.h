#pragma once

#include "city/City.h"
#include "engine/physics/Solid.h"

#include <optional>

namespace city {

class CityBuilder;
struct CityLayout;

// The place on a pavement nearest to there that has 2 m of room to each side.
std::optional<Vec3> FindRoomyPavement(const CityLayout& layout, const Vec3& near);

// A place on a pavement near the middle of the city. Whoever appears within 2 m of it stands neither on a lane nor in a wall.
// From there one looks at the crossing.
RigidTransform FindStartPlace(CityBuilder& city);

// The nearest place in a lane, well away from crossings, along which a car there would drive. None: no street is long enough.
std::optional<RigidTransform> FindStartInLane(const CityBuilder& city, const Vec3& near);

// The middle of the pavement before a house door near there, facing away from the house. Doors that the player's camera sees
// come first. None: the city has no door with a free step.
std::optional<RigidTransform> FindDoorstep(const CityBuilder& city, const Vec3& near);
constexpr float DoorstepFromWall = 2.1f;  // metres

}  // namespace city
