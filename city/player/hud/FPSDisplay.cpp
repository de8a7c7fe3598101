/*
 * Measures the frame rate and shows it on a small plate. FrameRates gathers frames into short
 * samples and counts each sample in a bucket by its rate, from which the means of the slowest
 * shares are taken without keeping the samples themselves. FPSDisplay feeds it the time once a
 * frame, writes the figures at a slower beat, and leaves out the time during which it was switched
 * off.
 */
#include "city/player/FPSDisplay.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(FPSDisplay) {}

SCREEN(FPSDisplay) {
    const ui::Box corner = screen.Corner(ui::Corner::TopLeft);
    const ui::Box plate = corner.Plate();
    self.currentFPSText = plate.Figure("Frames a second", "speed");
    self.avgFPSText = plate.Figure("Average");
    self.minFPSText = plate.Figure("Lowest");
    self.maxFSPText = plate.Figure("Highest");
    self.minOnePercFPSText = plate.Figure("Slowest 1 %");
    self.minZeroOnePercFPSText = plate.Figure("Slowest 0.1 %");
    self.resetButton = plate.Button("Count anew");
    self.fpsPanel = corner.Panel();
    self.fpsPanel->Owner().SetActive(false);
}

// The rates

int FrameRates::BucketOf(float rate) {
    // Buckets are tenths of a frame a second: 59.94 goes to 599. The clamp keeps the index inside
    // counts_.
    return static_cast<int>(std::clamp(Round(std::min(rate, Most) * 10), 0.0f, static_cast<float>(Buckets - 1)));
}

std::string FrameRates::TextOf(float rate) {
    const int tenths = BucketOf(rate);
    return fmt::format("{}.{}", tenths / 10, tenths % 10);
}

void FrameRates::Reset(double now) {
    *this = {};
    resetAt_ = sampledAt_ = frameAt_ = now;
}

void FrameRates::Resume(double now) {
    // Moves the start on by the length of the pause, so that Average leaves it out. Begun at 0,
    // last frame at 10 and resumed at 15, the count now starts at 5.
    resetAt_ += now - frameAt_;
    sampledAt_ = frameAt_ = now;
    // A half-gathered sample is dropped, as its frames lie before the pause.
    newFrames_ = 0;
}

void FrameRates::CountFrame(double now) {
    constexpr double SampleSeconds = 0.05;
    if (now == sampledAt_) return;  // the frame that began the count has ended before it
    ++frames_, ++newFrames_;
    frameAt_ = now;
    // At 16 ms a frame, three frames make 0.048 s and are too few. The fourth closes the sample
    // with 4 / 0.064 = 62.5.
    if (now - sampledAt_ <= SampleSeconds) return;
    Current = static_cast<float>(newFrames_ / (now - sampledAt_));
    Average = static_cast<float>(frames_ / (now - resetAt_));
    Lowest = std::min(Lowest, Current);
    Highest = std::max(Highest, Current);
    newFrames_ = 0;
    sampledAt_ = now;

    const int bucket = BucketOf(Current);
    lowestBucket_ = std::min(lowestBucket_, bucket);
    highestBucket_ = std::max(highestBucket_, bucket);
    ++counts_[static_cast<size_t>(bucket)];
    ++samples_;
    // Comes after the new sample was counted, since MeanOfSlowest needs one.
    LowestPercent = MeanOfSlowest(0.01);
    LowestPerMille = MeanOfSlowest(0.001);
}

// Of at least one sample.
float FrameRates::MeanOfSlowest(double share) const {
    // Of 500 samples, 1 % are 5, while 0.1 % rounds to 0 and is lifted to 1.
    const double wanted = std::max(1.0, std::nearbyint(samples_ * share));
    int64_t count = 0, sum = 0;
    // Buckets are taken whole, from the slowest up. If 5 are wanted and there are 3 at 30.0 and 4
    // at 31.0, all 7 go into the mean, 30.57.
    for (int bucket = lowestBucket_; bucket <= highestBucket_ && count < wanted; ++bucket) {
        const int found = counts_[static_cast<size_t>(bucket)];
        count += found;
        sum += int64_t{bucket} * found;
    }
    return count > 0 ? static_cast<float>(0.1 * static_cast<double>(sum) / static_cast<double>(count)) : 0;
}

// The display

void FPSDisplay::OnCreate() {
    resetButton->Clicked.Add(this, [this] { ResetCounter(); });
}

// Unscaled, so that the count goes on while the game's time stands still.
double FPSDisplay::Now() const { return GetStage().Time.Now().UnscaledElapsed + cut_; }

void FPSDisplay::Enable() {
    SetEnabled(true);
    fpsPanel->Show();
    cutTime_ = {};
    const double now = Now();
    // Only the first time starts from nothing. Later calls keep the figures and let Resume skip
    // the pause.
    if (!std::exchange(hasCounted_, true)) rates_.Reset(now);
    rates_.Resume(now);
    shownAt_ = now;
}

void FPSDisplay::Stop() { SetEnabled(false); }

void FPSDisplay::ResetCounter(bool enableAfterReset) {
    hasCounted_ = true;
    rates_.Reset(Now());
    if (enableAfterReset) Enable();
}

void FPSDisplay::ResetWithDelay(float delayDuration, bool enableAfterReset, std::function<bool()> waitCallback) {
    StartRoutine(ResetLater(delayDuration, enableAfterReset, std::move(waitCallback)));
}

// The arguments are taken by value because the routine outlives the call that started it.
Routine FPSDisplay::ResetLater(float delayDuration, bool enableAfterReset, std::function<bool()> waitCallback) {
    if (waitCallback) co_await While(waitCallback);
    if (delayDuration > 0) co_await Seconds(delayDuration);
    ResetCounter(enableAfterReset);
}

void FPSDisplay::OnFrame() {
    constexpr double ShowSeconds = 0.25;
    // Has to come before Now(), which adds cut_ to the time.
    cut_ += cutTime_.Next(GetStage().Time);
    const double now = Now();
    rates_.CountFrame(now);
    if (now - shownAt_ <= ShowSeconds) return;
    shownAt_ = now;
    ShowRates();
}

void FPSDisplay::ShowRates() const {
    // A rate of 0 means that no sample has been taken since the reset.
    const auto orNone = [](float rate) { return rate > 0 ? FrameRates::TextOf(rate) : "NaN"; };
    currentFPSText->text = FrameRates::TextOf(rates_.Current);
    avgFPSText->text = FrameRates::TextOf(rates_.Average);
    maxFSPText->text = FrameRates::TextOf(rates_.Highest);
    minFPSText->text = FrameRates::TextOf(rates_.Lowest);
    minOnePercFPSText->text = orNone(rates_.LowestPercent);
    minZeroOnePercFPSText->text = orNone(rates_.LowestPerMille);
}

}  // namespace city
