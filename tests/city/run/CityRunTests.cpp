/*
 * Builds whole cities from values or scene files, starts them and checks that they repeat, that
 * bad input is refused or corrected, and that parts run by their number. The two parts registered
 * here write to a shared list, which a test must clear before it builds its city.
 */
#include "city/run/CityRun.h"

#include "city/core/GeneralSettings.h"
#include "city/ground/Components.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"
#include "engine/scene/Fields.h"

#include <gtest/gtest.h>

namespace city {
namespace {

std::vector<int> carsOfParts;

// The sign tells the parts apart. This one is declared first but has the higher number, so 7 cars
// must give 7, then -7.
CITY_PART(Second, 1000) { carsOfParts.push_back(-plan.Cars); }
CITY_PART(First, 999) { carsOfParts.push_back(plan.Cars); }

// Each call builds a fresh city, so equal hashes mean that nothing carries over from the run
// before.
uint64_t HashAfter(double seconds, const CityValues& plan) {
    CityRun city(plan);
    EXPECT_TRUE(city.Start());
    city.SetCullPoint({100, 0, 50});
    city.Run(seconds);
    return WorldHash::Of(city.Entities()).Total;
}

TEST(CityRun, AGeneratedCityStartsWithAllPartsAndRepeats) {
    LogCapture log;
    carsOfParts.clear();
    const CityValues plan{.Roads = {.Columns = 2, .Rows = 2}, .Cars = 7};
    const uint64_t hash = HashAfter(1, plan);
    // Checked before the second run, which adds two more entries to the list.
    EXPECT_EQ(carsOfParts, (std::vector{7, -7})) << "by their order, not by that of the files";
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
    EXPECT_EQ(HashAfter(1, plan), hash);
}

TEST(CityRun, DesignedRoadsTakeThePlaceOfGeneratedOnes) {
    CityRun city({.RoadsFile = "Scenes/SmallCity"});
    EXPECT_TRUE(city.SubScene().FindChild("Roads"));
    EXPECT_TRUE(city.Start());
    EXPECT_TRUE(city.Entities().HasSingle<CityLayoutReference>());
}

TEST(CityRun, RefusesACityThatCannotBeBuilt) {
    const LogCapture log;
    for (const char* roads : {"Scenes/Nowhere", "Scenes/City"}) EXPECT_THROW(CityRun({.RoadsFile = roads}), std::runtime_error);
    EXPECT_THROW(CityRun("Scenes/City", [](CityPlan& plan) { plan.settings = nullptr; }), std::runtime_error);
    EXPECT_THROW(CityRun("Scenes/Nowhere", {}), std::runtime_error);
    // A constructor that throws must not leave its world behind as the default one.
    EXPECT_FALSE(World::FindDefault());
}

TEST(CityPlan, AMenuCanShowEveryNumberAndSwitch) {
    using enum FieldType::Kind;
    for (const Field& field : TypeInfo::Of<CityPlan>().Fields())
        EXPECT_TRUE(field.Type->What != Optional && field.Type->What != Record) << field.Name;
}

TEST(CityPlan, NumbersOutOfRangeGiveTheNearestCity) {
    const LogCapture log;
    // Four values are out of range, and each gives one warning.
    CityRun city({.Roads = {.Columns = 0, .Rows = 1, .Lanes = 7, .StreetLength = 0}});
    EXPECT_EQ(log.Count(LogLevel::Warning), 4);
    EXPECT_TRUE(city.Builder()->Layout());
    EXPECT_TRUE(city.Start());
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

TEST(CityRun, OpensASceneThatIsNoCity) {
    CityRun run("Scenes/SmallCity", {});
    EXPECT_FALSE(run.Builder());
    EXPECT_TRUE(run.Start());
}

}  // namespace
}  // namespace city
