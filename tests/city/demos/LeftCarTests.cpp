#include "city/core/HybridEntity.h"
#include "city/graph/RouteComponents.h"
#include "city/player/PlayerSession.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/scene/Stage.h"
#include "tests/city/player/Thief.h"

#include <gtest/gtest.h>
#include <set>

namespace city {
namespace {

// They would wait before the crossing for good, since they keep to their route and there is no room behind it.
TEST(BusesAndPlayers, GetRoundACarThatWasLeftJustBehindACrossing) {
    for (const bool turns : {false, true}) {
        SCOPED_TRACE(turns);
        PlayerSession::Forget();
        Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 5;
            plan.Cars = 60;
            plan.Transport.Buses = 6;
        });
        thief.City.Run(5);  // the buses come
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        int street = -1;
        Query<const TrafficFixedRouteComponent, On<TrafficTag>, Absent<TrafficRailMovementTag>>(entities).Each(
            [&](const TrafficFixedRouteComponent& bus) {
                const auto route = entities.Get<const FixedRouteNodeElement>(bus.RouteEntity);
                for (size_t i = 0; i + 1 < route.size() && street < 0; ++i) {
                    const PathData &crossing = graph.GetPathData(route[i].PathKey),
                                   &next = graph.GetPathData(route[i + 1].PathKey);
                    const auto headingAt = [&](float along) {
                        return graph.GetPositionOnRoad(route[i].PathKey, along).Direction;
                    };
                    const bool isTurn = Dot(headingAt(0), headingAt(crossing.PathLength)) < 0.5f;
                    if (crossing.HasOption(PathOptions::EnterOfCrossroad) && isTurn == turns && next.OncomingLane >= 0)
                        street = route[i + 1].PathKey;
                }
            });
        ASSERT_GE(street, 0);
        constexpr float Behind = 8;  // metres
        const PositionOnRoad at = graph.GetPositionOnRoad(street, Behind);
        SceneObject* car = thief.City.Stage().FindFirst<PlayerCarSpawner>()->Spawn(
            0, {.At = RigidTransform{at.Position, LookRotation(at.Direction)}});
        entities.Remove<PlayerTag>(car->Get<IHybridEntityRef>()->RelatedEntity());  // nobody sits in it
        thief.PutAt(at.Position + Cross(Up, at.Direction) * 11.0f);
        std::set<int> behind;  // buses
        bool hasPassed = false;
        for (int second = 0; second < 240 && !hasPassed; ++second) {
            thief.City.Run(1);
            Query<const TrafficPathComponent, const TrafficDestinationComponent, On<TrafficFixedRouteTag>>(entities).Each(
                [&](Entity bus, const TrafficPathComponent& path, const TrafficDestinationComponent& to) {
                    const float driven = graph.GetPathData(street).PathLength - to.DistanceToEndOfPath;
                    if (path.CurrentGlobalPathIndex != street) behind.insert(bus.Index);
                    else hasPassed |= behind.contains(bus.Index) && driven > Behind + 10;
                });
        }
        EXPECT_TRUE(hasPassed);
        const TrafficFigures& figures = entities.Single<TrafficFigures>();
        EXPECT_EQ(figures.Overlaps + figures.RedLightRuns + figures.OffRoad, 0);
    }
}

}  // namespace
}  // namespace city
