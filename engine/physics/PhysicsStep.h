#pragma once

#include "engine/base/Maths.h"

namespace engine {

// How the bodies of entities move. One entity of the world carries it.
struct PhysicsStep {
    enum class Kind : int32_t { None, Simulated } Simulation = Kind::Simulated;
    Vec3 Gravity{0, -9.81f, 0};
};

}  // namespace engine
