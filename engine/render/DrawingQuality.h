#pragma once

#include <optional>

namespace engine {

// How much a picture may cost.
struct DrawingQuality {
    int Samples = 4;          // per pixel: smooth borders
    int ShadowPixels = 2048;  // 0: no shadows
    bool SoftShadows = true;
    bool CoarseSmoke = false;  // smoke that fills the picture has a quarter of its pixels
    float Scale = 1;           // of a picture's width and height to those of the window
    float Coarseness = 1;      // how many 720ths of the picture's height a simpler mesh may be wrong by

    // From 0, the fastest, to 4, the most beautiful. Other numbers count as the nearer end.
    static constexpr int Levels = 5;
    static DrawingQuality OfLevel(int level);

    // The level of the current peer: the next picture has it. Until one is set, it is what suits the machine.
    static int Level();
    static void SetLevel(int level);
    static std::optional<int> ChosenLevel();
    static void SuggestLevel(int level);  // by the renderer, which knows the machine

    friend bool operator==(const DrawingQuality&, const DrawingQuality&) = default;
};

// Suggests a lower level once drawing has been too slow for some seconds, and the one before again when that would hold by now.
// A player's own choice stays.
class DrawingPace {
public:
    explicit DrawingPace(int lowered = 0);  // as an earlier run ended

    // After each frame, with the seconds that its picture took. True when the level has just been lowered.
    bool Add(double seconds);
    int Lowered() const { return lowered_; }  // by so many levels, from the one that suits the machine

private:
    double slow_ = 0, fair_ = 0, easy_ = 0;  // seconds that such pictures took
    int lowered_ = 0;
    double calm_ = 0, wait_ = 20;  // seconds of easy pictures, and how many it takes to go up again
    bool hasRisen_ = false;
};

}  // namespace engine
