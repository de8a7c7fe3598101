/*
 * Turns a recipe into samples. `Synthesize` renders the layers one after another; each is the sum
 * of its copies, and each copy is a `Strand` that makes a wave and then sends it through beats,
 * flutter, filters and envelope. The layers are brought to their levels and added, and the sum is
 * saturated if asked and scaled to `Peak`. Random numbers come from generators seeded by the
 * layer's position, and they are drawn in a fixed order, which is why a recipe sounds the same in
 * every run.
 */
#include "engine/audio/SoundRecipe.h"
#include "engine/base/Random.h"

#include <numbers>
#include <numeric>

// A loop needs no cross-fade, because every step keeps it periodic: oscillators and beats are tuned to whole cycles, random
// changes return to their first value, and filters go round once before they are listened to.
namespace engine {

namespace {

using Signal = std::vector<float>;

constexpr float Peak = 0.9f;
constexpr float Fall60dB = 6.9078f;  // ln(1000)
constexpr double Turn = 2 * std::numbers::pi;

int ToSamples(float seconds) { return static_cast<int>(std::lround(seconds * SampleRate)); }

// The value of a glide at a share of its length.
float GlideAt(std::span<const float> points, float share) {
    // With the points 100, 200 and 400 and a share of 0.75, `at` is 1.5, and the value lies
    // halfway between 200 and 400: 300. A single point holds throughout. The list must not be
    // empty, which callers check first.
    const float at = share * static_cast<float>(points.size() - 1);
    const size_t before = std::min(static_cast<size_t>(at), points.size() - 1);
    return Lerp(points[before], points[std::min(before + 1, points.size() - 1)], at - static_cast<float>(before));
}

float ShareOf(size_t sample, size_t count) { return static_cast<float>(sample) / static_cast<float>(count); }

Signal Glide(std::span<const float> points, float factor, size_t count) {
    Signal values(count);
    for (size_t i = 0; i < count; ++i) values[i] = factor * GlideAt(points, ShareOf(i, count));
    return values;
}

// Value noise from -1 to 1 that ends where it began.
Signal Wander(float perSecond, size_t count, RandomGenerator& random) {
    // Four changes a second over two seconds make eight knots. There are at least two, since a
    // single one would never change.
    std::vector<float> knots(std::max<size_t>(2, static_cast<size_t>(perSecond * ShareOf(count, SampleRate))));
    for (float& knot : knots) knot = random.NextFloat(-1, 1);
    Signal values(count);
    for (size_t i = 0; i < count; ++i) {
        // Whole-number arithmetic finds the knot and the remainder gives the place after it, so no
        // rounding builds up in long signals. After the last knot comes the first again, and the
        // smooth step is level at each knot, which avoids kinks.
        const size_t knot = i * knots.size() / count;
        const float t = ShareOf(i * knots.size() % count, count);
        values[i] = Lerp(knots[knot], knots[(knot + 1) % knots.size()], t * t * (3 - 2 * t));
    }
    return values;
}

// Bends rates, in Hz, just enough for a whole number of groups of so many cycles.
void TuneToWholeCycles(Signal& rates, size_t group) {
    // The rates summed and divided by the sample rate are the cycles in the whole signal. At 100.4
    // Hz for one second that is 100.4 cycles, and the factor 100 / 100.4 makes it 100. In groups
    // of four it is 25.1 groups, which become 25. What is slower than one group is raised to one,
    // because rounding to zero would stop it.
    const double groups = std::accumulate(rates.begin(), rates.end(), 0.0) / SampleRate / static_cast<double>(group);
    if (groups <= 0) return;
    const auto factor = static_cast<float>(std::max(1.0, std::round(groups)) / groups);
    for (float& rate : rates) rate *= factor;
}

// A saw whose edge is rounded by a polynomial (PolyBLEP), so that its high harmonics do not fold back.
float Saw(float phase, float step) {
    // `step` is the share of a cycle that one sample covers. The wave jumps from 1 to -1 where the
    // phase wraps; within a step on either side the correction bends both ends towards 0, where
    // they meet.
    const float plain = 2 * phase - 1;
    if (phase < step) return plain + (1 - phase / step) * (1 - phase / step);
    if (phase > 1 - step) return plain - (1 + (phase - 1) / step) * (1 + (phase - 1) / step);
    return plain;
}

float WaveAt(Waveform wave, float phase, float step) {
    if (wave == Waveform::Sine) return std::sin(2 * Pi * phase);
    if (wave == Waveform::Saw) return Saw(phase, step);
    // A square is the difference of two saws half a cycle apart: at phase 0.25 it is -0.5 - 0.5 =
    // -1, at 0.75 it is 1. Both of its edges are thus rounded as well. Noise does not come here,
    // because `Render` fills it in itself.
    return Saw(phase, step) - Saw(phase < 0.5f ? phase + 0.5f : phase - 0.5f, step);
}

// A biquad of Bristow-Johnson's cookbook.
class Biquad {
public:
    enum class Kind { LowPass, HighPass, BandPass };

