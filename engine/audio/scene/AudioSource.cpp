/*
 * Lets scene objects play clips through the AudioPlayer. Play and PlayOneShot start instances
 * through Begin, which also lists the source as one that sounds. At the end of a frame UpdateAudio
 * passes on the listener's place, then has the listed sources send their current settings and drop
 * what has ended. The player advances last, so that changes made during the frame count in the
 * same step.
 */
#include "engine/audio/AudioSource.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(AudioSource) {
    field("clip", &AudioSource::clip);
    field("playOnEnable", &AudioSource::playOnEnable).Help("It starts with its object");
    field("loop", &AudioSource::loop);
    field("volume", &AudioSource::volume).Range(0, 1);
    field("pitch", &AudioSource::pitch).Range(0, 16);
    field("mute", &AudioSource::mute);
    field("positional", &AudioSource::positional).Help("Off: it is heard alike everywhere, and also in a pause");
    field("nearDistance", &AudioSource::nearDistance).Range(0.01, 10000).Unit("m").ShowIf("positional");
    field("farDistance", &AudioSource::farDistance).Range(0.01, 10000).Unit("m").ShowIf("positional");
    field("dopplerLevel", &AudioSource::dopplerLevel).Range(0, 5).ShowIf("positional");
}
COMPONENT(AudioListener) {}

namespace {

PerPeer<std::vector<Ref<AudioSource>>> playingSources;
PerPeer<std::vector<Ref<AudioListener>>> listeners;  // in the order in which they were switched on

// An instance that the player no longer finds counts as ended.
bool Plays(AudioInstance instance) {
    const AudioInstanceState* state = AudioPlayer::Current().Find(instance);
    return state && state->IsPlaying;
}

void Discard(AudioInstance instance) {
    AudioPlayer::Current().Stop(instance);
    AudioPlayer::Current().Release(instance);
}

void UpdateAudio() {
    AudioPlayer& audio = AudioPlayer::Current();
    if (const AudioListener* ears = AudioListener::Current())
        audio.SetListener(ears->Owner().Position(), ears->Owner().Rotation());
    AudioSource::UpdateAll();
    const FrameTime& time = Stage::Current().Time.Now();
    audio.Update(time.Delta, time.UnscaledDelta);
}
AT_FRAME_POINT(End, 50, UpdateAudio);

}  // namespace

void AudioSource::OnEnable() {
    if (clip) AudioPlayer::Current().Prepare(clip->Data());
    if (playOnEnable) Play();
}

void AudioSource::Play() {
    if (!clip || !IsActiveAndEnabled()) return;
    // A second Play replaces the first, while one-shots may overlap.
    Discard(main_);
    main_ = Begin(*clip, 1);
    AudioPlayer::Current().SetLoop(main_, loop);
    // The start time serves once: after SetTime(2.5) on a silent source the next Play begins at
    // 2.5 s, the one after it at 0.
    AudioPlayer::Current().SetTime(main_, std::exchange(startTime_, 0.0f));
}

void AudioSource::PlayOneShot(const AudioClip* other, float volumeScale) {
    // The scale is kept beside the instance because Update sends the volume anew.
    if (other && IsActiveAndEnabled()) oneShots_.push_back({Begin(*other, volumeScale), volumeScale});
}

AudioInstance AudioSource::Begin(const AudioClip& played, float volumeScale) {
    // The flag keeps a source from being listed twice. It stays set after Stop until the next
    // UpdateAll, so Stop and Play within one frame add no second entry.
    if (!std::exchange(isListed_, true)) playingSources->push_back(this);
    AudioPlayer& audio = AudioPlayer::Current();
    const AudioInstance instance = audio.Create(AudioEventDescription::Of(played));
    // Volume and place are set before the start, so that the first moment is already right.
    Send(instance, volumeScale);
    audio.Start(instance);
    return instance;
}

void AudioSource::Stop() {
    Discard(std::exchange(main_, {}));
    for (const OneShot& shot : std::exchange(oneShots_, {})) Discard(shot.Instance);
}

bool AudioSource::IsPlaying() const { return Plays(main_) || std::ranges::any_of(oneShots_, Plays, &OneShot::Instance); }

float AudioSource::Time() const {
    return Plays(main_) ? static_cast<float>(AudioPlayer::Current().Find(main_)->Time) : startTime_;
}

void AudioSource::SetTime(float seconds) {
    if (Plays(main_)) AudioPlayer::Current().SetTime(main_, seconds);
    else startTime_ = seconds;
}

void AudioSource::Send(AudioInstance instance, float volumeScale) const {
    AudioPlayer& audio = AudioPlayer::Current();
    // Mute sends volume 0 and does not stop the instance. Otherwise a volume of 0.5 and a scale of
    // 0.5 give 0.25.
    audio.SetVolume(instance, mute ? 0 : volume * volumeScale);
    audio.SetPitch(instance, pitch);
    audio.SetPlace(instance, positional ? std::optional(Owner().Position()) : std::nullopt);
    audio.SetRealTime(instance, !positional);
    audio.SetReach(instance, {nearDistance, farDistance, dopplerLevel});
}

void AudioSource::Update() {
    if (!Plays(main_)) Discard(std::exchange(main_, {}));
    Send(main_, 1);
    AudioPlayer::Current().SetLoop(main_, loop);
    std::erase_if(oneShots_, [](const OneShot& shot) {
        const bool isOver = !Plays(shot.Instance);
        if (isOver) Discard(shot.Instance);
        return isOver;
    });
    for (const OneShot& shot : oneShots_) Send(shot.Instance, shot.Volume);
    // Once nothing plays, this lets UpdateAll take the source off the list.
    isListed_ = IsPlaying();
}

void AudioSource::UpdateAll() {
    for (const Ref<AudioSource>& source : *playingSources)
        if (source) source->Update();
    // This waits until the walk is over, since erasing would move the entries under it. Destroyed
    // sources go too.
    std::erase_if(*playingSources, [](const Ref<AudioSource>& source) { return !source || !source->isListed_; });
}

// The listener switched on last is the one that hears. When it goes off, the one before it takes
// over.
AudioListener* AudioListener::Current() { return listeners->empty() ? nullptr : listeners->back().Get(); }

void AudioListener::OnEnable() { listeners->push_back(this); }

void AudioListener::OnDisable() {
    std::erase_if(*listeners, [this](const Ref<AudioListener>& listener) { return !listener || listener == this; });
}

}  // namespace engine
