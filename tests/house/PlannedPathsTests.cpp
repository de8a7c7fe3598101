/*
 * Tests the navigation mesh that a running city builds around its cull point, and the people who
 * plan their ways on it. PlanEveryLeg sets up plan and settings before the scene starts. One test
 * asks for points near a door while the cull point is there and after it has moved away, the other
 * compares whole runs on different numbers of threads.
 */
#include "city/ground/CityLayout.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficSettings.h"
#include "city/vehicles/NavMeshObstacleAuthoring.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/WorldHash.h"
#include "engine/navigation/Components.h"
#include "engine/navigation/Navigation.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// People plan every leg of their way, near a cull point that sees 40 m.
void PlanEveryLeg(CityPlan& plan) {
    // Assigning to the base part replaces all city values, so those not named here go back to
    // their defaults, while the rest of the plan stays as it is.
    static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 60, .People = 150, .VisibleDistance = 40};
    auto& people = *Assets::Load<PedestrianSettingsConfig>("City/PedestrianSettings");
    people.obstacleAvoidanceType = ObstacleAvoidanceType::CalcNavPath;
    people.pedestrianNavigationType = NpcNavigationType::Persist;
    Assets::Load<TrafficCarSettingsConfig>("City/TrafficCarSettings")->HasNavMeshObstacle = true;
}

TEST(PlanningCity, TheMeshHasStreetsAndHousesAndGoesWithTheCullPoint) {
    CityRun city(CityRun::DefaultScene, PlanEveryLeg);
    ASSERT_TRUE(city.Start());
    const CityLayout& layout = *city.Builder()->Layout();
    // Any house will do, so the first block that has one is taken.
    const auto block = std::ranges::find_if(layout.Blocks, [](const BlockLayout& one) { return !one.Houses.empty(); });
    const Door door = block->Houses.front().Door;
    const auto isOn = [](NavArea area, const Vec3& point) {
        return Navigation::NearestPoint(point, 0.3f, {.Areas = MaskOf(area)}).has_value();
    };
    city.SetCullPoint(door.Position);
    city.Run(1.5);
    // One step out of the door is pavement. Two steps in is inside the house, where there must be
    // no mesh of any kind within 1 m.
    EXPECT_TRUE(isOn(NavArea::Pedestrians, door.Position + door.Outward));
    EXPECT_FALSE(Navigation::NearestPoint(door.Position - door.Outward * 2.0f, 1));
    EXPECT_TRUE(Navigation::NearestPoint(door.Position, 12, {.Areas = MaskOf(NavArea::Road)}));

    // 150 m away is far beyond the 40 m that are seen, so the mesh around the door has to go.
    city.SetCullPoint(door.Position + Right * 150.0f);
    city.Run(0.1);
    EXPECT_FALSE(Navigation::NearestPoint(door.Position, 20));
}

TEST(PlanningCity, StandingCarsCutHolesAndPeoplePlanAlikeOnAnyNumberOfThreads) {
    // The workers are shared by the whole program, so their number is put back at the end.
    const int before = Workers::Shared().Count();
    std::vector<uint64_t> hashes;
    for (const int threads : {1, 3}) {
        Workers::Shared().SetCount(threads);
        CityRun city(CityRun::DefaultScene, PlanEveryLeg);
        ASSERT_TRUE(city.Start());
        city.SetCullPoint(city.Builder()->Sights().Crossing);
        Query<const LocalTransform, Off<NavMeshObstacleLoadTag>> cars(city.Entities());
        int holes = 0, plans = 0;
        for (int second = 0; second < 20; ++second) {
            city.Run(1, 0.05f);
            // A car counts as standing in a hole when there is no mesh within 1 m of it. The first
            // three seconds are left out, to let mesh and obstacles settle.
            cars.Each([&](const LocalTransform& at) { holes += second > 2 && !Navigation::NearestPoint(at.Position, 1); });
            // A sum over the seconds: somebody who has a plan in three of them counts three times.
            plans += Query<On<NavPlannedTag>, Off<NavPathFailedTag>>(city.Entities()).Count();
        }
        EXPECT_GT(holes, 0);
        EXPECT_GT(plans, 20);
        hashes.push_back(WorldHash::Of(city.Entities()).Total);
    }
    Workers::Shared().SetCount(before);
    // One hash from the run with one thread, one from the run with three.
    EXPECT_EQ(hashes[0], hashes[1]);
}

}  // namespace
}  // namespace city
