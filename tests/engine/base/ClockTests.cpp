#include "engine/base/Clock.h"
#include "engine/base/Curve.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

int StepsOf(FixedSteps& steps, const Clock& clock) {
    int count = 0;
    while (steps.Next(clock.Now().Elapsed, clock.FixedStep)) ++count;
    return count;
}

TEST(Clock, FixedStepsKeepPaceWithFrames) {
    Clock clock;
    FixedSteps steps;
    int total = 0;
    for (int frame = 0; frame < 600; ++frame) {
        clock.Advance(1 / 60.0f);
        total += StepsOf(steps, clock);
    }
    EXPECT_EQ(total, 500);
}

TEST(Clock, LongPausesAreLetGo) {
    Clock clock;
    FixedSteps steps;
    clock.Advance(60);
    EXPECT_EQ(StepsOf(steps, clock), steps.MostSteps);
    clock.Advance(0.02f);
    EXPECT_EQ(StepsOf(steps, clock), 1);
    clock.Scale = 0;
    clock.Advance(1);
    EXPECT_EQ(StepsOf(steps, clock), 0);
    EXPECT_EQ(clock.Now().Delta, 0);
}

TEST(Curve, GoesThroughItsKeysAndStaysLevelOutside) {
    const Curve line = Curve::Linear(1, 10, 3, 20);
    const std::pair<float, float> cases[] = {{0, 10}, {1, 10}, {1.5f, 12.5f}, {2, 15}, {3, 20}, {9, 20}};
    for (const auto& [time, value] : cases) EXPECT_FLOAT_EQ(line.Evaluate(time), value) << time;
    EXPECT_EQ(Curve().Evaluate(1), 0);
}

}  // namespace
}  // namespace engine
