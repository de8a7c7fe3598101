/*
 * Simulates five seconds of frames for many entity indices and checks that turns are neither
 * missed nor too frequent.
 */
#include "city/core/Turns.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Turns, ComeOnceAPeriodForEverybodyAtAnyFrameRate) {
    constexpr float Period = 0.1f, Seconds = 5;
    for (const float frame : {1 / 144.0f, 1 / 60.0f, 1 / 8.0f}) {
        for (Entity entity; entity.Index < 600; entity.Index += 7) {
            // Starting an hour in shows whether the turns stay regular at large times.
            FrameTime time{.Elapsed = 3600, .Delta = frame};
            double last = time.Elapsed;
            int count = 0;
            while ((time.Elapsed += static_cast<double>(frame)) < 3600 + Seconds) {
                // A turn can be late by at most the frame in which it falls due; the extra 1%
                // absorbs rounding.
                ASSERT_LE(time.Elapsed - last, Period + frame * 1.01f);
                if (Turns(time, Period).Include(entity)) last = time.Elapsed, ++count;
            }
            EXPECT_LE(count, 2 * Seconds / Period);
        }
    }
}

}  // namespace
}  // namespace city