    void Tune(Kind kind, float frequency, float q) {
        // A detuned frequency can leave the range of its field. The limit of 0.45 of the sample
        // rate, 21600 Hz, keeps the filter below half the rate.
        const double angle = Turn * std::clamp(frequency, 10.0f, 0.45f * SampleRate) / SampleRate;
        const double alpha = std::sin(angle) / (2 * std::max(q, 0.1f)), cosine = std::cos(angle), scale = 1 / (1 + alpha);
        const double low = scale * (1 - cosine) / 2, high = scale * (1 + cosine) / 2, band = scale * alpha;
        if (kind == Kind::LowPass) b_ = {low, 2 * low, low};
        else if (kind == Kind::HighPass) b_ = {high, -2 * high, high};
        else b_ = {band, 0, -band};
        // `state_` is left alone, so a filter can be tuned anew in the middle of a signal and goes
        // on from where it was.
        a_ = {-2 * cosine * scale, (1 - alpha) * scale};
    }
    float Next(float in) {
        constexpr double Floor = 1e-20;  // keeps what dies away clear of slow denormal numbers
        const double out = b_[0] * in + state_[0] + Floor;
        // The new pair is complete before it is assigned, so `state_[1]` on the right is still the
        // old value.
        state_ = {b_[1] * in - a_[0] * out + state_[1], b_[2] * in - a_[1] * out};
        return static_cast<float>(out);
    }

private:
    std::array<double, 3> b_{};
    std::array<double, 2> a_{}, state_{};
};

// One copy of a layer, step by step.
class Strand {
public:
    // `detune_` is drawn even when `Spread` is 0, so setting a spread does not shift the random
    // numbers that follow. It applies to the oscillator and the filters alike, but not to the
    // beats.
    Strand(const SoundLayer& layer, size_t count, bool isPeriodic, RandomGenerator& random)
        : layer_(layer),
          random_(random),
          isPeriodic_(isPeriodic),
          detune_(1 + layer.Spread * random.NextFloat(-1, 1)),
          signal_(count) {}

    // Can be called once, since it gives the signal away. The envelope comes last because filters
    // ring on and would otherwise leave the end of the sound above 0. A wave that is not noise and
    // has no frequency stays silent.
    Signal Render() && {
        if (layer_.Wave == Waveform::Noise) std::ranges::generate(signal_, [&] { return random_.NextFloat(-1, 1); });
        else if (!layer_.Frequency.empty()) Oscillate();
        if (!layer_.Beats.empty()) Strike();
        if (layer_.Flutter.x > 0) Flutter();
        if (!layer_.Resonances.empty()) Resonate();
        if (!layer_.LowPass.empty()) signal_ = Filtered(Biquad::Kind::LowPass, layer_.LowPass, Butterworth);
        if (layer_.HighPass) signal_ = Filtered(Biquad::Kind::HighPass, {&*layer_.HighPass, 1}, Butterworth);
        if (!isPeriodic_) Envelop();
        return std::move(signal_);
    }

private:
    static constexpr float Butterworth = 0.7071f;

