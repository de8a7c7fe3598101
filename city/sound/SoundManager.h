#pragma once

#include "city/sound/ISoundService.h"
#include "city/utility/SingletonSceneComponent.h"

namespace city {

// The level's player, for scene objects that were not handed it: SoundManager::Instance()->PlayOneShot(sound.Get(), position).
class SoundManager : public SingletonSceneComponent<SoundManager> {
public:
    void Construct(ISoundPlayer* player) { player_ = player; }
    void PlayOneShot(const SoundData* sound, const Vec3& position) const {
        if (player_ && sound) player_->PlayOneShot(sound, position, 1);
    }

private:
    ISoundPlayer* player_ = nullptr;
};

}  // namespace city
