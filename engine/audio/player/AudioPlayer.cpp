/*
 * Keeps the sounds that were started, moves them through time and tells the mixer which of them to
 * play. Callers hold handles, and calls on a handle that no longer lives do nothing. In each frame
 * `Update` first lets `Mix` choose the loudest sounds and hand them over as orders, then `Advance`
 * moves the time, fade, parameters and Doppler shift of every sound that plays, with or without a
 * voice. All this works without an output too; opening one only adds the mixer and restarts the
 * random numbers.
 */
#include "engine/audio/AudioPlayer.h"

#include "engine/audio/player/Mixer.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/storage/PlayerSettings.h"

#include <glm/gtc/quaternion.hpp>

namespace engine {

namespace {

constexpr float Inaudible = 1e-4f;  // -80 dB
constexpr float LeastPitch = 0.01f, MostPitch = 16;

struct ParameterValue {
    float Now = 0, Wanted = 0;
};

// The inverse distance law, lowered so that it reaches 0 at the far distance.
float Attenuation(const AudioReach& reach, float distance) {
    // With `Near` 1 and `Far` 500, a distance of 2 gives 498 / (2 * 499), just under a half.
    // Because of the two checks the division is reached only when `Far` is above `Near` and the
    // distance above 0.
    if (distance <= reach.Near) return 1;
    if (distance >= reach.Far) return 0;
    return reach.Near * (reach.Far - distance) / (distance * (reach.Far - reach.Near));
}

// Follows how fast a sound and the listener part.
class DopplerShift {
public:
    void Follow(float distance, float seconds) {
        constexpr float Smoothing = 0.1f;  // seconds: what moves in fixed steps does not move in every frame
        // Positive while they part. The first call has no earlier distance and counts as standing
        // still.
        const float speed = (distance - distance_.value_or(distance)) / seconds;
        // Put as a negation so that a speed that is not a number counts as a jump too. After a
        // jump the old speed is kept, and only the distance is taken over.
        const bool hasJumped = !(std::abs(speed) < SpeedOfSound);
        if (!hasJumped) speed_ = Lerp(speed_, speed, seconds / (seconds + Smoothing));
        distance_ = distance;
    }
    // Parting at 34.3 m/s with a level of 1 gives 1 / 1.1, a pitch of about 0.91. The clamp keeps
    // the shift within an octave either way.
    float Factor(float level) const { return 1 / std::clamp(1 + level * speed_ / SpeedOfSound, 0.5f, 2.0f); }

private:
    static constexpr float SpeedOfSound = 343;
    std::optional<float> distance_;
    float speed_ = 0;
};

float MoveTowards(float from, float to, float most) {
    return std::abs(to - from) <= most ? to : from + std::copysign(most, to - from);
}

float ShareInRange(const Vec2& range, float value) {
    // The range may run backwards: from 10 to 0, the value 2 lies at 0.8. A range without width
    // gives 0 instead of a division by zero.
    return range.x == range.y ? 0 : std::clamp((value - range.x) / (range.y - range.x), 0.0f, 1.0f);
}

}  // namespace

struct AudioPlayer::Instance : AudioInstanceState {
    // The event's loudness, and what its parameters make of volume and pitch.
    float EventVolume = 1, EventPitch = 1;
    float Fade = 1;
    double Length = 0;
    bool IsFading = false;
    bool IsGliding = false;  // a parameter is on its way
    bool HasVoice = false;
    uint32_t ClipIndex = 0;
    uint64_t Take = 0;  // changes whenever its time jumps
    DopplerShift Doppler;
    std::vector<ParameterValue> Parameters;

    float VolumeAt(const Vec3& listener) const {
        const float volume = Volume * EventVolume * Fade;
        return Place ? volume * Attenuation(Reach, Distance(*Place, listener)) : volume;
    }
    float Speed() const {
        const float doppler = Reach.Doppler > 0 ? Doppler.Factor(Reach.Doppler) : 1;
        return std::min(Pitch * EventPitch * doppler, MostPitch);
    }
    float SpeedInRealTime(float gameSpeed) const { return IsRealTime ? Speed() : Speed() * gameSpeed; }

