#pragma once

#include "city/sound/SoundData.h"

namespace city {

// Knows the sounds of a level.
class ISoundService {
public:
    virtual ~ISoundService() = default;
    virtual std::span<const Ref<SoundData>> Sounds() const = 0;
    virtual SoundData* GetSoundById(int id) const = 0;  // null when there is none
    virtual void Initialize() = 0;                      // once for each level, before anything sounds
    virtual void Mute() = 0;
    virtual void Unmute() = 0;
};

// Plays a sound once, at a place.
class ISoundPlayer {
public:
    virtual ~ISoundPlayer() = default;
    virtual void PlayOneShot(const SoundData* sound, const Vec3& position, float volume) = 0;  // null plays nothing
    virtual void PlayOneShot(int id, const Vec3& position, float volume) = 0;
};

}  // namespace city
