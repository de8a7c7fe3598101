#include "city/demos/race/VehicleCustomStress.h"
#include "city/player/FPSDisplay.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct Race {
    Race(int rows, int countPerRow) {
        World::CreateDefault();
        Stage.LoadScene("Scenes/CarRace");
        grid_.rows = rows;
        grid_.countPerRow = countPerRow;
        Stage.FindFirst<SpawnpointRuntimeAuthoring>()->InjectConfig(grid_);
        Loop.Frame();
    }
    ~Race() { World::DisposeDefault(); }

    EntityManager& Entities() { return World::Default().Entities(); }
    int Cars() { return Query<On<VehicleInputReader>>(Entities()).Count(); }
    Vec3 First() { return Entities().Get<LocalTransform>(Entities().SingleEntity<FirstRowVehicleTag>()).Position; }

    engine::Stage Stage;
    FrameLoop Loop{Stage};

private:
    VehicleCustomStressSpawnSettings grid_;
};

TEST(CarRace, StartsAnewWithTheSameNumberOfCars) {
    Race race(2, 20);
    int rounds = 0, longest = 0;
    Vec3 before = race.First();
    for (int frame = 0, began = 0; frame < 8000 && rounds < 5; ++frame) {
        race.Loop.Frame();
        ASSERT_EQ(race.Cars(), 40);
        const Vec3 first = race.First();
        EXPECT_NEAR(first.x, -50, 1) << "it has left its lane";
        if (first.z < before.z - 50) {
            ++rounds;
            longest = std::max(longest, frame - std::exchange(began, frame));
        }
        before = first;
    }
    EXPECT_EQ(rounds, 5);
    EXPECT_LT(longest, 1800) << "a race takes half a minute at most";
    const auto& rate = *race.Stage.FindFirst<FPSDisplay>();
    EXPECT_EQ(rate.maxFSPText->text, "60.0") << "the change-over is no frame";
    EXPECT_EQ(rate.avgFPSText->text, "60.0");
}

TEST(CarRace, HasTheCarsThatTheMenuAsksFor) {
    Race race(1, 7);
    EXPECT_EQ(race.Stage.FindFirst<VehicleCustomStressUI>()->countText->text, "7");
    EXPECT_EQ(race.Cars(), 7);
    EXPECT_TRUE(race.Entities().Has<LastRowVehicleTag>(race.Entities().SingleEntity<FirstRowVehicleTag>()));
}

}  // namespace
}  // namespace city
