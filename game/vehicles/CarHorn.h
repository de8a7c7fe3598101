#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine {
class AudioClip;
}

namespace game {

// One sound of a horn, on a copy below its car. It ends by itself.
class CarHorn final : public Component {
public:
    Ref<AudioClip> Horn0, Horn1, Horn2;
    float HornVolume = 1;

    // A number that no horn has is silent.
    static void PlayCarHorn(const Ref<CarHorn>& original, int32_t hornID, SceneObject& car);
};

}  // namespace game
