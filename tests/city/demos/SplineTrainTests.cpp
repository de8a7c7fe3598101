#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/demos/rail/CustomTrain.h"
#include "city/run/CityRun.h"
#include "city/transport/Components.h"
#include "city/transport/TrainAuthorings.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(SplineTrain, StopsForPassengersAndGoesOn) {
    CityRun city("Scenes/SplineTrain", {});
    ASSERT_TRUE(city.Start());
    const auto& train = *city.Stage().FindFirst<CustomTrainController>();
    const Entity head = train.HybridEntityRef->RelatedEntity();
    int stops = 0, changes = 0;
    std::vector<int> free;
    constexpr int Enough = 180;  // seconds: it waits for passengers who are on their way
    for (int second = 0; second < Enough; ++second) {
        city.Run(1, /*frame=*/0.05f);
        std::vector<int> now;
        for (const TrafficWagonElement& wagon : city.Entities().TryGet<TrafficWagonElement>(head))
            now.push_back(city.Entities().Get<CarCapacityComponent>(wagon.Entity).AvailableCapacity);
        changes += now != std::exchange(free, now);
        const bool stands = train.locomotiveEngine->Speed == 0;
        if (stands && stops % 2 == 0) {
            ++stops;
            const auto stations = city.Stage().FindAll<TrainStation>();
            EXPECT_TRUE(std::ranges::any_of(stations, [&](const TrainStation* station) {
                const Vec3 platform = station->trainStationNode.GetPosition();
                return Distance(Flat(platform), Flat(train.Owner().Position())) < 3;
            })) << "it stops beside the platform";
        }
        if (!stands && stops % 2 == 1) ++stops;
    }
    EXPECT_EQ((stops + 1) / 2, 2);
    EXPECT_GT(changes, 3) << "people get in and out";
}

TEST(SplineTrain, KeepsItsGapsOnASplineThatIsTurned) {
    World::CreateDefault();
    {
        Stage stage;
        FrameLoop loop(stage);
        auto& spline = stage.Create("Spline").Add<SplineContainer>();
        spline.knots = {{0, 0, 0}, {0, 0, 60}, {40, 0, 80}, {60, 0, 20}};
        const float length = spline.Length();
        spline.knots.push_back({30, 0, -10});
        EXPECT_GT(spline.Length(), length);
        spline.Owner().SetPositionAndRotation({100, 0, 50}, AngleAxis(130, Up));

        const auto makeCar = [&](const char* name) -> SceneObject& {
            SceneObject& car = stage.Create(name);
            car.Add<BoxCollider>().SetSize({2, 2, 5});
            car.Add<RigidBody>().SetKinematic(true);
            car.Add<HybridEntityRuntimeAuthoring>();
            car.Add<TrainWagonController>();
            return car;
        };
        SceneObject &wagon = makeCar("Wagon"), &head = makeCar("Head");
        head.SetActive(false);
        auto& parts = head.Add<TrainRuntimeAuthoring>();
        parts.wagons = {wagon.Add<TrainWagonRuntimeAuthoring>()};
        auto& engine = head.Add<LocomotiveEngine>();
        engine.maxSpeed = engine.acceleration = 100;
        engine.throttle = 1;
        auto& train = head.Add<CustomTrainController>();
        train.splineContainer = spline;
        train.trainRuntimeAuthoring = parts;
        train.locomotiveEngine = engine;
        head.SetActive(true);
        train.PlaceTrain();

        const auto gap = [&] {
            const double way =
                head.Get<TrainWagonController>()->SplinePosition() - wagon.Get<TrainWagonController>()->SplinePosition();
            return (way - std::floor(way)) * static_cast<double>(spline.Length());
        };
        EXPECT_NEAR(gap(), 5.5, 0.001);
        const int rounds = 100, frames = static_cast<int>(static_cast<float>(rounds) * spline.Length() / 100 * 50);
        for (int i = 0; i < frames; ++i) {
            loop.Frame(0.02f);
            const Vec3 place = head.Position();
            ASSERT_LT(Distance(place, spline.Evaluate(spline.Nearest(place)).Position), 0.05f);
        }
        EXPECT_NEAR(gap(), 5.5, 0.001);
    }
    World::DisposeDefault();
}

}  // namespace
}  // namespace city
