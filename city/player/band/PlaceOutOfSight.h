#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <optional>

namespace city {

// Whether the player would notice somebody there.
bool IsPersonSeen(const Vec3& feet);

// Near the player but out of the picture, from where somebody can walk up to him: behind a house and on the side of `comer` if
// possible, and at least `nearest` metres away.
std::optional<Vec3> FindPlaceOutOfSight(const Vec3& player, const Vec3& comer, float nearest);

}  // namespace city
