#include "engine/render/DrawingQuality.h"

#include "engine/base/Peer.h"

#include <algorithm>

namespace engine {

namespace {

struct Choice {
    std::optional<int> Chosen;
    int Suggested = 3;
};
PerPeer<Choice> choice;

int Valid(int level) { return std::clamp(level, 0, DrawingQuality::Levels - 1); }

}  // namespace

DrawingQuality DrawingQuality::OfLevel(int level) {
    constexpr DrawingQuality All[Levels] = {
        {.Samples = 1, .ShadowPixels = 0, .SoftShadows = false, .Scale = 0.5f, .Coarseness = 3},
        {.Samples = 1, .ShadowPixels = 1024, .SoftShadows = false, .Scale = 0.75f, .Coarseness = 1.4f},
        {.Samples = 2, .ShadowPixels = 2048, .SoftShadows = false, .Coarseness = 0.5f},
        {.Coarseness = 0.5f},
        {.Samples = 4, .ShadowPixels = 4096, .Coarseness = 0.5f},
    };
    return All[Valid(level)];
}

int DrawingQuality::Level() { return choice->Chosen.value_or(choice->Suggested); }
void DrawingQuality::SetLevel(int level) { choice->Chosen = Valid(level); }
std::optional<int> DrawingQuality::ChosenLevel() { return choice->Chosen; }
void DrawingQuality::SuggestLevel(int level) { choice->Suggested = Valid(level); }

// A scene that loads has some long frames, which don't count.
bool DrawingPace::Add(double seconds) {
    constexpr double TooLong = 1.0 / 24, Hitch = 0.5, Patience = 5;
    if (DrawingQuality::ChosenLevel() || seconds > Hitch) return false;
    (seconds > TooLong ? slow_ : fast_) += seconds;
    if (slow_ + fast_ < Patience) return false;
    const bool isSlow = slow_ > fast_ && DrawingQuality::Level() > 0;
    slow_ = fast_ = 0;
    if (isSlow) DrawingQuality::SuggestLevel(DrawingQuality::Level() - 1);
    return isSlow;
}

}  // namespace engine