    void Oscillate() {
        Signal rates = Glide(layer_.Frequency, detune_, signal_.size());
        if (layer_.Waver.x > 0) {
            const Signal wander = Wander(layer_.Waver.y, rates.size(), random_);
            for (size_t i = 0; i < rates.size(); ++i) rates[i] *= std::max(0.0f, 1 + layer_.Waver.x * wander[i]);
        }
        // This must follow the waver, which changes how many cycles there are.
        if (isPeriodic_) TuneToWholeCycles(rates, 1);
        double phase = layer_.Copies > 1 ? random_.NextFloat() : 0;  // copies that set out in step would thump
        for (size_t i = 0; i < rates.size(); ++i) {
            // Below half a cycle per sample the two rounded parts of `Saw` cannot overlap.
            const float step = std::min(rates[i] / SampleRate, 0.49f);
            signal_[i] = WaveAt(layer_.Wave, static_cast<float>(phase), step);
            if ((phase += step) >= 1) phase -= 1;
        }
    }

    // Each stroke rises quickly, dies away, and is at rest when the next one comes.
    void Strike() {
        constexpr float Edge = 0.05f;  // of a beat
        Signal rates = Glide(layer_.Beats, 1, signal_.size());
        const std::vector<float>& accents = layer_.Accents;
        // A loop must hold whole rounds of the accents, not just whole strokes, or the pattern
        // would break at the seam.
        if (isPeriodic_) TuneToWholeCycles(rates, std::max<size_t>(1, accents.size()));
        double beats = 0;
        for (size_t i = 0; i < rates.size(); ++i) {
            const auto beat = static_cast<size_t>(beats);
            const auto t = static_cast<float>(beats - static_cast<double>(beat));
            const float accent = accents.empty() ? 1 : accents[beat % accents.size()];
            // A stroke takes 5% of a beat to rise and the last 5% to come to rest. With a
            // `BeatDecay` of 0.5 it has fallen by 60 dB in the middle of the beat.
            signal_[i] *= accent * std::min({t / Edge, (1 - t) / Edge, 1.0f}) * std::exp(-Fall60dB * t / layer_.BeatDecay);
            beats += rates[i] / SampleRate;
        }
    }

    void Flutter() {
        const Signal wander = Wander(layer_.Flutter.y, signal_.size(), random_);
        // The wander becomes a share from 0 to 1 that is taken off the level. With an amount of 2
        // the level is the negated wander, so it is silent whenever the wander is above 0.
        for (size_t i = 0; i < wander.size(); ++i) signal_[i] *= std::max(0.0f, 1 - layer_.Flutter.x * (wander[i] + 1) / 2);
    }

    void Resonate() {
        Signal sum(signal_.size());
        for (const Vec3& resonance : layer_.Resonances) {
            const Signal band = Filtered(Biquad::Kind::BandPass, {&resonance.x, 1}, resonance.y);
            for (size_t i = 0; i < sum.size(); ++i) sum[i] += resonance.z * band[i];
        }
        signal_ = std::move(sum);
    }

    Signal Filtered(Biquad::Kind kind, std::span<const float> frequency, float q) const {
        constexpr size_t Block = 16;  // samples between two tunings of a filter that glides
        Biquad filter;
        // The last point of a glide is the right tuning for the run over the signal's end below.
        // With a single frequency it is also the only tuning there is.
        filter.Tune(kind, detune_ * frequency.back(), q);
        if (isPeriodic_) {
            // Up to one second from the end goes through first, and its output is dropped. The
            // filter then starts in the state it would have had if the loop had just come round.
            for (const float sample : std::span(signal_).last(std::min<size_t>(signal_.size(), SampleRate)))
                filter.Next(sample);
        }
        Signal out(signal_.size());
        for (size_t i = 0; i < out.size(); ++i) {
            if (frequency.size() > 1 && i % Block == 0)
                filter.Tune(kind, detune_ * GlideAt(frequency, ShareOf(i, out.size())), q);
            out[i] = filter.Next(signal_[i]);
        }
        return out;
    }

