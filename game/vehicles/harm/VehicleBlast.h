#pragma once

#include "game/Game.h"

#include <string>

namespace engine {
class SceneObject;
}

namespace game {

// What a vehicle that explodes does to whoever stands near it, the less the farther away he is, and to other vehicles. Who sits
// in one of those is safe there, and so is who stands behind a wall.
void HarmAroundVehicle(const SceneObject& vehicle, const std::string& attacker);  // on the server
void HarmBystandersAround(const SceneObject& vehicle);                            // on every peer: each has his own

}  // namespace game
