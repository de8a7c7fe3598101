#pragma once

#include "engine/audio/AudioPlayer.h"
#include "engine/scene/Component.h"

namespace engine {

// Plays clips at its object, or alike everywhere. Its fields can change at any time and are heard from that frame on; only
// another `clip` waits for the next `Play`. It stops when it is switched off, and plays nothing while it is.
// One that is not `positional` is music or belongs to the interface: it keeps real time, and so goes on in a pause.
class AudioSource : public Component {
public:
    Ref<AudioClip> clip;
    bool playOnEnable = true;
    bool loop = false;
    float volume = 1;
    float pitch = 1;
    bool mute = false;
    bool positional = true;
    float nearDistance = 1;
    float farDistance = 500;
    float dopplerLevel = 1;

    void Play();
    // Once, over whatever it is playing.
    void PlayOneShot(const AudioClip* other, float volumeScale = 1);
    void Stop();
    bool IsPlaying() const;

    // Seconds into its clip. While that does not play, it is where the next `Play` begins.
    float Time() const;
    void SetTime(float seconds);

    // Hands the fields and places of all sources that play to the player.
    static void UpdateAll();

    void OnEnable() override;
    void OnDisable() override { Stop(); }

private:
    struct OneShot {
        AudioInstance Instance;
        float Volume;
    };
    AudioInstance Begin(const AudioClip& played, float volumeScale);
    void Send(AudioInstance instance, float volumeScale) const;
    void Update();

    AudioInstance main_;
    std::vector<OneShot> oneShots_;
    float startTime_ = 0;
    bool isListed_ = false;
};

// The ears of the game. Of several, the one that was switched on last counts; without any, they stay where they were.
class AudioListener : public Component {
public:
    static AudioListener* Current();  // null while there is none

    void OnEnable() override;
    void OnDisable() override;
};

}  // namespace engine
