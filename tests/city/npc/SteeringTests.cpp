#include "city/npc/Steering.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Steering, LeadsRoundABenchThatStandsRightInTheWay) {
    constexpr float Step = 1 / 60.0f, Radius = 0.3f, Speed = 2;
    for (const float yaw : {0.0f, 30.0f, 90.0f}) {
        SCOPED_TRACE(yaw);
        const std::vector<StandingBench> all{{.Rotation = AngleAxis(yaw, Up), .Size{1.8f, 0.9f, 0.6f}}};
        const StandingBenches benches{.All = &all};
        Vec3 place(0, 0, -3);
        const Vec3 destination(0, 0, 3);
        float nearest = INFINITY;
        for (float time = 0; time < 6 && Distance(place, destination) > 0.1f; time += Step) {
            const Vec3 way = Normalized(destination - place) * Speed;
            place += WalkRoundBenches(benches, place, Radius, way, Step) * Step;
            nearest = std::min(nearest, Length(place));
        }
        EXPECT_LT(Distance(place, destination), 0.2f);
        EXPECT_GT(nearest, 0.5f);
    }
}

}  // namespace
}  // namespace city
