#include "city/road/RoadParent.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <gtest/gtest.h>

namespace city {
namespace {

constexpr float Slope = 4;  // degrees
bool isTilted = false;
CITY_ROADS_PART(Hillside, 900) {
    if (isTilted) city.Roads().Owner().SetRotation(AngleAxis(-Slope, Right));
}

TEST(SlopedRoads, CarryTheirCarsInBothWorlds) {
    isTilted = true;
    for (const char* scene : {"Scenes/City", "Scenes/HybridCity"}) {
        SCOPED_TRACE(scene);
        CityRun city(scene, [](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 2, .Rows = 2}, .Cars = 20, .VisibleDistance = 300};
        });
        ASSERT_TRUE(city.Start());
        city.Run(20);
        Query<On<TrafficTag>, const LocalTransform> cars(city.Entities());
        EXPECT_GT(cars.Count(), 15);
        cars.Each([](const LocalTransform& at) {
            EXPECT_NEAR(at.Position.y, at.Position.z * std::tan(Slope * DegreesToRadians), 0.6f) << "at " << at.Position.x;
        });
    }
    isTilted = false;
}

}  // namespace
}  // namespace city
