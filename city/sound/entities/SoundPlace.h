#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/EntityManager.h"

namespace city {

// Where a new sound is heard: at what it follows, in its parent, or where it stands. None for one that stands at the origin,
// which is where a copy of a template stands that nobody has placed.
std::optional<Vec3> FirstPlaceOf(const EntityManager& entities, Entity sound);

}  // namespace city
