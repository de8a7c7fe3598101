#pragma once

#include "game/Game.h"

namespace engine {
class SceneObject;
}

namespace game {

// What an explosion does besides its harm, on this peer: everybody within its radius who lies there limp flies. The player is
// thrown back from further away, and his view shakes.
void ThrowPeopleAround(const SceneObject& explosive, float radius);
void ThrowLocalPlayer(const SceneObject& explosive, float radius);

}  // namespace game
