#include "city/graph/RouteComponents.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/entities/World.h"
#include "tests/city/player/LeftCarScene.h"

#include <gtest/gtest.h>
#include <optional>
#include <set>

namespace city {

struct LeftCarSystem;

namespace {

struct Crossing {
    int Way, Street;  // that lead over it, and on
};

// The first one that a bus or a tram crosses so.
std::optional<Crossing> FindOnALine(EntityManager& entities, bool turns, bool isTram = false) {
    const PathGraph& graph = entities.Single<PathGraph>();
    std::optional<Crossing> found;
    Query<const TrafficFixedRouteComponent, On<TrafficTag>>(entities).Each(
        [&](Entity vehicle, const TrafficFixedRouteComponent& line) {
            if (entities.Has<TrafficRailMovementTag>(vehicle) != isTram) return;
            const auto route = entities.Get<const FixedRouteNodeElement>(line.RouteEntity);
            for (size_t i = 0; i + 1 < route.size() && !found; ++i) {
                const int way = route[i].PathKey, street = route[i + 1].PathKey;
                const PathData& crossing = graph.GetPathData(way);
                const auto headingAt = [&](float along) { return graph.GetPositionOnRoad(way, along).Direction; };
                const bool isTurn = Dot(headingAt(0), headingAt(crossing.PathLength)) < 0.5f;
                if (crossing.HasOption(PathOptions::EnterOfCrossroad) && isTurn == turns &&
                    graph.GetPathData(street).OncomingLane >= 0)
                    found = {way, street};
            }
        });
    return found;
}

struct CityWithBuses : LeftCarScene {
    explicit CityWithBuses(int lanes = 1)
        : LeftCarScene(WorldSimulationType::Pellow, [=](CityPlan& plan) {
              plan.Roads.Columns = plan.Roads.Rows = 5;
              plan.Roads.Lanes = lanes;
              plan.Cars = 60;
              plan.Transport.Buses = 6;
          }) {
        City.Run(5);  // the buses come
    }

