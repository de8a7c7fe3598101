#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

namespace engine {
class SceneObject;
}

namespace game {

// A car of the traffic slides aside while something at that place pushes it. Other objects stay where they are.
void ShoveTraffic(const SceneObject& car, const Vec3& pusher, float seconds);

}  // namespace game
