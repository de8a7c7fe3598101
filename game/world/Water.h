#pragma once

#include "game/Game.h"

namespace engine {
class SceneObject;
}

namespace game {

// Whether it is in a trigger tagged "Water", which carries nobody: on the server, a NetPlayer goes back to where he last stood
// on land, and a vehicle to its place.
bool IsInWater(const SceneObject& object);

}  // namespace game
