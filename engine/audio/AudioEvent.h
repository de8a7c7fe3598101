#pragma once

#include "engine/audio/AudioClip.h"

namespace engine {

// A named value of an event that moves its volume and its pitch. It begins at 0.
struct AudioParameter {
    std::string Name;
    Vec2 Range{0, 1};
    // The factors at the two ends of the range.
    Vec2 Volume{1, 1};
    Vec2 Pitch{1, 1};
    std::optional<float> Pace;  // the most it moves in a second; none: it jumps
};

// How a sound with a place carries.
struct AudioReach {
    float Near = 5;     // metres within which it has its full volume
    float Far = 60;     // and at which it has died away
    float Doppler = 0;  // 1: as in nature
};

struct AudioEventSettings : AudioReach {
    float Loudness = 1;
    float FadeOut = 0.2f;         // seconds
    bool StartsAnywhere = false;  // for loops
    std::vector<AudioParameter> Parameters;
};

// An event as the player holds it.
struct AudioEventData : AudioEventSettings {
    std::string Path;
    bool Loop = false;
    std::vector<std::shared_ptr<const Clip>> Clips;  // at least one
};

// What instances are made from. It may be empty: every call accepts that, and does nothing.
struct AudioEventDescription {
    std::shared_ptr<const AudioEventData> Data;

    static AudioEventDescription Of(const AudioClip& clip);  // plays it as it is
    explicit operator bool() const { return Data != nullptr; }
    std::optional<int> FindParameter(std::string_view name) const;
};

// A sound of the bank: a clip, and how it is heard. Its path is that of its file.
class AudioEvent : public AudioClip, public AudioEventSettings {
public:
    std::vector<Ref<AudioClip>> otherClips;  // each start draws one among these and its own

    const AudioEventDescription& Description() const;

private:
    mutable AudioEventDescription description_;
};

}  // namespace engine