    void Envelop() {
        for (size_t i = 0; i < signal_.size(); ++i) {
            // `since` is 0 at the first sample and `left` at the last, so both ends are exactly 0.
            // An attack of 0.002 s reaches the full level after 96 samples.
            const float since = ShareOf(i, SampleRate), left = ShareOf(signal_.size() - 1 - i, SampleRate);
            signal_[i] *= std::min(since / layer_.Attack, 1.0f) * std::min(left / layer_.Release, 1.0f);
            // The exponent stops at 40, a factor of about 4e-18, before the numbers become
            // denormal.
            if (layer_.Decay) signal_[i] *= std::exp(-std::min(Fall60dB * since / *layer_.Decay, 40.0f));
        }
    }

    const SoundLayer& layer_;
    RandomGenerator& random_;
    bool isPeriodic_;
    float detune_;
    Signal signal_;
};

void Normalize(Signal& signal, float peak) {
    float most = 0;
    for (const float sample : signal) most = std::max(most, std::abs(sample));
    // A signal that is practically silent becomes exactly silent instead of being divided by next
    // to nothing.
    const float factor = most > 1e-9f ? peak / most : 0;
    for (float& sample : signal) sample *= factor;
}

// Saturation leaves a lopsided wave off centre, and the offsets of many voices would add up.
void RemoveOffset(Signal& signal) {
    const auto mean =
        static_cast<float>(std::accumulate(signal.begin(), signal.end(), 0.0) / static_cast<double>(signal.size()));
    for (float& sample : signal) sample -= mean;
}

// What reaches beyond the end of a loop comes at its beginning.
Signal RenderLayer(const SoundRecipe& recipe, const SoundLayer& layer, RandomGenerator random) {
    const int total = SampleCount(recipe);
    // In a loop, a layer with a length or a decay is a single event in each round. It gets an
    // envelope, and its tail wraps, instead of being tuned to the loop.
    const bool isPeriodic = recipe.Loop && !layer.Length && !layer.Decay;
    Signal sum(static_cast<size_t>(total));
    for (int copy = 0; copy < layer.Copies; ++copy) {
        const int start = ToSamples(layer.Start + layer.Scatter * random.NextFloat());
        const int room = recipe.Loop ? total : total - start;
        // In a loop of 2 s, a layer that starts at 1.5 s and lasts 1 s puts its last 24000 samples
        // at the beginning. Without a loop it is cut to 24000 samples, and since the strand is
        // rendered at that length its release still ends at 0.
        const int count = std::min(layer.Length ? ToSamples(*layer.Length) : room, room);
        if (count <= 0) continue;
        const Signal strand = Strand(layer, static_cast<size_t>(count), isPeriodic, random).Render();
        for (int i = 0; i < count; ++i) sum[(start + i) % total] += strand[i];
    }
    // Done after the copies are added, so more copies make a layer thicker but not louder.
    Normalize(sum, layer.Level);
    return sum;
}

}  // namespace

int SampleCount(const SoundRecipe& recipe) { return std::max(1, ToSamples(recipe.Seconds)); }

std::vector<float> Synthesize(const SoundRecipe& recipe) {
    Signal sum(static_cast<size_t>(SampleCount(recipe)));
    uint32_t seed = 0;
    for (const SoundLayer& layer : recipe.Layers) {
        // Each layer has a generator of its own, so a change within one layer leaves the noise of
        // the others as it was. Moving a layer in the list does change it.
        const Signal part = RenderLayer(recipe, layer, RandomGenerator::FromIndex(++seed));
        for (size_t i = 0; i < sum.size(); ++i) sum[i] += part[i];
    }
    if (recipe.Drive > 0) {
        // The peak going into `tanh` is `Drive`, whatever the levels of the layers add up to. With
        // 2, the peak becomes 0.96 and half the peak 0.76, so quiet parts gain on loud ones.
        Normalize(sum, recipe.Drive);
        for (float& sample : sum) sample = std::tanh(sample);
    }
    // Only for loops: taking the mean off any other sound would lift its ends away from 0. It
    // precedes the last scaling because it moves the peak.
    if (recipe.Loop) RemoveOffset(sum);
    Normalize(sum, Peak);
    return sum;
}

}  // namespace engine
