#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

namespace engine {
class SceneObject;
}

namespace game {

// A car of the traffic slides aside while something at that place pushes it. The result is its velocity, which is
// zero for other objects, and where it can't go further.
Vec3 ShoveTraffic(const SceneObject& car, const Vec3& pusher, float seconds);

}  // namespace game
