#pragma once

#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "game/Game.h"

namespace game {

// Whether a player of this peer is in the same instance, or there is no network at all. Scenery needs to move only then.
inline bool HasAudience(const SceneObject& object) { return NetworkClient::Place() == NetworkPlace::Of(object); }

}  // namespace game
