#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// A copy of an effect that goes back to its pool after a while. Nothing without an effect.
SceneObject* ShowAt(const Ref<SceneObject>& effect, const Vec3& place, const Quat& rotation = Identity, float seconds = 3);

}  // namespace game
