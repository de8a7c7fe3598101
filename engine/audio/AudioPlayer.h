#pragma once

#include "engine/audio/AudioEvent.h"
#include "engine/audio/AudioInstance.h"
#include "engine/base/Random.h"

#include <functional>
#include <map>

namespace engine {

class Mixer;
struct VoiceOrder;

// What an instance was told, and how far it has come.
struct AudioInstanceState {
    AudioInstance Handle;
    std::shared_ptr<const AudioEventData> Event;
    double Time = 0;  // seconds into its clip
    float Volume = 1;
    float Pitch = 1;
    std::optional<Vec3> Place;  // none: it is heard alike everywhere
    AudioReach Reach;
    bool Loop = false;
    bool IsRealTime = false;  // the game's speed and its pause leave it alone
    bool IsPlaying = false;
    bool IsReleased = false;
};

struct AudioCall {
    enum Kind : uint8_t { Create, Start, Stop, FadeOut, Release, SetVolume, SetPitch, SetPlace, SetParameter };
    Kind What;
    AudioInstance Instance;
    float Value = 0;
};

// Plays events. Thousands may play: the loudest are mixed, the others keep time and come in at the right point.
//
//     AudioPlayer& audio = AudioPlayer::Current();
//     const AudioInstance door = audio.Create(audio.FindEvent("Sounds/DoorIn"));
//     audio.SetPlace(door, position);
//     audio.Start(door);
//     audio.Release(door);  // it plays to its end, and is gone
//
// Its output is silent until another is opened. Nothing but what is heard depends on the output. Main thread only.
class AudioPlayer {
public:
    static constexpr int MostVoices = 64;

    AudioPlayer();
    ~AudioPlayer();
    static AudioPlayer& Current();  // the peer's, which the stage updates at the end of each frame

    AudioEventDescription FindEvent(std::string_view path);  // empty, without a word, when there is no such file
    // Renders the clip now if it will be heard, so that its first start holds up no frame.
    void Prepare(const std::shared_ptr<const Clip>& clip);

    AudioInstance Create(const AudioEventDescription& event);
    void Start(AudioInstance instance);  // from the beginning, also when it plays
    void Stop(AudioInstance instance);
    void FadeOut(AudioInstance instance);
    // It is gone once it does not play. A loop fades out at the end of its round.
    void Release(AudioInstance instance);
    void StopReleased();

    // Values that are no finite numbers are ignored.
    void SetVolume(AudioInstance instance, float volume);
    void SetPitch(AudioInstance instance, float pitch);
    void SetPlace(AudioInstance instance, const std::optional<Vec3>& place);
    void SetParameter(AudioInstance instance, int parameter, float value);
    void SetReach(AudioInstance instance, const AudioReach& reach);
    void SetLoop(AudioInstance instance, bool loop);
    void SetRealTime(AudioInstance instance, bool isRealTime);
    void SetTime(AudioInstance instance, double seconds);  // of one that plays

    void SetListener(const Vec3& position, const Quat& rotation);
    // While the output is off, events go on in time.
    void SwitchOutput(bool on) { isOutputOn_ = on; }
    bool IsOutputOn() const { return isOutputOn_; }

    // False, after one line in the log, on a machine that has none; the output then stays silent.
    bool OpenDevice();
    // Each update hands over what is heard in its time: left and right in turn. Throws when the library cannot do that.
    using Sink = std::function<void(std::span<const int16_t> samples)>;
    void OpenSink(Sink sink);
    void CloseOutput();

    // The game's seconds move the sounds on. Where they differ from the real ones, they are heard slower or faster.
    void Update(float seconds, float realSeconds);
    void Update(float seconds) { Update(seconds, seconds); }

    // One of so many, by a generator of the player's own: sound never changes what the game draws.
    size_t Choose(size_t count) { return static_cast<size_t>(random_.NextInt(0, static_cast<int>(count))); }

    const AudioInstanceState* Find(AudioInstance instance) const;  // null when it is gone
    std::vector<AudioInstanceState> Living() const;
    int LivingCount() const;
    float HeardVolume(AudioInstance instance) const;  // with loudness, parameters, fading and distance
    float HeardPitch(AudioInstance instance) const;
    int VoiceCount() const;  // of the last update
    // Notes the calls that reach a living instance, while it is not null.
    void TraceTo(std::vector<AudioCall>* calls) { calls_ = calls; }

private:
    struct Instance;
    struct Candidate {
        float Rank;
        uint32_t Serial, Slot;
    };

    Instance* Lookup(AudioInstance instance);
    Instance* Call(AudioCall::Kind what, AudioInstance instance, float value = 0);
    void End(Instance& instance);
    void Advance(Instance& instance, float seconds);
    void Mix(float speed, float realSeconds);
    void ChooseVoices(float speed);
    void Open(std::unique_ptr<Mixer> mixer);

    std::vector<Instance> instances_;
    std::vector<uint32_t> freeSlots_;
    uint32_t lastSerial_ = 0;
    uint64_t lastTake_ = 0;
    std::map<std::string, Ref<AudioEvent>, std::less<>> events_;
    RandomGenerator random_;

    Vec3 listenerPosition_{0, 0, 0};
    Quat listenerRotation_ = Identity;
    bool isOutputOn_ = true;
    std::unique_ptr<Mixer> mixer_;  // none: the silent output
    std::vector<Candidate> candidates_;
    std::vector<VoiceOrder> orders_;
    std::vector<AudioCall>* calls_ = nullptr;
};

}  // namespace engine
