#include "game/character/Sounds.h"

#include "engine/audio/AudioPlayer.h"

namespace game {

void PlayAt(const Ref<AudioEvent>& sound, const Vec3& place) {
    if (!sound) return;
    AudioPlayer& audio = AudioPlayer::Current();
    const AudioInstance instance = audio.Create(sound->Description());
    audio.SetPlace(instance, place);
    audio.Start(instance);
    audio.Release(instance);
}

}  // namespace game
