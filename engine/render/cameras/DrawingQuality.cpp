/*
 * Holds the table of quality levels and moves the suggested level by how long pictures take. A
 * level that was chosen hides the suggestion and halts the measuring. DrawingPace sorts the time
 * of each picture into slow, fair or easy, and judges the sums once a round is full: it lowers
 * after one slow round, but rises only after enough calm ones.
 */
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
        {.Samples = 1, .ShadowPixels = 0, .SoftShadows = false, .CoarseSmoke = true, .Scale = 0.5f, .Coarseness = 2},
        {.Samples = 1, .ShadowPixels = 1024, .SoftShadows = false, .CoarseSmoke = true, .Scale = 0.75f, .Coarseness = 1.4f},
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

// The clamp keeps the suggestion from falling below 0: with 3 suggested, lowered = 5 counts as 3.
DrawingPace::DrawingPace(int lowered) : lowered_(std::clamp(lowered, 0, choice->Suggested)) {
    DrawingQuality::SuggestLevel(choice->Suggested - lowered_);
}

// A scene that loads has some long pictures, and another program may be busy for a few seconds. That is less than half a round.
bool DrawingPace::Add(double seconds) {
    constexpr double TooLong = 1.0 / 22, Hitch = 0.5, Round = 10;  // some displays show 24 pictures a second
    constexpr double NextLevelTakes = 2;                           // times as long, about
    if (DrawingQuality::ChosenLevel()) return false;
    // One long stall counts as half a second at most, so it can't make a round slow by itself.
    seconds = std::min(seconds, Hitch);
    (seconds > TooLong ? slow_ : seconds * NextLevelTakes > TooLong ? fair_ : easy_) += seconds;
    const double all = slow_ + fair_ + easy_;
    if (all < Round) return false;
    const bool isSlow = slow_ > all / 2 && DrawingQuality::Level() > 0;
    // Calm rounds must follow one another: one with 70 % easy time or less starts the count anew.
    calm_ = easy_ > all * 0.7 ? calm_ + all : 0;
    slow_ = fair_ = easy_ = 0;
    if (isSlow) {
        // Slow again after a rise: the next rise needs twice as much calm time.
        if (std::exchange(hasRisen_, false)) wait_ *= 2;  // so it doesn't go to and fro
        ++lowered_;
        DrawingQuality::SuggestLevel(DrawingQuality::Level() - 1);
    } else if (lowered_ > 0 && calm_ >= wait_) {
        --lowered_;
        calm_ = 0;
        hasRisen_ = true;
        DrawingQuality::SuggestLevel(DrawingQuality::Level() + 1);
    }
    return isSlow;
}

}  // namespace engine
