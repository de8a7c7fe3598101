#pragma once

#include "engine/audio/AudioEvent.h"
#include "game/Game.h"

namespace game {

void PlayAt(const Ref<AudioEvent>& sound, const Vec3& place);  // nothing without a sound

}  // namespace game