    // While it does not play, its parameters jump.
    void MoveParameters(float seconds) {
        // Both factors are built anew from the event each time, so repeated calls do not pile up.
        EventVolume = Event->Loudness;
        EventPitch = 1;
        IsGliding = false;
        for (size_t i = 0; i < Parameters.size(); ++i) {
            const AudioParameter& parameter = Event->Parameters[i];
            auto& [now, wanted] = Parameters[i];
            // With 0 seconds, a parameter that has a pace stays where it is while the sound plays,
            // but `IsGliding` is set, and `Advance` then moves it frame by frame.
            now = parameter.Pace && IsPlaying ? MoveTowards(now, wanted, *parameter.Pace * seconds) : wanted;
            IsGliding |= now != wanted;
            const float share = ShareInRange(parameter.Range, now);
            EventVolume *= Lerp(parameter.Volume.x, parameter.Volume.y, share);
            EventPitch *= Lerp(parameter.Pitch.x, parameter.Pitch.y, share);
        }
    }
};

AudioPlayer::AudioPlayer() : random_(RandomGenerator::FromIndex(0)) {}
AudioPlayer::~AudioPlayer() = default;

AudioPlayer& AudioPlayer::Current() {
    static PerPeer<AudioPlayer> player;
    return *player;
}

// --- events and instances ---

AudioEventDescription AudioPlayer::FindEvent(std::string_view path) {
    // Only events that were found are remembered; a path without a usable event is looked up again
    // each time. An entry whose reference has become empty is loaded anew.
    if (const auto known = events_.find(path); known != events_.end() && known->second) return known->second->Description();
    AudioEvent* event = Assets::Exists(path) ? Assets::Load<AudioEvent>(path) : nullptr;
    if (!event || !event->Description()) return {};
    events_[std::string(path)] = event;
    // Synthesis can take long, so it is done when the event is first found and not when it first
    // sounds.
    for (const auto& clip : event->Description().Data->Clips) Prepare(clip);
    return event->Description();
}

void AudioPlayer::Prepare(const std::shared_ptr<const Clip>& clip) {
    // Without an output nobody needs the samples, so they are not made here.
    if (mixer_) clip->Samples();
}

AudioInstance AudioPlayer::Create(const AudioEventDescription& event) {
    if (!event) return {};
    if (freeSlots_.empty()) {
        freeSlots_.push_back(static_cast<uint32_t>(instances_.size()));
        instances_.emplace_back();
    }
    // Serial 0 means no instance, so it is skipped when the counter wraps.
    if (++lastSerial_ == 0) ++lastSerial_;
    const AudioInstance handle{freeSlots_.back(), lastSerial_};
    freeSlots_.pop_back();

    Instance& made = instances_[handle.Slot];
    made.Handle = handle;
    made.Event = event.Data;
    // Takes over just the reach out of the event's data, as a starting value that `SetReach` can
    // replace.
    made.Reach = *event.Data;
    made.Loop = event.Data->Loop;
    made.Parameters.resize(event.Data->Parameters.size());
    made.MoveParameters(0);
    Call(AudioCall::Create, handle);
    return handle;
}

AudioPlayer::Instance* AudioPlayer::Lookup(AudioInstance instance) {
    // A slot is used again after its instance has ended. The serial tells the two apart, so an old
    // handle does not reach the newcomer.
    const bool lives =
        instance.Serial != 0 && instance.Slot < instances_.size() && instances_[instance.Slot].Handle == instance;
    return lives ? &instances_[instance.Slot] : nullptr;
}

// The common way in for calls that can be recorded. A value that is not finite, or a handle that
// does not live, gives null and leaves no record, so callers only need to check the result.
AudioPlayer::Instance* AudioPlayer::Call(AudioCall::Kind what, AudioInstance instance, float value) {
    Instance* found = std::isfinite(value) ? Lookup(instance) : nullptr;
    if (found && calls_) calls_->push_back({what, instance, value});
    return found;
}

void AudioPlayer::Start(AudioInstance instance) {
    Instance* sound = Call(AudioCall::Start, instance);
    if (!sound) return;
    // Must come before `IsPlaying` is set, since only then do the parameters jump to their wanted
    // values. When a sound that already plays is started again, its parameters go on gliding.
    if (!sound->IsPlaying) sound->MoveParameters(0);
    sound->ClipIndex = static_cast<uint32_t>(Choose(sound->Event->Clips.size()));
    sound->Length = sound->Event->Clips[sound->ClipIndex]->Length();
    sound->Time = sound->Loop && sound->Event->StartsAnywhere ? sound->Length * random_.NextFloat() : 0;
    sound->Take = ++lastTake_;
    sound->Fade = 1;
    sound->IsFading = false;
    sound->IsPlaying = true;
    sound->Doppler = {};
}

// An instance that was not released stays in its slot, ready for the next `Start`. A released one
// is emptied, which also clears its handle, so nothing finds it any more. The slot number has to
// be saved before that.
void AudioPlayer::End(Instance& instance) {
    instance.IsPlaying = false;
    instance.Time = 0;
    if (!instance.IsReleased) return;
    freeSlots_.push_back(instance.Handle.Slot);
    instance = {};
}

void AudioPlayer::Stop(AudioInstance instance) {
    if (Instance* sound = Call(AudioCall::Stop, instance)) End(*sound);
}

void AudioPlayer::FadeOut(AudioInstance instance) {
    // Only marks the sound; `Advance` lowers it and ends it. `Start` takes the mark away again.
    if (Instance* sound = Call(AudioCall::FadeOut, instance)) sound->IsFading = true;
}

// Gives up the handle's claim, not the sound: what plays goes on to its end, and `End` then frees
// the slot. A loop finishes its round and fades out.
void AudioPlayer::Release(AudioInstance instance) {
    Instance* sound = Call(AudioCall::Release, instance);
    if (!sound) return;
    sound->IsReleased = true;
    if (!sound->IsPlaying) End(*sound);
}

void AudioPlayer::StopReleased() {
    // Free slots are empty and so not marked as released, which keeps them from being freed twice.
    for (Instance& sound : instances_)
        if (sound.IsReleased) End(sound);
}

void AudioPlayer::SetVolume(AudioInstance instance, float volume) {
    if (Instance* sound = Call(AudioCall::SetVolume, instance, volume)) sound->Volume = std::max(volume, 0.0f);
}

void AudioPlayer::SetPitch(AudioInstance instance, float pitch) {
    if (Instance* sound = Call(AudioCall::SetPitch, instance, pitch)) sound->Pitch = std::max(pitch, 0.0f);
}

void AudioPlayer::SetPlace(AudioInstance instance, const std::optional<Vec3>& place) {
    // Checked before `Call`, so that a refused place is not recorded either.
    if (place && !std::isfinite(LengthSquared(*place))) return;
    if (Instance* sound = Call(AudioCall::SetPlace, instance)) sound->Place = place;
}

void AudioPlayer::SetParameter(AudioInstance instance, int parameter, float value) {
    Instance* sound = Call(AudioCall::SetParameter, instance, value);
    if (!sound || parameter < 0 || parameter >= std::ssize(sound->Parameters)) return;
    const Vec2 range = sound->Event->Parameters[parameter].Range;
    sound->Parameters[parameter].Wanted = std::clamp(value, std::min(range.x, range.y), std::max(range.x, range.y));
    // Makes a parameter without a pace count at once, and starts the glide of one that has a pace.
    sound->MoveParameters(0);
}

void AudioPlayer::SetReach(AudioInstance instance, const AudioReach& reach) {
    Instance* sound = Lookup(instance);
    // One infinite or undefined part spoils the sum, so a single test covers all three.
    if (sound && std::isfinite(reach.Near + reach.Far + reach.Doppler)) sound->Reach = reach;
}

void AudioPlayer::SetLoop(AudioInstance instance, bool loop) {
    if (Instance* sound = Lookup(instance)) sound->Loop = loop;
}

void AudioPlayer::SetRealTime(AudioInstance instance, bool isRealTime) {
    if (Instance* sound = Lookup(instance)) sound->IsRealTime = isRealTime;
}

void AudioPlayer::SetTime(AudioInstance instance, double seconds) {
    Instance* sound = Lookup(instance);
    // The length is known only from `Start` on, and `End` sets the time back to 0, so a time can
    // only be set while it plays.
    if (!sound || !sound->IsPlaying || !std::isfinite(seconds)) return;
    sound->Time = std::clamp(seconds, 0.0, sound->Length);
    sound->Take = ++lastTake_;
}

// --- the output ---

void AudioPlayer::SetListener(const Vec3& position, const Quat& rotation) {
    if (!std::isfinite(LengthSquared(position) + Dot(rotation, rotation))) return;
    listenerPosition_ = position;
    listenerRotation_ = rotation;
}

bool AudioPlayer::OpenDevice() {
    Open(Mixer::OnDevice());
    if (!mixer_) Log::Information("There is no sound device, so nothing is heard.");
    return mixer_ != nullptr;
}

void AudioPlayer::OpenSink(Sink sink) {
    Open(Mixer::Into(std::move(sink)));
    if (!mixer_) throw std::runtime_error("The sound library cannot record: it has no loopback device");
}

void AudioPlayer::CloseOutput() { Open(nullptr); }

// What an output plays does not depend on what was played before it was opened.
void AudioPlayer::Open(std::unique_ptr<Mixer> mixer) {
    mixer_ = std::move(mixer);
    random_ = RandomGenerator::FromIndex(0);
    orders_.clear();
}

// --- a frame ---

void AudioPlayer::Update(float seconds, float realSeconds) {
    // Mixing comes first, so the output plays this span from where the sounds stand at its
    // beginning. The ratio is the game's speed: 0.5 in slow motion, 0 in a pause. Sounds in real
    // time go on then, as they are advanced by `realSeconds`.
    if (mixer_ && realSeconds > 0) Mix(seconds / realSeconds, realSeconds);
    for (Instance& sound : instances_) {
        const float passed = sound.IsRealTime ? realSeconds : seconds;
        if (sound.IsPlaying && passed > 0) Advance(sound, passed);
    }
}

void AudioPlayer::Advance(Instance& sound, float seconds) {
    constexpr double Rounding = 1e-6;  // frames of a float's length never add up to a whole second
    // `seconds` already is game time for sounds that follow the game, so their speed must not
    // include the game's speed again.
    sound.Time += seconds * sound.Speed();
    if (sound.Time >= sound.Length - Rounding) {
        // Return at once after `End`: it may have emptied the instance, and `Event` would be null
        // below.
        if (!sound.Loop) return End(sound);
        sound.Time = std::fmod(sound.Time, sound.Length);
        sound.IsFading |= sound.IsReleased;
    }
    if (sound.IsFading) {
        // The fade is linear: with a `FadeOut` of 2 s, a frame of 0.1 s takes off 0.05. Without a
        // fade time the sound ends in this very frame.
        sound.Fade = sound.Event->FadeOut > 0 ? sound.Fade - seconds / sound.Event->FadeOut : 0;
        if (sound.Fade < Inaudible) return End(sound);
    }
    if (sound.IsGliding) sound.MoveParameters(seconds);
    if (sound.Reach.Doppler > 0) sound.Doppler.Follow(sound.Place ? Distance(*sound.Place, listenerPosition_) : 0, seconds);
}

// Leaves the loudest in `candidates_`, in their order.
void AudioPlayer::ChooseVoices(float speed) {
    constexpr float Hysteresis = 1.1f;  // two sounds that are about as loud do not take turns at the last voice
    candidates_.clear();
    for (Instance& sound : instances_) {
        // Cleared for every sound before any is skipped, or one that stopped would keep its
        // advantage for its next start.
        const bool hadVoice = std::exchange(sound.HasVoice, false);
        // In a pause the speed of everything that is not in real time is 0, so this is also what
        // silences the game.
        if (!sound.IsPlaying || !isOutputOn_ || sound.SpeedInRealTime(speed) < LeastPitch) continue;
        const float volume = sound.VolumeAt(listenerPosition_);
        // A sound at 0.50 that has a voice ranks as 0.55, so a newcomer must be louder than that
        // to take its place. The threshold itself is tested without this bonus.
        if (volume >= Inaudible)
            candidates_.push_back({hadVoice ? volume * Hysteresis : volume, sound.Handle.Serial, sound.Handle.Slot});
    }
    const auto last = candidates_.begin() + std::min<ptrdiff_t>(MostVoices, std::ssize(candidates_));
    std::partial_sort(candidates_.begin(), last, candidates_.end(), [](const Candidate& a, const Candidate& b) {
        // Between equal ranks the lower serial wins, so the choice does not depend on the slots.
        return a.Rank != b.Rank ? a.Rank > b.Rank : a.Serial < b.Serial;
    });
    candidates_.erase(last, candidates_.end());
}

void AudioPlayer::Mix(float speed, float realSeconds) {
    ChooseVoices(speed);
    orders_.clear();
    // Applied after the choice, so the player's volume setting does not affect which sounds get a
    // voice.
    const float volume = PlayerSettings::MasterVolume.Get();
    for (const Candidate& chosen : candidates_) {
        Instance& sound = instances_[chosen.Slot];
        sound.HasVoice = true;
        // The offset is the place as seen from the listener: the difference turned back by the
        // listener's rotation. A sound without a place sits at the ears.
        orders_.push_back({.Take = sound.Take,
                           .Data = sound.Event->Clips[sound.ClipIndex],
                           .Time = sound.Time,
                           .Loop = sound.Loop,
                           .Volume = sound.VolumeAt(listenerPosition_) * volume,
                           .Pitch = sound.SpeedInRealTime(speed),
                           .Offset = sound.Place ? Conjugate(listenerRotation_) * (*sound.Place - listenerPosition_) : Zero});
    }
    mixer_->Play(orders_, realSeconds);
}

// --- questions ---

const AudioInstanceState* AudioPlayer::Find(AudioInstance instance) const {
    // Dropping `const` is harmless here, because `Lookup` changes nothing and the result is
    // `const` again.
    return const_cast<AudioPlayer*>(this)->Lookup(instance);
}

std::vector<AudioInstanceState> AudioPlayer::Living() const {
    std::vector<AudioInstanceState> living;
    // A freed slot holds an empty instance without an event.
    for (const Instance& sound : instances_)
        if (sound.Event) living.push_back(sound);
    return living;
}

int AudioPlayer::LivingCount() const { return static_cast<int>(instances_.size() - freeSlots_.size()); }

// The master volume is left out, and a sound counts even if louder ones took all the voices.
float AudioPlayer::HeardVolume(AudioInstance instance) const {
    const auto* sound = static_cast<const Instance*>(Find(instance));
    return sound && sound->IsPlaying && isOutputOn_ ? sound->VolumeAt(listenerPosition_) : 0;
}

float AudioPlayer::HeardPitch(AudioInstance instance) const {
    const auto* sound = static_cast<const Instance*>(Find(instance));
    return sound ? sound->Speed() : 0;
}

// The orders are those of the last mix; without an output there are none.
int AudioPlayer::VoiceCount() const { return static_cast<int>(orders_.size()); }

}  // namespace engine
