#pragma once

#include "city/City.h"
#include "city/sound/SoundData.h"
#include "engine/entities/Component.h"
#include "engine/entities/RecordRef.h"
#include "engine/scene/Component.h"

// The steps of the player's character.
namespace city {

struct PlayerNpcSoundConfig {
    int FootstepsSoundId = -1;       // negative: none
    float FootstepFrequency = 0.3f;  // seconds from step to step at a run. A slow walk takes nearly twice as long
};
struct PlayerNpcSoundConfigReference {
    RecordRef<PlayerNpcSoundConfig> Config;
};

// On the character. Its sound is a child, and goes with it.
struct PlayerSoundComponent {
    Entity FootstepsSound;  // null: none
    bool FootstepsPlaying = false;
    float FootstepTimestep = 0;  // the next step is heard from then on
    float FootstepFrequency = 0;
};

class PlayerNpcSoundAuthoring : public Component {
public:
    Ref<SoundData> footstepsSoundData;
    float footstepFrequency = 0.3f;
};

}  // namespace city
