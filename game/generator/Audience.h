#pragma once

#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "game/Game.h"

namespace game {

// Whether a player of this peer is in the same instance, or there is no network at all. Scenery needs to move only then.
inline bool HasAudience(const SceneObject& object) { return NetworkClient::Place() == NetworkPlace::Of(object); }

// Whether the main camera shows the place, from near enough that somebody would notice what appears or vanishes there.
bool IsSeen(const Stage& stage, const Vec3& place, float size);

}  // namespace game
