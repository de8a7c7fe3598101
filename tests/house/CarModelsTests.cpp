#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"

#include <gtest/gtest.h>

#include <map>

namespace city {
namespace {

// Here, since the hulls of cars also have parts of other rooms than traffic.
TEST(CarModels, AllDriveInAGeneratedCityAndLoadWithoutAWord) {
    LogCapture log;
    CityRun city({.Roads = {.Columns = 4, .Rows = 4}, .Cars = 200, .LivingDistance = 1000});
    ASSERT_TRUE(city.Start());
    Query<const CarModelComponent, On<TrafficTag>> cars(city.Entities());
    std::map<int, int> models;
    cars.Each([&](const CarModelComponent& model) { ++models[model.Value]; });
    EXPECT_EQ(cars.Count(), 200);
    EXPECT_GE(models.size(), 8);
    EXPECT_GT(models[0], 5 * models[7]);
    EXPECT_EQ(log.Count(LogLevel::Error) + log.Count(LogLevel::Warning), 0);
}

}  // namespace
}  // namespace city