    // After it has left that.
    bool ABusComesBackToItsLine() {
        std::set<int> elsewhere;
        bool isBack = false;
        for (int second = 0; second < 400 && !isBack; ++second) {
            City.Run(1);
            Query<const TrafficPathComponent, const TrafficFixedRouteLinkComponent, On<TrafficTag>>(Entities())
                .Each([&](Entity bus, const TrafficPathComponent& path, const TrafficFixedRouteLinkComponent& line) {
                    const auto route = Entities().Get<const FixedRouteNodeElement>(line.RouteEntity);
                    const bool isOnLine =
                        std::ranges::count(route, path.CurrentGlobalPathIndex, &FixedRouteNodeElement::PathKey) > 0;
                    if (!isOnLine) elsewhere.insert(bus.Index);
                    else isBack |= elsewhere.contains(bus.Index);
                });
        }
        return isBack;
    }
};

// They would wait before the crossing for good, since they keep to their route and there is no room behind it.
TEST(BusesAndPlayers, GetRoundACarThatWasLeftJustBehindACrossing) {
    for (const bool turns : {false, true}) {
        SCOPED_TRACE(turns);
        CityWithBuses scene;
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const auto crossing = FindOnALine(entities, turns);
        ASSERT_TRUE(crossing);
        const int street = crossing->Street;
        constexpr float Behind = 8;  // metres
        const PositionOnRoad at = graph.GetPositionOnRoad(street, Behind);
        scene.LeaveCar(at);
        scene.PutAt(scene.Beside(at, 11));
        std::set<int> behind;  // buses
        bool hasPassed = false;
        for (int second = 0; second < 240 && !hasPassed; ++second) {
            scene.City.Run(1);
            Query<const TrafficPathComponent, const TrafficDestinationComponent, On<TrafficFixedRouteTag>>(entities).Each(
                [&](Entity bus, const TrafficPathComponent& path, const TrafficDestinationComponent& to) {
                    const float driven = graph.GetPathData(street).PathLength - to.DistanceToEndOfPath;
                    if (path.CurrentGlobalPathIndex != street) behind.insert(bus.Index);
                    else hasPassed |= behind.contains(bus.Index) && driven > Behind + 10;
                });
        }
        EXPECT_TRUE(hasPassed);
        const TrafficFigures& figures = scene.Figures();
        EXPECT_EQ(figures.Overlaps + figures.RedLightRuns + figures.OffRoad, 0);
    }
}

// The street is laid in pieces there, and a bus is back in its lane only on the second one.
TEST(BusesAndPlayers, GetRoundACarThatWasLeftAtTheirStop) {
    CityWithBuses scene;
    EntityManager& entities = scene.Entities();
    const PathGraph& graph = scene.Graph;
    int before = -1, stop = -1, behind = -1;
    Query<const TrafficFixedRouteComponent, On<TrafficTag>, Absent<TrafficRailMovementTag>>(entities).Each(
        [&](const TrafficFixedRouteComponent& bus) {
            const auto route = entities.Get<const FixedRouteNodeElement>(bus.RouteEntity);
            for (size_t i = 1; i + 1 < route.size() && stop < 0; ++i) {
                const PathData& piece = graph.GetPathData(route[i].PathKey);
                if (piece.PathLength < 20 && piece.OncomingLane >= 0)
                    before = route[i - 1].PathKey, stop = route[i].PathKey, behind = route[i + 1].PathKey;
            }
        });
    ASSERT_GE(stop, 0);
    const PositionOnRoad at = graph.GetPositionOnRoad(stop, 10);
    scene.LeaveCar(at);
    scene.PutAt(scene.Beside(at, 11));
    std::set<int> waited, passed;  // buses
    for (int second = 0; second < 300 && passed.empty(); ++second) {
        scene.City.Run(1);
        Query<const TrafficPathComponent, On<TrafficFixedRouteTag>>(entities).Each(
            [&](Entity bus, const TrafficPathComponent& path) {
                if (path.CurrentGlobalPathIndex == before) waited.insert(bus.Index);
                if (path.CurrentGlobalPathIndex == behind && waited.contains(bus.Index)) passed.insert(bus.Index);
            });
    }
    EXPECT_FALSE(passed.empty());
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// There is no room to turn out, and the piece of the street on which they stand has just begun.
TEST(BusesAndPlayers, BackUpBeforeACarThatWasLeftTooNear) {
    CityWithBuses scene;
    EntityManager& entities = scene.Entities();
    Entity bus;
    const auto findBus = [&] {  // that has just come from one piece onto the next
        Query<const TrafficPathComponent, const LocalTransform, On<TrafficFixedRouteTag>>(entities).Each(
            [&](Entity one, const TrafficPathComponent& path, const LocalTransform& at) {
                const int own = path.CurrentGlobalPathIndex;
                const float along = scene.Graph.GetPathData(own).PathLength - scene.Graph.GetDistanceToEnd(own, at.Position);
                if (scene.Graph.FindPieceBefore(own) && scene.Graph.GetPathData(own).PathLength > 30 && along < 2) bus = one;
            });
        return bus;
    };
    for (int frame = 0; frame < 6000 && !findBus(); ++frame) scene.City.Run(0.05f);
    ASSERT_TRUE(bus);
    const float speed = scene.SetTopSpeed(bus, 0);
    entities.Edit<SpeedComponent>(bus).Value = 0;
    scene.City.Run(1);
    const LocalTransform at = entities.Get<LocalTransform>(bus);
    const PositionOnRoad place{at.Position + at.Forward() * 8.5f, at.Forward()};
    scene.LeaveCar(place);
    scene.PutAt(scene.Beside(place, 9));
    scene.SetTopSpeed(bus, speed);
    EXPECT_TRUE(scene.RunUntil(90, [&] { return scene.MetresPast(place, bus) > 10; }));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// A bus would stay before the crossing, and all others behind it.
TEST(BusesAndPlayers, ComeBackToTheirLineWhenACarWasLeftAcrossTheStreet) {
    CityWithBuses scene;
    EntityManager& entities = scene.Entities();
    World::Default().SwitchSystem<LeftCarSystem>(false);  // as if somebody looked at it
    const PathGraph& graph = scene.Graph;
    const auto crossing = FindOnALine(entities, /*turns=*/false);
    ASSERT_TRUE(crossing);
    const PositionOnRoad at = graph.GetPositionOnRoad(crossing->Street, 30);
    for (const float left : {0.2f, 5.0f}) scene.LeaveCar(at, {.Aside = -left, .Degrees = 90});
    scene.PutAt(scene.Beside(at, 11));
    EXPECT_TRUE(scene.ABusComesBackToItsLine());
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// A tram can't get round a car that was left, but those behind it can, and those beside it.
TEST(Trams, ArePassedWhenTheyWaitBehindACarThatWasLeft) {
    const struct {
        int Lanes;
        float Behind;                 // metres
        float Length = 0;             // of the one that passes; 0: a car's
        bool IsOnLaneBeside = false;  // with the tram beside it
        float Left = 0;               // metres to the left of the tram's lane
    } cases[] = {{1, 12}, {2, 14, 11.5f}, {2, 0, 8.4f, true, 2}};
    for (const auto& [lanes, behind, length, isOnLaneBeside, aside] : cases) {
        SCOPED_TRACE(fmt::format("{} lanes, {} m behind", lanes, behind));
        LeftCarScene scene(WorldSimulationType::Pellow, [&](CityPlan& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 4;
            plan.Roads.Lanes = lanes;
            plan.Cars = 20;
            plan.Transport.Trams = 2;
        });
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        constexpr float Ahead = 16;  // metres
        Entity tram;
        int street = -1;
        float along = 0;
        for (int second = 0; second < 120 && !tram; ++second) {
            scene.City.Run(1);
            Query<const TrafficPathComponent, const LocalToWorld, On<TrafficRailMovementTag>>(entities).Each(
                [&](Entity one, const TrafficPathComponent& path, const LocalToWorld& at) {
                    const int own = path.CurrentGlobalPathIndex;
                    const float toEnd = graph.GetDistanceToEnd(own, at.Position), length = graph.GetPathData(own).PathLength;
                    const bool isStreet = lanes == 1 ? graph.GetPathData(own).HasOncomingLane()
                                                     : !graph.GetParallelPaths(own).empty() && length > 80;
                    if (!isStreet || length - toEnd < behind + 6 || toEnd < Ahead) return;
                    tram = one, street = own, along = length - toEnd;
                });
        }
        ASSERT_TRUE(tram);
        const PositionOnRoad place = graph.GetPositionOnRoad(street, along + Ahead);
        scene.LeaveCar(place, {.Aside = -aside});
        scene.PutAt(scene.Beside(place, 9));
        scene.City.Run(8);  // the tram comes up to it
        along =
            graph.GetPathData(street).PathLength - graph.GetDistanceToEnd(street, entities.Get<LocalToWorld>(tram).Position);
        const int lane = isOnLaneBeside ? graph.GetParallelPaths(street).front() : street;
        const Entity car = scene.SendCar(lane, along - behind);
        if (length > 0) scene.MakeLong(car, length);
        EXPECT_TRUE(scene.RunUntil(120, [&] { return scene.MetresPast(place, car) > 5; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// The second one finds no room behind the crossing for as long as the first one stands there.
TEST(Trams, ThatWaitBeforeACrossingBehindOneThatWaitsForALeftCarArePassed) {
    LeftCarScene scene(WorldSimulationType::Pellow, [](CityPlan& plan) {
        plan.Roads.Columns = plan.Roads.Rows = 4;
        plan.Cars = 20;
        plan.Transport.Trams = 2;
    });
    scene.City.Run(5);  // they come
    EntityManager& entities = scene.Entities();
    const PathGraph& graph = scene.Graph;
    const auto crossing = FindOnALine(entities, /*turns=*/false, /*isTram=*/true);
    ASSERT_TRUE(crossing);
    const int before = graph.GetConnectedByPaths(crossing->Way).front();
    const PositionOnRoad place = graph.GetPositionOnRoad(crossing->Street, 25);
    scene.LeaveCar(place);
    scene.PutAt(scene.Beside(place, 9));
    const auto isTramStandingOn = [&](int street) {
        bool stands = false;
        Query<const TrafficPathComponent, const SpeedComponent, On<TrafficRailMovementTag>>(entities).Each(
            [&](const TrafficPathComponent& path, const SpeedComponent& speed) {
                stands |= path.CurrentGlobalPathIndex == street && speed.Value < 0.1f;
            });
        return stands;
    };
    const auto stand = [&] { return isTramStandingOn(crossing->Street) && isTramStandingOn(before); };
    ASSERT_TRUE(scene.RunUntil(400, stand));
    const Entity car = scene.SendCar(before, graph.GetPathData(before).PathLength - 30);
    EXPECT_TRUE(scene.RunUntil(180, [&] { return scene.PathOf(car) != before; }));
    EXPECT_TRUE(isTramStandingOn(before));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

}  // namespace
}  // namespace city
