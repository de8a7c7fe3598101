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
        {.Samples = 1, .ShadowPixels = 0, .SoftShadows = false, .Scale = 0.5f},
        {.Samples = 1, .ShadowPixels = 1024, .SoftShadows = false, .Scale = 0.75f},
        {.Samples = 2, .ShadowPixels = 2048, .SoftShadows = false},
        {},
        {.Samples = 4, .ShadowPixels = 4096},
    };
    return All[Valid(level)];
}

int DrawingQuality::Level() { return choice->Chosen.value_or(choice->Suggested); }
void DrawingQuality::SetLevel(int level) { choice->Chosen = Valid(level); }
std::optional<int> DrawingQuality::ChosenLevel() { return choice->Chosen; }
void DrawingQuality::SuggestLevel(int level) { choice->Suggested = Valid(level); }

}  // namespace engine
