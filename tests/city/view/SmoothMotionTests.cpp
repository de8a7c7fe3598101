/*
 * Drives a car at 15 m/s in fixed steps of 0.02 s and checks that its smoothed position moves
 * evenly at 30, 60 and 144 pictures a second.
 */
#include "city/view/SmoothMotion.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Steps come 50 times a second, pictures 60 or 144 times.
TEST(SmoothMotion, CarsGoAsFarInEachPicture) {
    constexpr float Step = 0.02f, Speed = 15;
    for (const double rate : {30.0, 60.0, 144.0}) {
        SmoothMotion motion;
        const auto seenAt = [&](Entity entity, const Vec3& position) {
            // Smooth() changes the place it is given, so it gets a copy and the car's true
            // position stays as it is.
            LocalToWorld at{.Position = position};
            motion.Smooth(entity, at);
            return at.Position;
        };
        FixedSteps steps;
        Vec3 car(0), last(0);
        for (int frame = 1; frame < 200; ++frame) {
            const double now = frame / rate;
            while (steps.Next(now, Step)) car.z += Speed * Step;
            if (frame < 10) continue;  // nobody looks yet
            motion.BeginFrame(now, Step);
            const Vec3 seen = seenAt({1, 1}, car);
            const double moved = static_cast<double>(seen.z - last.z);
            // At 144 pictures a second many see no step at all, yet each must show about 15 / 144
            // = 0.104 m.
            ASSERT_TRUE(frame < 20 || std::abs(moved - Speed / rate) < 0.003)
                << moved << " in frame " << frame << " at " << rate;
            last = seen;
        }
        EXPECT_EQ(seenAt({1, 2}, Zero), Zero) << "another car at the same index";
    }
}

}  // namespace
}  // namespace city
