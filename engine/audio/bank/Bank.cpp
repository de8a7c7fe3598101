/*
 * Names the fields of sounds and events, with the ranges and hints that go with them, and turns a
 * loaded asset into the data that is played. `AudioEvent::Description` gathers the clips an event
 * may draw from, and `AudioClip::Data` supplies each of them. The samples come last: a `Clip` is
 * synthesized only when someone first asks for them. Each of these steps keeps its result, so
 * later callers share it.
 */
#include "engine/audio/AudioEvent.h"
#include "engine/scene/Describe.h"

namespace engine {

RECORD(SoundLayer) {
    using T = SoundLayer;
    field("wave", &T::Wave);
    field("level", &T::Level).Range(0, 10).Help("Of its peak, among the layers");
    field("frequency", &T::Frequency).Range(1, 20000).Unit("Hz").Help("Several make a glide. Noise has none");
    field("start", &T::Start).Range(0, 120).Unit("s");
    field("length", &T::Length).Range(0.001, 120).Unit("s").Help("To the end of the sound unless said");
    field("attack", &T::Attack).Range(0.0005, 120).Unit("s");
    field("decay", &T::Decay).Range(0.001, 120).Unit("s").Help("In this time it falls by 60 dB");
    field("release", &T::Release).Range(0.0005, 120).Unit("s");
    field("beats", &T::Beats).Range(0.1, 2000).Unit("Hz").Help("It is struck so often. Several make a glide");
    field("beatDecay", &T::BeatDecay).Range(0.01, 100).Help("Beats in which a stroke falls by 60 dB");
    field("accents", &T::Accents).Range(0, 10).Help("The levels of the strokes in turn");
    field("waver", &T::Waver).Range(0, 2000).Help("The frequency strays by this share, so many times a second");
    field("flutter", &T::Flutter).Range(0, 2000).Help("The same for the level; above 1 there are pauses");
    field("resonances", &T::Resonances).Range(0, 20000).Help("Band-pass filters side by side: Hz, Q, level");
    field("lowPass", &T::LowPass).Range(10, 20000).Unit("Hz").Help("Several make a glide");
    field("highPass", &T::HighPass).Range(10, 20000).Unit("Hz");
    field("copies", &T::Copies).Range(1, 64);
    field("spread", &T::Spread).Range(0, 0.9).Help("Each copy is higher or lower by up to this share");
    field("scatter", &T::Scatter).Range(0, 120).Unit("s").Help("Each copy starts later by up to this");
}

ASSET(AudioClip) {
    field("seconds", &SoundRecipe::Seconds).Range(0.01, 120).Unit("s");
    field("loop", &SoundRecipe::Loop);
    field("drive", &SoundRecipe::Drive).Range(0, 20).Help("Soft saturation of the sum; from 2 on it is harsh");
    field("layers", &SoundRecipe::Layers);
}

RECORD(AudioParameter) {
    field("name", &AudioParameter::Name);
    field("range", &AudioParameter::Range);
    field("volume", &AudioParameter::Volume).Range(0, 10).Help("The factors at the two ends of the range");
    field("pitch", &AudioParameter::Pitch).Range(0, 10).Help("The factors at the two ends of the range");
    field("pace", &AudioParameter::Pace).Range(0.001, 1e6).Help("The most it moves in a second; it jumps unless said");
}

ASSET(AudioEvent) {
    field.Base<AudioClip>();
    field("otherClips", &AudioEvent::otherClips).Help("Each start draws one among these and the event's own");
    field("loudness", &AudioEvent::Loudness).Range(0, 4);
    field("near", &AudioEvent::Near).Range(0.1, 10000).Unit("m").Help("Within this it has its full volume");
    field("far", &AudioEvent::Far).Range(0.1, 10000).Unit("m").Help("Here it has died away");
    field("fadeOut", &AudioEvent::FadeOut).Range(0, 60).Unit("s");
    field("startsAnywhere", &AudioEvent::StartsAnywhere).ShowIf("loop").Help("So that many of it do not play in step");
    field("parameters", &AudioEvent::Parameters);
}

// `Synthesize` returns at least one sample, so an empty vector can only mean that nothing was made
// yet.
std::span<const float> Clip::Samples() const {
    if (samples_.empty()) samples_ = Synthesize(recipe_);
    return samples_;
}

// Events that name the same clip get the same `Clip` here, and so its samples are made once for
// all of them.
const std::shared_ptr<const Clip>& AudioClip::Data() const {
    if (!data_) data_ = std::make_shared<Clip>(static_cast<const SoundRecipe&>(*this));
    return data_;
}

// Wraps a bare clip as an event with default settings and no parameters. `Loop` is false even when
// the recipe is a loop; the instance can be told otherwise with `SetLoop`.
AudioEventDescription AudioEventDescription::Of(const AudioClip& clip) {
    return {std::make_shared<AudioEventData>(AudioEventData{{}, clip.Path(), /*Loop=*/false, {clip.Data()}})};
}

// The index is what `AudioPlayer::SetParameter` takes. Of two parameters with the same name the
// first is found.
std::optional<int> AudioEventDescription::FindParameter(std::string_view name) const {
    if (!Data) return std::nullopt;
    const auto found = std::ranges::find(Data->Parameters, name, &AudioParameter::Name);
    if (found == Data->Parameters.end()) return std::nullopt;
    return static_cast<int>(found - Data->Parameters.begin());
}

const AudioEventDescription& AudioEvent::Description() const {
    if (description_) return description_;
    AudioEventData event{*this, Path(), Loop};
    // The event's own sound takes part if it has layers, or if nothing else is listed. With no
    // layers and three other clips, a start draws among three, not among four of which one is
    // silent.
    if (!Layers.empty() || otherClips.empty()) event.Clips.push_back(Data());
    for (const Ref<AudioClip>& clip : otherClips)
        if (clip) event.Clips.push_back(clip->Data());
    // If all the listed references are empty there is no clip to draw, so the description stays
    // empty and the next call tries again.
    if (!event.Clips.empty()) description_.Data = std::make_shared<AudioEventData>(std::move(event));
    return description_;
}

}  // namespace engine
