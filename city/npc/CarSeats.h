#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <span>

namespace engine {
class SceneObject;
}

namespace city {

class CarSlots;

// The right seat of each row, from the front: 0.2 m below the sill on which one sits to shoot. A left one mirrors it, and the
// driver sits on the left, in front.
CarSlots& AddSeats(SceneObject& hull, std::span<const Vec3> rows);

}  // namespace city
