#pragma once

#include "engine/audio/AudioPlayer.h"

#include <numbers>

namespace engine {

// Records what the peer's player plays, and measures it. Times are seconds since it was made.
class Heard {
public:
    enum Channel { Left, Right };

    Heard() {
        AudioPlayer::Current().OpenSink([this](auto more) { Samples.insert(Samples.end(), more.begin(), more.end()); });
    }
    ~Heard() { AudioPlayer::Current().CloseOutput(); }
    Heard(const Heard&) = delete;

    std::vector<int16_t> Samples;

    double Seconds() const { return static_cast<double>(Samples.size() / 2) / SampleRate; }
    double Peak() const {
        int most = 0;
        for (const int sample : Samples) most = std::max(most, std::abs(sample));
        return most / 32767.0;
    }
    // Root mean square.
    double Level(double from, double to, Channel channel = Left) const {
        double sum = 0;
        for (size_t i = At(from); i < At(to); ++i) sum += Sample(i, channel) * Sample(i, channel);
        return std::sqrt(sum / static_cast<double>(At(to) - At(from)));
    }
    // The greatest difference between two neighbouring samples.
    double LargestStep() const {
        int most = 0;
        for (size_t i = 2; i < Samples.size(); ++i) most = std::max(most, std::abs(Samples[i] - Samples[i - 2]));
        return most / 32767.0;
    }
    // The strongest of the whole frequencies in a range, by Goertzel's algorithm.
    int Tone(double from, double to, int lowest, int highest) const {
        std::pair<double, int> strongest;
        for (int frequency = lowest; frequency <= highest; ++frequency) {
            const double factor = 2 * std::cos(2 * std::numbers::pi * frequency / SampleRate);
            double last = 0, before = 0;
            for (size_t i = At(from); i < At(to); ++i)
                before = std::exchange(last, Sample(i, Left) + Sample(i, Right) + factor * last - before);
            strongest = std::max(strongest, {last * last + before * before - factor * last * before, frequency});
        }
        return strongest.second;
    }

private:
    size_t At(double seconds) const { return std::min(static_cast<size_t>(seconds * SampleRate), Samples.size() / 2); }
    double Sample(size_t i, Channel channel) const { return Samples[2 * i + channel] / 32767.0; }
};

}  // namespace engine
