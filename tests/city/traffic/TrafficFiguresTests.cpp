#include "city/run/CityRun.h"
#include "engine/base/Workers.h"
#include "engine/entities/WorldHash.h"
#include "tests/city/traffic/TestCity.h"

#include <gtest/gtest.h>

namespace city {

struct TrafficLightStateSystem;
struct TrafficObstacleSystem;

namespace {

struct Sample {
    const char* Name;
    CityValues Plan;
    float FramesPerSecond;
    float CullPointSpeed = 0;  // m/s, in a circle

    friend void PrintTo(const Sample& sample, std::ostream* out) { *out << sample.Name; }
};

class SoundTraffic : public testing::TestWithParam<Sample> {
protected:
    ~SoundTraffic() override { Workers::Shared().SetCount(threads_); }

    // Longer than a car must stand to count as stuck. Gives the hash.
    static uint64_t Run(const Sample& sample, int threads) {
        constexpr float Seconds = 220, Radius = 150;
        Workers::Shared().SetCount(threads);
        CityRun city(sample.Plan);
        EXPECT_TRUE(city.Start());
        World::Default().CreateSystem<TrafficFiguresSystem>();
        for (float time = 0; time < Seconds; time += 1 / sample.FramesPerSecond) {
            const float angle = time * sample.CullPointSpeed / Radius;
            city.SetCullPoint(Vec3(std::sin(angle), 0, 1 - std::cos(angle)) * Radius);
            city.Frame(1 / sample.FramesPerSecond);
        }
        const TrafficFigures& figures = city.Entities().Single<TrafficFigures>();
        EXPECT_EQ(figures.Overlaps, 0);
        EXPECT_EQ(figures.RedLightRuns, 0);
        EXPECT_EQ(figures.Stuck, 0);
        EXPECT_EQ(figures.RemovedStuck, 0);
        EXPECT_EQ(figures.NotANumber, 0);
        EXPECT_EQ(figures.OffRoad, 0);
        if (sample.Plan.Bodies.Value != CarBodies::Sprung) {
            EXPECT_LE(figures.HardestBraking, 8.01f);
        }
        EXPECT_GT(figures.DistanceKm, 10);
        return WorldHash::Of(city.Entities()).Total;
    }

private:
    const int threads_ = Workers::Shared().Count();
};

TEST_P(SoundTraffic, NothingIsCountedWithAnyNumberOfThreads) { EXPECT_EQ(Run(GetParam(), 1), Run(GetParam(), 3)); }

const Sample samples[] = {
    {"LargerThanItLives",
     {.Roads = {.Columns = 5, .Rows = 5, .StreetLength = 150}, .Cars = 50, .LivingDistance = 200, .VisibleDistance = 60},
     15,
     10},
    {"FullStreets", {.Roads = {.Columns = 3, .Rows = 3, .StreetLength = 60}, .Cars = 1000}, 15},
    {"FullRingsWithoutExits", {.Roads = {.Columns = 3, .Rows = 3, .Lanes = 3, .StreetLength = 20}, .Cars = 900, .Seed = 4}, 10},
    {"TenFramesASecond", {.Roads = {.Columns = 3, .Rows = 3, .Lanes = 3, .StreetLength = 60}, .Cars = 100}, 10},
    {"ASlowMachine", {.Roads = {.Columns = 3, .Rows = 3, .Lanes = 2, .StreetLength = 60}, .Cars = 100}, 4},
    {"SprungCars",
     {.Roads = {.Columns = 3, .Rows = 3, .Lanes = 2, .StreetLength = 60}, .Cars = 60, .Bodies = CarBodies::Sprung},
     25,
     10},
};
INSTANTIATE_TEST_SUITE_P(Cities, SoundTraffic, testing::ValuesIn(samples));

// Two cars come to a red light.
TEST(TrafficFigures, EachCountRisesWhenItsRuleIsOff) {
    using Cars = std::array<Entity, 2>;
    const struct {
        int TrafficFigures::*Count;
        float Seconds;
        std::function<void(TestCity&, Cars)> Break;
    } cases[] = {
        {&TrafficFigures::Overlaps, 20, [](TestCity& city, Cars) { city.World.SwitchSystem<TrafficObstacleSystem>(false); }},
        {&TrafficFigures::RedLightRuns, 20,
         [](TestCity& city, Cars) { city.World.SwitchSystem<TrafficLightStateSystem>(false); }},
        {&TrafficFigures::Stuck, 182,
         [](TestCity& city, Cars cars) { city.Entities.Edit<TrafficSettingsComponent>(cars[1]).MaxSpeed = 0.02f; }},
        {&TrafficFigures::RemovedStuck, 40,
         [](TestCity& city, Cars) {
             city.Config<TrafficAntistuckConfigReference>(TrafficAntistuckConfig{.ObstacleStuckTime = 5});
         }},
        {&TrafficFigures::NotANumber, 1,
         [](TestCity& city, Cars cars) { city.Entities.Edit<LocalTransform>(cars[0]).Rotation.w = NAN; }},
    };
    for (const auto& [count, seconds, breakRule] : cases) {
        for (const bool isBroken : {false, true}) {
            TestCity city(8);
            const int before = city.Roads.Path({{0, 0, 0}, {0, 0, 100}}), behind = city.Roads.Path({{0, 0, 100}, {0, 0, 200}});
            city.Roads.Build();
            // It is the connection's own: the lane has none.
            const Entity light = city.Entities.Create(LightHandlerComponent{.State = LightState::Red});
            city.Entities.Buffer<PathConnectionElement>(city.Roads.Lane(behind))[0].CustomLightEntity = light;
            const Cars cars{city.Car(before, 40), city.Car(before, 10)};
            if (isBroken) breakRule(city, cars);
            city.Run(seconds, 10);
            EXPECT_EQ(city.Figures().*count > 0, isBroken) << "after " << seconds << " s";
        }
    }
}

// Such as one that drives round a lorry there.
TEST(TrafficFigures, ACarThatSwingsRoundBehindALightHasNotRunIt) {
    TestCity city;
    city.Roads.Path({{0, 0, 0}, {0, 0, 100}});
    const int behind = city.Roads.Path({{0, 0, 100}, {0, 0, 200}});
    city.Roads.Build();
    city.Roads.Light(behind, LightState::Red);
    const Entity car = city.Car(behind, 6);
    for (const float degrees : {100, 80}) {
        city.Entities.Edit<LocalTransform>(car).Rotation = AngleAxis(degrees, Up);
        city.Run(0.02f);
    }
    EXPECT_EQ(city.Figures().RedLightRuns, 0);
}

}  // namespace
}  // namespace city
