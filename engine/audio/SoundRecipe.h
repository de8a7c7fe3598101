#pragma once

#include "engine/base/Maths.h"

#include <optional>
#include <vector>

namespace engine {

inline constexpr int SampleRate = 48000;  // of clips and recordings

enum class Waveform : uint8_t { Sine, Saw, Square, Noise };

// One ingredient of a sound: a wave is shaped in time, then filtered. A list of frequencies is a glide, whose points are
// spread evenly over the layer's length.
struct SoundLayer {
    Waveform Wave = Waveform::Sine;
    float Level = 1;  // of its peak, among the layers
    std::vector<float> Frequency;

    float Start = 0;
    std::optional<float> Length;  // none: to the end of the sound
    float Attack = 0.002f;
    std::optional<float> Decay;  // seconds in which it falls by 60 dB
    float Release = 0.01f;

    // It is struck so many times a second, like the cylinders of an engine.
    std::vector<float> Beats;
    float BeatDecay = 1;         // beats in which a stroke falls by 60 dB
    std::vector<float> Accents;  // the levels of the strokes in turn

    // Slow random changes: how much, and how many times a second.
    Vec2 Waver{0, 0};    // of the frequency
    Vec2 Flutter{0, 0};  // of the level; above 1 there are pauses

    std::vector<Vec3> Resonances;  // band-pass filters side by side: frequency, Q, level
    std::vector<float> LowPass;
    std::optional<float> HighPass;

    int Copies = 1;
    float Spread = 0;   // each copy is higher or lower by up to this share
    float Scatter = 0;  // and starts later by up to this many seconds
};

struct SoundRecipe {
    float Seconds = 1;
    bool Loop = false;  // its end leads into its beginning
    float Drive = 0;    // soft saturation of the sum
    std::vector<SoundLayer> Layers;
};

int SampleCount(const SoundRecipe& recipe);
// Mono, the same in every run, and with its peak just below 1. What is no loop begins and ends at rest.
std::vector<float> Synthesize(const SoundRecipe& recipe);

}  // namespace engine
