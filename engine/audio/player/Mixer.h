#pragma once

#include "engine/audio/AudioPlayer.h"

namespace engine {

// What one voice is to play now.
struct VoiceOrder {
    uint64_t Take;  // orders with the same one continue each other
    std::shared_ptr<const Clip> Data;
    double Time;
    bool Loop;
    float Volume;
    float Pitch;
    Vec3 Offset;  // from the listener, along its axes
};

// The voices of OpenAL Soft, on a sound device or on its loopback device.
class Mixer {
public:
    // Both give null when that device cannot be opened.
    static std::unique_ptr<Mixer> OnDevice();
    static std::unique_ptr<Mixer> Into(AudioPlayer::Sink sink);
    virtual ~Mixer() = default;

    // These are heard for the next seconds. Those that are no longer named fade, so that the wave never jumps.
    virtual void Play(std::span<const VoiceOrder> orders, float seconds) = 0;
};

}  // namespace engine
