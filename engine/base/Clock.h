#pragma once

#include <cstdint>
#include <memory>

namespace engine {

struct Date;

// The time of one frame. It stands still until the next frame begins.
struct FrameTime {
    uint64_t Frame = 0;
    double Elapsed = 0;  // seconds of game time since the start; stops when the scale is 0
    float Delta = 0;     // seconds of game time since the last frame
    double UnscaledElapsed = 0;
    float UnscaledDelta = 0;
};

// The clock of the game. Real time feeds it in a player's window, a test feeds it frame by frame.
class Clock {
public:
    float Scale = 1;
    float FixedStep = 0.02f;       // seconds of game time per physics step
    float LongestFrame = 0.3333f;  // a longer pause (a breakpoint, a loading disk) counts as this much

    void Advance(float realSeconds);
    const FrameTime& Now() const { return now_; }

    // The machine's date and time, until a test sets one. That one stands still.
    Date DateNow() const;
    void SetDate(const Date& date);

private:
    FrameTime now_;
    std::shared_ptr<const Date> date_;
};

// A fixed-timestep accumulator: says how many steps a frame owes, and the time of each. A frame runs at most `MostSteps`; the
// time beyond them is dropped.
class FixedSteps {
public:
    explicit FixedSteps(double start = 0) : elapsed_(start) {}

    int MostSteps = 8;

    // Calls for each owed step: while (steps.Next(now, step)) { ... }
    bool Next(double now, float step);
    double Elapsed() const { return elapsed_; }  // of the step that runs

private:
    double elapsed_;
    int taken_ = 0;
};

}  // namespace engine
