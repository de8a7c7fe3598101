#include "city/core/SystemTable.h"
#include "city/run/CityRun.h"

#include <gtest/gtest.h>

namespace city {

// The order of the frame is said beside each system, so the tables that create them can be sorted at will.
TEST(SystemTables, DecideNothingByTheirOrder) {
    const auto scheduleOf = [](std::string_view scene, uint32_t shuffled) {
        ShuffledRows = shuffled;
        CityRun city(scene, [](CityPlan& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 3;
            plan.Cars = plan.People = 20;
        });
        EXPECT_TRUE(city.Start());
        ShuffledRows = 0;
        return World::Default().Schedule();
    };
    for (const std::string_view scene : {"Scenes/City", "Scenes/HybridCity", "Scenes/CityOnFoot", "Scenes/CityChase"}) {
        SCOPED_TRACE(scene);
        const std::string usual = scheduleOf(scene, 0);
        for (const uint32_t seed : {1, 2, 3}) EXPECT_EQ(scheduleOf(scene, seed), usual);
    }
}

}  // namespace city
