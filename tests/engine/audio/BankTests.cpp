/*
 * Checks the synthesized sounds for silence, clipping and clicks. One test reads each sound asset
 * on disk, one makes loops whose rates do not fit their length, one gives recipes that can make no
 * sound. A click at the seam is found by comparing the bend there with the sharpest bend elsewhere
 * in the same wave.
 */
#include "engine/audio/AudioEvent.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace engine {
namespace {

float Peak(std::span<const float> samples) {
    // max() gives the sample itself, which may be negative, hence the outer abs. There must be at
    // least one sample.
    return std::abs(std::ranges::max(samples, {}, [](float s) { return std::abs(s); }));
}

// How sharply the wave bends at a sample, with its end joined to its beginning.
float Bend(std::span<const float> samples, size_t at) {
    const size_t count = samples.size();
    // Adding count before taking 1 keeps the unsigned index from wrapping below zero at the first
    // sample.
    return std::abs(samples[(at + count - 1) % count] - 2 * samples[at] + samples[(at + 1) % count]);
}

void ExpectSmoothSeam(std::span<const float> samples) {
    float sharpest = 0;
    for (size_t i = 1; i + 1 < samples.size(); ++i) sharpest = std::max(sharpest, Bend(samples, i));
    EXPECT_LE(std::max(Bend(samples, 0), Bend(samples, samples.size() - 1)), sharpest);
}

TEST(Bank, NoSoundIsSilentOrJumpsAtItsEnds) {
    const Stage stage;
    int sounds = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(Assets::Root() + "/Sounds")) {
        if (entry.path().extension() != ".asset") continue;
        SCOPED_TRACE(entry.path());
        const auto* clip =
            Assets::Load<AudioClip>(entry.path().lexically_relative(Assets::Root()).replace_extension().string());
        ASSERT_TRUE(clip);
        const std::span<const float> samples = clip->Data()->Samples();
        double energy = 0;
        for (const float sample : samples) energy += sample * sample;
        EXPECT_GT(std::sqrt(energy / static_cast<double>(samples.size())), 0.03);
        EXPECT_LT(Peak(samples), 1);
        ExpectSmoothSeam(samples);
        // A sound that does not loop has to begin and end at exactly 0, or it would click.
        EXPECT_TRUE(clip->Loop || Peak(std::array{samples.front(), samples.back()}) == 0);
        ++sounds;
    }
    // Guards against passing because the folder was nearly empty.
    EXPECT_GE(sounds, 14);
}

TEST(Bank, ALoopClosesWhateverItsRatesAre) {
    // In 0.53 s a tone of 101.3 Hz makes about 53.7 waves, so unadjusted it would not meet its own
    // beginning.
    const SoundLayer layers[] = {
        {.Frequency = {101.3f}},
        {.Frequency = {77.7f}, .Start = 0.1f, .Waver = {0.2f, 7}, .Flutter = {0.5f, 3}},
        {.Wave = Waveform::Square, .Frequency = {33.3f}, .Resonances = {{90, 20, 1}}, .LowPass = {200}},
        {.Frequency = {60}, .Beats = {7.7f}, .Accents = {1, 0.5f, 0.2f}, .LowPass = {100}},
        {.Frequency = {150}, .Start = 0.4f, .Length = 0.3f},
    };
    for (const SoundLayer& layer : layers) {
        SCOPED_TRACE(&layer - layers);
        ExpectSmoothSeam(Synthesize({.Seconds = 0.53f, .Loop = true, .Layers = {layer}}));
    }
}

TEST(Bank, ARecipeThatMakesNoSenseIsSilent) {
    // No frequency, a start long after the end, and noise through a resonance of zeros.
    const SoundLayer layers[] = {{}, {.Frequency = {100}, .Start = 5}, {.Wave = Waveform::Noise, .Resonances = {{0, 0, 0}}}};
    for (const SoundLayer& layer : layers) EXPECT_EQ(Peak(Synthesize({.Seconds = 0.1f, .Drive = 2, .Layers = {layer}})), 0);
}

}  // namespace
}  // namespace engine
