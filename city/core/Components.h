#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

namespace city {

// The box around an entity, in its own space.
struct BoundsComponent {
    Vec3 Size{0, 0, 0};
    Vec3 Center{0, 0, 0};
    Vec3 Extents() const { return Size * 0.5f; }
};

// How the entity moves, whatever moves it. Metres a second.
struct VelocityComponent {
    Vec3 Value{0, 0, 0};
};

}  // namespace city
