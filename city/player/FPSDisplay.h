#pragma once

#include "city/City.h"
#include "engine/base/CutTime.h"
#include "engine/scene/SceneObject.h"

#include <array>
#include <functional>

namespace engine::ui {
class Button;
class Label;
class Panel;
}  // namespace engine::ui

namespace city {

// Frame rates since the last reset. It keeps how often each tenth of a frame a second occurred, and no list that grows.
class FrameRates {
public:
    float Current = 0, Average = 0, Lowest = Most, Highest = 0;
    float LowestPercent = 0, LowestPerMille = 0;  // the mean of the slowest samples; 0: none yet

    void Reset(double now);
    void Resume(double now);  // the time since the last frame does not count
    void CountFrame(double now);

    static std::string TextOf(float rate);

private:
    static constexpr int Buckets = 10000;
    static constexpr float Most = 999.9f;
    static int BucketOf(float rate);
    float MeanOfSlowest(double share) const;

    double resetAt_ = 0, sampledAt_ = 0, frameAt_ = 0;
    int frames_ = 0, newFrames_ = 0, samples_ = 0;
    int lowestBucket_ = Buckets, highestBucket_ = 0;  // that are in use
    std::array<int, Buckets> counts_{};
};

// Shows them in a corner while it is on.
class FPSDisplay : public Component {
public:
    Ref<ui::Panel> fpsPanel;
    Ref<ui::Label> currentFPSText, avgFPSText, maxFSPText, minFPSText, minOnePercFPSText, minZeroOnePercFPSText;
    Ref<ui::Button> resetButton;

    void Enable();
    void Stop();  // what it shows stays
    void ResetCounter(bool enableAfterReset = false);
    // Waits while the condition holds, if there is one, and then so many seconds.
    void ResetWithDelay(float delayDuration, bool enableAfterReset = false, std::function<bool()> waitCallback = {});

    void OnCreate() override;
    void OnEnable() override { Enable(); }
    void OnFrame() override;

private:
    Routine ResetLater(float delayDuration, bool enableAfterReset, std::function<bool()> waitCallback);
    void ShowRates() const;
    double Now() const;

    FrameRates rates_;
    CutTime cutTime_;
    double cut_ = 0;  // seconds so far
    bool hasCounted_ = false;
    double shownAt_ = 0;
};

}  // namespace city
