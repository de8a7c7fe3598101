#include "city/npc/ChasingCar.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "city/traffic/obstacles/TrafficObstacles.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/entities/World.h"
#include "engine/render/SceneCamera.h"
#include "tests/city/player/LeftCarScene.h"
#include "tests/city/traffic/TestLights.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

namespace city {

struct LeftCarSystem;

namespace {

// Null: there is none.
Entity LightAtEndOf(LeftCarScene& scene, int path) {
    EntityManager& entities = scene.Entities();
    return TrafficLights::FindLight(entities, entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(path), {});
}

bool IsRedAtEndOf(LeftCarScene& scene, int path) {
    return scene.Entities().Get<LightHandlerComponent>(LightAtEndOf(scene, path)).State == LightState::Red;
}

int FindStreetWithLight(LeftCarScene& scene) {
    return scene.FindPath([&](int path) {
        const PathData& data = scene.Graph.GetPathData(path);
        return data.HasOncomingLane() && data.PathLength > 80 && LightAtEndOf(scene, path);
    });
}

// Straight on, and not on the edge of the city.
int FindWayOverCrossing(const LeftCarScene& scene) {
    return scene.FindPath([&](int path) {
        const PathData& data = scene.Graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               data.IntersectedCount > 4;
    });
}

// In a street with one lane each way.
bool LeadsToBend(const PathGraph& graph, int path) {
    const std::optional<int> next = graph.FindNextPiece(path);
    return next && graph.GetPathData(path).HasOncomingLane() && graph.GetPathData(*next).HasOncomingLane() &&
           graph.GetPathData(*next).PathRoadType == PathRoadType::TurnRoad;
}

// Who starts in a car stands in a lane. Those behind stop or go round, and nobody runs into it.
TEST(PlayerCars, LeftInALaneHoldUpTheTraffic) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        LeftCarScene scene(world, StartInACar);
        EntityManager& entities = scene.Entities();
        const Entity car = scene.Car();
        ASSERT_TRUE(car && !scene.Character());
        const LocalToWorld place = entities.Get<LocalToWorld>(car);
        scene.PressE();
        EXPECT_TRUE(scene.Character());
        float nearestBehind = INFINITY;
        for (int second = 0; second < 60; ++second) {
            scene.City.Run(1);
            Query<const LocalToWorld, On<TrafficTag>>(entities).Each([&](const LocalToWorld& at) {
                const Vec3 way = Conjugate(place.Rotation) * (place.Position - at.Position);
                if (std::abs(way.x) < 1 && way.z > 0) nearestBehind = std::min(nearestBehind, way.z);
            });
        }
        EXPECT_GT(nearestBehind, 5);
        EXPECT_LT(nearestBehind, 15);
        EXPECT_LT(Distance(entities.Get<LocalToWorld>(car).Position, place.Position), 0.3f);
    }
}

TEST(PlayerCars, LeftInOneOfTwoLanesArePassedByWhoeverWaitsBehind) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        const auto inACar = [](CityPlan& plan) {
            plan.Roads.Lanes = 2;
            plan.Cars = 60;  // in full streets, whoever waits may not find a gap for minutes
            StartInACar(plan);
        };
        constexpr Vec3 OuterLane{6, 0, -72};  // halfway between two crossings
        LeftCarScene scene(world, inACar, PlayerControllerType::BuiltIn, OuterLane);
        EntityManager& entities = scene.Entities();
        const LocalToWorld place = entities.Get<LocalToWorld>(scene.Car());
        scene.PressE();
        scene.PutAt(place.Position + place.Rotation * Right * 11.0f);  // out of everybody's way
        std::set<int> waited;
        bool hasPassed = false;
        for (int second = 0; second < 120 && !hasPassed; ++second) {
            scene.City.Run(1);
            Query<const LocalToWorld, const SpeedComponent, On<TrafficTag>>(entities).Each(
                [&](Entity car, const LocalToWorld& at, const SpeedComponent& speed) {
                    const Vec3 way = Conjugate(place.Rotation) * (at.Position - place.Position);
                    if (std::abs(way.x) < 1 && way.z < 0 && way.z > -12 && speed.Value < 0.1f) waited.insert(car.Index);
                    hasPassed |= way.z > 3 && waited.contains(car.Index);
                });
        }
        EXPECT_TRUE(hasPassed);
    }
}

// Whoever waits there may be long, or too near to turn out, or others may fill up the lane beside.
TEST(PlayerCars, LeftInOneOfTwoLanesKeepNobodyBehindThem) {
    using enum WorldSimulationType;
    constexpr float Bus = 11.5f;
    const struct {
        WorldSimulationType World;
        bool IsLorry;  // that was left
        float Aside;   // metres to its middle, from that of the lane to the right
        float Degrees;
        float Behind;      // metres from there to the first one who waits
        float Length = 0;  // of that one; 0: a car's
        bool IsLaneBesideFull = false;
    } cases[] = {{Pellow, true, 0.6f, 31, 14, Bus},     {HybridScene, false, 2.5f, 252, 13, 8.4f},
                 {Pellow, true, 0.9f, 218, 7.7f},       {Pellow, false, 0, 0, 5},
                 {Pellow, true, 3.2f, 96, 11, 0, true}, {HybridScene, true, 3.2f, 96, 11, 0, true},
                 {Pellow, true, 3.6f, 340, 7.8f, 8.4f}};
    for (const auto& [world, isLorry, aside, degrees, behind, length, isLaneBesideFull] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} degrees", static_cast<int>(world), degrees));
        LeftCarScene scene(world, 20, /*lanes=*/2);
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindPath([&](int path) {
            const auto beside = graph.GetParallelPaths(path);
            if (graph.GetPathData(path).PathLength < 80 || beside.empty()) return false;
            const PositionOnRoad at = graph.GetPositionOnRoad(path, 0);
            return Dot(graph.GetStartPosition(beside.front()) - at.Position, Cross(Up, at.Direction)) < 0;
        });
        const float place = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, place);
        scene.LeaveCar(at, {aside, degrees, isLorry ? scene.Lorry() : 0});
        scene.PutAt(scene.Beside(at, 12));
        // Somebody stands where it begins, so nobody else fits in there.
        if (isLaneBesideFull) scene.SetTopSpeed(scene.SendCar(graph.GetParallelPaths(street).front(), 8), 0);
        const Entity first = scene.SendCar(street, place - behind);
        if (length > 0) scene.MakeLong(first, length);
        EXPECT_TRUE(scene.RunUntil(90, [&] { return scene.MetresPast(at, first) > 5; }));
    }
}

// A lorry stands in the outer lane, and reaches into the inner one. Whoever gets round it there is seen by those behind him.
TEST(PlayerCars, LeftBetweenTwoLanesLetNobodyRunIntoOneWhoPassesThem) {
    constexpr float Waits = 56;  // metres along the street
    for (const auto& [degrees, aside, behind] : {std::tuple(0.0f, 2.3f, 20.0f), {0.0f, 2.3f, 30.0f}, {40.0f, 3.9f, 30.0f}}) {
        SCOPED_TRACE(fmt::format("{} degrees, {} m behind", degrees, behind));
        LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/2);
        const int inner = scene.FindStreet(), outer = scene.Graph.GetParallelPaths(inner).front();
        const PositionOnRoad at = scene.Graph.GetPositionOnRoad(inner, Waits + 14);
        scene.LeaveCar(at, {aside, degrees, scene.Lorry()});
        scene.PutAt(scene.Beside(at, 18));
        const Entity first = scene.SendCar(outer, Waits);
        for (int frame = 0; frame < 3600 && !scene.Entities().Has<TrafficWayRoundComponent>(first); ++frame) scene.City.Frame();
        scene.SendCar(inner, Waits - behind, 0, /*speed=*/16);
        EXPECT_TRUE(scene.RunUntil(20, [&] { return scene.MetresPast(at, first) > 8; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// Some wait behind a lorry on each of the two lanes. Just before a line, it leaves a little room on the inner one.
TEST(PlayerCars, LeftAcrossBothLanesOfOneSideKeepNobodyBehindThem) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Aside;    // metres to its middle, from that of the outer lane to the right
        float Degrees;  // from the street's direction to the right
        float ToLine;
    } cases[] = {{Pellow, -1.8f, 90, 50}, {HybridScene, -1.8f, 90, 50}, {Pellow, 1.3f, 51, 2}};
    for (const auto& [world, aside, degrees, toLine] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} degrees", static_cast<int>(world), degrees));
        LeftCarScene scene(world, 0, /*lanes=*/2);
        const PathGraph& graph = scene.Graph;
        const int inner = scene.FindPath([&](int path) {
            return graph.GetPathData(path).PathLength > 80 && graph.GetPathData(path).HasOncomingLane() &&
                   !graph.GetParallelPaths(path).empty();
        });
        const int outer = graph.GetParallelPaths(inner).front();
        const float place = graph.GetPathData(outer).PathLength - toLine;
        const PositionOnRoad at = graph.GetPositionOnRoad(outer, place);
        scene.LeaveCar(at, {aside, degrees, scene.Lorry()});
        scene.PutAt(scene.Beside(at, 12));
        std::vector<Entity> cars;
        for (const int lane : {inner, outer})
            for (const float behind : {14, 25}) cars.push_back(scene.SendCar(lane, place - behind));
        std::set<int> passed;
        for (int second = 0; second < 120 && passed.size() < cars.size(); ++second) {
            scene.City.Run(1);
            for (const Entity car : cars)
                if (scene.MetresPast(at, car) > 4) passed.insert(car.Index);
        }
        EXPECT_EQ(passed.size(), cars.size());
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// The first ones on both of these lanes come back into theirs over the line, with green.
TEST(PlayerCars, LeftAtALineOverTwoOfThreeLanesKeepNobodyBehindThem) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Degrees;
        bool AreLorries;  // those who wait
    } cases[] = {{Pellow, -20, false}, {Pellow, 20, true}, {HybridScene, -20, false}};
    for (const auto& [world, degrees, areLorries] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} degrees", static_cast<int>(world), degrees));
        LeftCarScene scene(world, 0, /*lanes=*/3);
        const PathGraph& graph = scene.Graph;
        const int middle = scene.FindPath(
            [&](int path) { return graph.GetPathData(path).PathLength > 80 && graph.GetParallelPaths(path).size() == 2; });
        const auto beside = graph.GetParallelPaths(middle);
        const int outer = graph.GetPathData(beside.front()).HasOncomingLane() ? beside.back() : beside.front();
        const float place = graph.GetPathData(outer).PathLength - 4;
        const PositionOnRoad at = graph.GetPositionOnRoad(outer, place);
        scene.LeaveCar(at, {.Aside = -1.3f, .Degrees = degrees});
        scene.PutAt(scene.Beside(at, 12));
        const int model = areLorries ? scene.Lorry() : 0;
        const Entity one = scene.SendCar(middle, place - 12, model), other = scene.SendCar(outer, place - 12, model);
        std::set<int> passed;
        const auto havePassed = [&] {
            for (const Entity car : {one, other})
                if (scene.MetresPast(at, car) > 4) passed.insert(car.Index);
            return passed.size() == 2;
        };
        EXPECT_TRUE(scene.RunUntil(120, havePassed));
        EXPECT_EQ(scene.Figures().Overlaps + scene.Figures().RedLightRuns, 0);
    }
}

// Each of them has to wait for green there, and those on the inner lane would fill it up again.
TEST(PlayerCars, LeftBetweenTwoLanesBeforeACrossingArePassedFromBothInTurns) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/2);
    const PathGraph& graph = scene.Graph;
    const int inner = scene.FindPath([&](int path) {
        return graph.GetPathData(path).PathLength > 80 && graph.GetPathData(path).HasOncomingLane() &&
               !graph.GetParallelPaths(path).empty();
    });
    const int outer = graph.GetParallelPaths(inner).front();
    const float place = graph.GetPathData(outer).PathLength - 10;
    const PositionOnRoad at = graph.GetPositionOnRoad(outer, place);
    scene.LeaveCar(at, {.Aside = -2.4f, .Degrees = 15});
    scene.PutAt(scene.Beside(at, 12));
    const Entity onOuter = scene.SendCar(outer, place - 14);
    Entity lastOnInner;
    for (const float behind : {14, 25, 36, 47, 58}) lastOnInner = scene.SendCar(inner, place - behind);
    EXPECT_TRUE(scene.RunUntil(240, [&] { return scene.MetresPast(at, onOuter) > 4; }));
    EXPECT_LT(scene.MetresPast(at, lastOnInner), 0);
}

// Nobody gets past one that stands across the only two lanes.
TEST(PlayerCars, LeftAcrossAStreetStandAtTheKerbOnceNobodyLooks) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        bool IsLorry;           // too long for a bay
        float StreetsWithBays;  // the share of them
        bool IsBesideBays;      // where it is left
        float Along = 0.5f;     // the share of the street's length
        float Farthest = 10;    // metres to where he finds it again
    } cases[] = {{Pellow, true, 0, false},
                 {HybridScene, true, 0, false},
                 {Pellow, false, 1, true},
                 {HybridScene, false, 1, true},
                 {Pellow, true, 0.5f, true, 0.5f, 120},     // in another street
                 {Pellow, false, 0.8f, false, 0.65f, 60}};  // in a bay round the corner
    for (const auto& [world, isLorry, streetsWithBays, isBesideBays, share, farthest] : cases) {
        SCOPED_TRACE(fmt::format("world {}, lorry {}, bays {}", static_cast<int>(world), isLorry, streetsWithBays));
        LeftCarScene scene(world, [&](CityPlan& plan) { plan.Cars = 0, plan.ParkingStreets = streetsWithBays; });
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.HasOncomingLane() && data.PathLength > 70 && data.HasOption(PathOptions::HasBays) == isBesideBays;
        });
        const int oncoming = graph.GetPathData(street).OncomingLane;
        const float length = graph.GetPathData(street).PathLength, along = length * share;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, along);
        const Vec3 right = Cross(Up, at.Direction),
                   centre = (at.Position + graph.GetClosestPoint(oncoming, at.Position)) * 0.5f;
        const Entity left =
            scene.LeaveCar({centre, at.Direction}, {.Degrees = 90, .Model = scene.Model(isLorry ? "Lorry" : "Van")});
        const auto isAcross = [&] { return Distance(entities.Get<LocalToWorld>(left).Position, centre) < 1; };
        const Entity cars[] = {scene.SendCar(street, along - 30), scene.SendCar(oncoming, length - along - 30)};
        for (const Entity car : cars) scene.MakeLong(car, 5);  // and too wide to get by over the kerb
        const Vec3 toCar = at.Direction * 14.0f - right * 8.0f;
        scene.PutAt(centre - toCar);
        scene.City.Run(1);  // the camera turns after him
        const SceneCamera& camera = *SceneCamera::Main(scene.City.Stage());
        auto& leash = dynamic_cast<LeashCamera&>(*camera.Owner().Get<CameraDirector>()->Live());
        const float heading = glm::degrees(std::atan2(toCar.x, toCar.z));
        leash.FaceAlong(heading);
        scene.City.Run(100);
        EXPECT_TRUE(isAcross()) << "he still sees it";

        leash.FaceAlong(heading + 180);
        const auto isWaiting = [&](Entity car) {
            const LocalTransform& place = entities.Get<LocalTransform>(car);
            return Dot(centre - place.Position, place.Forward()) > -5;
        };
        for (int second = 0; second < 90 && std::ranges::any_of(cars, isWaiting); ++second) scene.City.Run(1);
        EXPECT_FALSE(isAcross());
        EXPECT_TRUE(std::ranges::none_of(cars, isWaiting));
        const Vec3 place = entities.Get<LocalToWorld>(left).Position;
        EXPECT_LT(Distance(place, centre), farthest);
        for (int path = 0; path < graph.Count(); ++path) {
            const bool hasBays = graph.GetPathData(path).HasOption(PathOptions::HasBays);
            EXPECT_GE(Distance(graph.GetClosestPoint(path, place), place), scene.IsInCrossing(path) ? 15 : hasBays ? 2 : 0);
        }
        const auto* link = entities.TryGet<TrafficNodeLinkedComponent>(left);
        ASSERT_EQ(link != nullptr, !isLorry) << "it has booked a bay";
        if (!link) continue;
        const Entity bay = link->LinkedPlace;
        EXPECT_LT(Distance(entities.Get<LocalToWorld>(bay).Position, place), 0.1f);
        PutCar(entities, left, {centre, Identity});
        scene.City.Run(0.1);
        EXPECT_TRUE(entities.Get<TrafficNodeCapacityComponent>(bay).HasSlots()) << "he has taken it away";
    }
}

// The camera is in a house behind him, which the picture leaves out.
TEST(PlayerCars, LeftAreSeenByAPlayerWithHisBackToAHouse) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    const int street = scene.FindStreet();
    for (const float along : {5.0f, 10.0f, 15.0f}) {
        SCOPED_TRACE(along);
        const Vec3 car = scene.Graph.GetPositionOnRoad(street, along + 5).Position;
        const Vec3 place = scene.Beside(scene.Graph.GetPositionOnRoad(street, along), 5), toCar = car - place;
        scene.PutAt(place);
        scene.City.Run(0.5);  // the camera turns after him
        const SceneCamera& camera = *SceneCamera::Main(scene.City.Stage());
        dynamic_cast<LeashCamera&>(*camera.Owner().Get<CameraDirector>()->Live())
            .FaceAlong(glm::degrees(std::atan2(toCar.x, toCar.z)));
        scene.City.Run(1);
        EXPECT_TRUE(IsCarSeen(car));
    }
}

// There is just enough room for a driver in his lane.
TEST(PlayerCars, LeftHalfInALaneArePassedWithinIt) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0);
        const int street = scene.FindStreet();
        const PositionOnRoad at = scene.Graph.GetPositionOnRoad(street, 50);
        scene.LeaveCar(at, {.Aside = 1.07f});
        scene.PutAt(scene.Beside(at, 12));
        const Entity car = scene.SendCar(street, 20);
        EXPECT_TRUE(scene.RunUntil(30, [&] { return scene.MetresPast(at, car) > 8; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// The driver in the bay is nearer to the car than the one in the lane, and can neither turn out nor back up.
TEST(PlayerCars, LeftBeforeABayThatSomebodyWantsToLeaveArePassed) {
    LeftCarScene scene(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 0, plan.ParkingStreets = 1; });
    const PathGraph& graph = scene.Graph;
    const int bay = scene.FindPath([&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.HasOption(PathOptions::LeavesBay) && graph.GetPathData(data.BayLane).HasOncomingLane();
    });
    const int lane = graph.GetPathData(bay).BayLane;
    const float along = graph.GetPathData(lane).PathLength - graph.GetDistanceToEnd(lane, graph.GetStartPosition(bay));
    const PositionOnRoad at = graph.GetPositionOnRoad(lane, along + 3);
    scene.LeaveCar(at, {.Degrees = 57});
    scene.PutAt(scene.Beside(at, 12));
    scene.SendCar(bay, 0);
    const Entity car = scene.SendCar(lane, along - 12);
    EXPECT_TRUE(scene.RunUntil(30, [&] { return scene.MetresPast(at, car) > 8; }));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// No usual way leads past them on either side, but there is free ground enough.
TEST(PlayerCars, LeftAslantOnTheLineInTheMiddleArePassedOneAtATime) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        HowLeft Left;
        int Model;  // of those who want to get past
    } cases[] = {{Pellow, {.Aside = -1.76f, .Degrees = 143}, 0},
                 {Pellow, {.Aside = -1.4f, .Degrees = 125}, 3},
                 {HybridScene, {.Aside = -1.76f, .Degrees = 143}, 0}};
    for (const auto& [world, left, model] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m aside, {} degrees", static_cast<int>(world), left.Aside, left.Degrees));
        LeftCarScene scene(world, 0);
        const auto [street, middle, at] = scene.LeaveCarInStreet(left);
        const Entity one = scene.SendCar(street, middle - 25, model),
                     other = scene.SendCar(scene.Graph.GetPathData(street).OncomingLane, middle - 25, model);
        const auto havePassed = [&] { return scene.MetresPast(at, one) > 8 && scene.MetresPast(at, other) < -8; };
        EXPECT_TRUE(scene.RunUntil(80, havePassed));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// Somebody creeps past on that side. Another driver was about to change over to his lane there, and stays where he is.
TEST(PlayerCars, LeftBetweenTwoLanesArePassedAtTheKerb) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/2);
    const PathGraph& graph = scene.Graph;
    const int inner = scene.FindPath([&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathLength > 80 && data.HasOncomingLane() && data.HoldsQueue() && data.ParallelCount > 0;
    });
    const int outer = graph.GetParallelPaths(inner).front();
    const PositionOnRoad at = graph.GetPositionOnRoad(outer, 40);
    scene.LeaveCar(at, {.Aside = -1.5f});
    scene.PutAt(scene.Beside(at, 16));
    const Entity car = scene.SendCar(outer, 28), changing = scene.SendCar(inner, 46.4f);
    for (const Entity standing : {changing, scene.SendCar(inner, 30), scene.SendCar(inner, 39)}) scene.SetTopSpeed(standing, 0);
    scene.City.Run(1);
    ASSERT_TRUE(TrafficChangeLaneUtils::SendOnto(scene.Entities(), changing, outer));
    EXPECT_TRUE(scene.RunUntil(70, [&] { return scene.MetresPast(at, car) > 12; }));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// Cars stand on both lanes. If he backed up to straighten his own, he would touch the one behind him in the next lane.
TEST(PlayerCars, LeftBeforeOneWhoWasTurnedInHisLaneLetHimWaitAslant) {
    const struct {
        float Aside, Degrees;  // how he stands: metres and an angle from his lane
        float Other;           // that one's place along the street
        float Length = 0;      // of that one; 0: as it is
    } cases[] = {{0.56f, -18.6f, 44.3f, 8.4f}, {0, -38, 46}, {1.4f, -19, 48}};
    for (const auto& [aside, degrees, place, length] : cases) {
        SCOPED_TRACE(degrees);
        LeftCarScene scene(WorldSimulationType::HybridScene, 0, 2);
        const int inner = scene.FindPath([&](int path) {
            const PathData& data = scene.Graph.GetPathData(path);
            return data.PathLength > 80 && data.HasOncomingLane() && data.HoldsQueue() && data.ParallelCount > 0;
        });
        const int outer = scene.Graph.GetParallelPaths(inner).front();
        const PositionOnRoad at = scene.Graph.GetPositionOnRoad(inner, 60), behind = scene.Graph.GetPositionOnRoad(inner, 52);
        scene.LeaveCar(at);
        scene.PutAt(scene.Beside(at, 16));
        const Entity car = scene.SendCar(inner, 52), other = scene.SendCar(outer, place);
        PutCar(scene.Entities(), car, {scene.Beside(behind, aside), LookRotation(AngleAxis(degrees, Up) * behind.Direction)});
        if (length > 0) scene.MakeLong(other, length);
        for (const Entity standing : {other, scene.SendCar(outer, 55.5f)}) scene.SetTopSpeed(standing, 0);
        scene.City.Run(10);
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// A lorry does not fit between them and the kerb.
TEST(PlayerCars, LeftAcrossMoreThanALaneArePassedOverTheKerb) {
    constexpr int Lorry = 6;  // of the models in traffic
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0);
        const auto [street, middle, at] = scene.LeaveCarInStreet({.Aside = 0.5f, .Degrees = 61, .Model = scene.Lorry()});
        const Entity one = scene.SendCar(street, middle - 25, Lorry),
                     other = scene.SendCar(scene.Graph.GetPathData(street).OncomingLane, middle - 25, Lorry);
        bool hasOnePassed = false, hasOtherPassed = false;
        EXPECT_TRUE(scene.RunUntil(90, [&] {
            hasOnePassed |= scene.MetresPast(at, one) > 8;
            hasOtherPassed |= scene.MetresPast(at, other) < -8;
            return hasOnePassed && hasOtherPassed;
        }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// There is room for one car up to the next one, which waits for a light farther on.
TEST(PlayerCars, LeftAcrossAStreetArePassedUpToAQueue) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0);
        const auto [street, middle, at] = scene.LeaveCarInStreet({.Aside = 2, .Degrees = 75, .Model = scene.Lorry()});
        scene.SetTopSpeed(scene.SendCar(street, middle + 12), 0);
        const Entity car = scene.SendCar(street, middle - 25);
        EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, car) > 5; }));
        EXPECT_EQ(scene.Figures().Overlaps + scene.Figures().OffRoad, 0);
    }
}

// Two wait for the light, and leave just enough room behind them.
TEST(PlayerCars, LeftHalfInALaneBeforeARedLightArePassedUpToTheNextBumper) {
    LeftCarScene scene(WorldSimulationType::HybridScene, 0);
    HoldAllLights(scene.Entities(), LightState::Red);
    const int street = FindStreetWithLight(scene);
    const float length = scene.Graph.GetPathData(street).PathLength, place = length - 21.2f;
    const PositionOnRoad at = scene.Graph.GetPositionOnRoad(street, place);
    scene.LeaveCar(at, {.Aside = 1.66f, .Degrees = 188});
    scene.PutAt(scene.Beside(at, 14));
    for (const float toLine : {2.5f, 11.0f}) {
        scene.SendCar(street, length - toLine);
        scene.City.Run(2);
    }
    const Entity car = scene.SendCar(street, place - 12);
    EXPECT_TRUE(scene.RunUntil(50, [&] { return scene.MetresPast(at, car) > 5; }));
    scene.City.Run(2);
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// A bus needs a metre of the pavement, and must not swing out farther.
TEST(PlayerCars, LeftAcrossTheOncomingLaneArePassedByABus) {
    constexpr int Bus = 7;  // of the models in traffic
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0);
        const auto [street, middle, at] = scene.LeaveCarInStreet({.Aside = -4.5f, .Degrees = 93, .Model = scene.Lorry()});
        const Entity bus = scene.SendCar(street, middle - 25, Bus);
        EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, bus) > 10; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// Their nose is over the middle. Nobody gets by but over the kerb, and a bus has to back up for that.
TEST(PlayerCars, LeftAcrossTheOncomingLaneAndAPartOfTheOtherArePassedFromBothSides) {
    constexpr int Car = 0, Bus = 7;  // of the models in traffic
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        for (const auto& [model, aside] : {std::pair(Car, -3.9f), {Bus, -4.4f}}) {
            SCOPED_TRACE(fmt::format("world {}, model {}", static_cast<int>(world), model));
            LeftCarScene scene(world, 0);
            const auto [street, middle, at] = scene.LeaveCarInStreet({.Aside = aside, .Degrees = 93, .Model = scene.Lorry()});
            const Entity one = scene.SendCar(street, middle - 12, model),
                         other = scene.SendCar(scene.Graph.GetPathData(street).OncomingLane, middle - 25);
            bool hasOnePassed = false, hasOtherPassed = false;
            EXPECT_TRUE(scene.RunUntil(100, [&] {
                hasOnePassed |= scene.MetresPast(at, one) > 10;
                hasOtherPassed |= scene.MetresPast(at, other) < -10;
                return hasOnePassed && hasOtherPassed;
            }));
            EXPECT_EQ(scene.Figures().Overlaps, 0);
        }
    }
}

// Where there is one lane each way, drivers get round them on the oncoming one, and let each other through.
TEST(PlayerCars, LeftInTheOnlyLaneArePassedOnTheOncomingOne) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Behind;       // metres behind the crossing
        float Next = 0;     // metres to another one that was left there
        float TooNear = 0;  // metres that the first driver has come up too far
    } cases[] = {{Pellow, 40, 0, 3}, {HybridScene, 40, 25}, {HybridScene, 70}, {HybridScene, 97}};  // at a red light
    for (const auto& [world, behind, next, tooNear] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m, next {} m", static_cast<int>(world), behind, next));
        LeftCarScene scene(world, StartInACar, PlayerControllerType::BuiltIn, Vec3(2, 0, behind - 112));
        EntityManager& entities = scene.Entities();
        const Vec3 place = entities.Get<LocalToWorld>(scene.Car()).Position;
        if (next != 0) scene.LeaveCar({place + Forward * next, Forward});
        scene.City.Run(10);  // a queue builds up behind him
        Entity first;
        float nearest = 20;
        Query<const LocalToWorld, On<TrafficTag>>(entities).Each([&](Entity car, const LocalToWorld& at) {
            const Vec3 way = place - at.Position;
            if (std::abs(way.x) < 1 && way.z > 0 && way.z < nearest) nearest = way.z, first = car;
        });
        ASSERT_TRUE(first);
        entities.Edit<LocalTransform>(first).Position += Forward * tooNear;
        scene.PressE();
        scene.PutAt(place + Right * 11.0f);
        std::set<int> waited, passed, oncoming;
        const auto isOver = [&](int second) { return second >= 90 && std::min(passed.size(), oncoming.size()) >= 3; };
        for (int second = 0; second < 240 && !isOver(second); ++second) {
            scene.City.Run(1);
            Query<const LocalToWorld, On<TrafficTag>>(entities).Each([&](Entity car, const LocalToWorld& at) {
                const Vec3 way = at.Position - place;
                if (std::abs(way.x) > 7 || std::abs(way.z) > 30) return;
                if (at.Forward().z < -0.9f && way.z < 0) oncoming.insert(car.Index);
                if (at.Forward().z < 0.9f) return;
                if (way.z < 0) waited.insert(car.Index);
                else if (waited.contains(car.Index)) passed.insert(car.Index);
            });
        }
        EXPECT_GE(passed.size(), 3u);
        EXPECT_GE(oncoming.size(), 3u);
        const TrafficFigures& figures = scene.Figures();
        EXPECT_EQ(figures.Overlaps + figures.RedLightRuns + figures.OffRoad, 0);
    }
}

// Somebody ahead of the driver stops for a while, so he would rather be in the other lane.
TEST(TrafficCars, DoNotTurnTowardsAPlayerWhoStandsBetweenTwoLanes) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0, /*lanes=*/2);
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindPath(
            [&](int path) { return graph.GetPathData(path).PathLength > 80 && !graph.GetParallelPaths(path).empty(); });
        const float middle = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
        scene.PutAt((at.Position + graph.GetClosestPoint(graph.GetParallelPaths(street).front(), at.Position)) * 0.5f);
        const Entity stopped = scene.SendCar(street, middle + 9), next = scene.SendCar(street, middle - 25);
        const float speed = scene.SetTopSpeed(stopped, 0);
        scene.City.Run(10);
        scene.SetTopSpeed(stopped, speed);
        EXPECT_TRUE(scene.RunUntil(15, [&] { return scene.MetresPast(at, next) > 5; }));
    }
}

TEST(TrafficCars, GetPastAPlayerWhoStepsBeforeThemWhileTheyChangeLanes) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0, /*lanes=*/2);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindPath(
            [&](int path) { return graph.GetPathData(path).PathLength > 80 && !graph.GetParallelPaths(path).empty(); });
        const Entity car = scene.SendCar(street, 15);
        ASSERT_TRUE(TrafficChangeLaneUtils::SendOnto(entities, car, graph.GetParallelPaths(street).front()));
        for (int frame = 0; frame < 300 && !entities.IsOn<TrafficChangingLaneEventTag>(car); ++frame) scene.City.Frame();
        scene.City.Run(0.8f);
        const LocalTransform before = entities.Get<LocalTransform>(car);
        const PositionOnRoad at{before.Position + before.Forward() * 5.0f, before.Forward()};
        scene.PutAt(at.Position);
        scene.City.Run(2);
        EXPECT_TRUE(entities.IsOn<TrafficChangingLaneEventTag>(car));
        EXPECT_LT(scene.MetresPast(at, car), 0);
        EXPECT_TRUE(scene.RunUntil(45, [&] { return scene.IsInCrossing(scene.PathOf(car)); }));
        EXPECT_EQ(scene.Figures().OffRoad, 0);
    }
}

// He may also come back to it when somebody is about to drive past.
TEST(PlayerCars, LeftInTheOnlyLaneArePassedWhileTheirDriverStandsAtTheDoor) {
    const struct {
        WorldSimulationType World;
        float Aside;  // metres from the middle of the lane to the car's
        bool ComesBack;
        float Door = 1.5f;  // metres from the middle of the car
        float Aslant = 0;   // degrees
        bool IsOncoming = false;
    } cases[] = {{WorldSimulationType::Pellow, 2, false},
                 {WorldSimulationType::Pellow, 0.9f, true},
                 {WorldSimulationType::HybridScene, 1.8f, true},
                 {WorldSimulationType::Pellow, -1.4f, false, 2.25f, 33, true}};
    for (const auto& [world, aside, comesBack, metresToDoor, aslant, isOncoming] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m aside", static_cast<int>(world), aside));
        LeftCarScene scene(world, 20);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindStreet();
        const float middle = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
        const Entity left = scene.LeaveCar(at, {aside, -aslant});
        const LocalToWorld& place = entities.Get<LocalToWorld>(left);
        const Vec3 door = place.Position - place.Rotation * Right * metresToDoor;
        scene.PutAt(comesBack ? scene.Beside(at, 12) : door);
        const int lane = isOncoming ? graph.GetPathData(street).OncomingLane : street;
        const float along = graph.GetPathData(lane).PathLength - graph.GetDistanceToEnd(lane, at.Position);
        const Entity car = scene.SendCar(lane, along - (isOncoming ? 20 : 14));
        const Vec3 ahead = isOncoming ? -at.Direction : at.Direction;
        const auto isBehind = [&](float metres) {
            return Dot(entities.Get<LocalTransform>(car).Position - at.Position, ahead) < -metres;
        };
        if (comesBack) {
            for (int frame = 0; frame < 60 * 60 && isBehind(5.5f); ++frame) scene.City.Frame();
            ASSERT_TRUE(isBehind(4.5f));
            scene.PutAt(door);
        }
        for (int frame = 0; frame < 60 * 60 && isBehind(-5); ++frame) {
            scene.City.Frame();
            ASSERT_FALSE(IsInACar(entities, door));
        }
        EXPECT_FALSE(isBehind(-5));
    }
}

// A driver who is about to pass his car stops half in the oncoming lane, and gives up.
TEST(PlayerCars, LeftInTheOnlyLaneLetNobodyRunIntoOneWhoGivesUp) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    const PathGraph& graph = scene.Graph;
    const int street = scene.FindStreet(), oncoming = graph.GetPathData(street).OncomingLane;
    const float middle = graph.GetPathData(street).PathLength / 2;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
    scene.LeaveCar(at);
    scene.PutAt(scene.Beside(at, 12));
    const Entity car = scene.SendCar(street, middle - 14);
    for (int frame = 0; frame < 60 * 60 && scene.MetresPast(at, car) < -5.5f; ++frame) scene.City.Frame();
    scene.PutAt(scene.Beside(at, -1.5f));
    const float along = graph.GetPathData(oncoming).PathLength - graph.GetDistanceToEnd(oncoming, at.Position);
    scene.SendCar(oncoming, along - 25);
    scene.City.Run(20);
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// He backs up to turn out, and comes straight into his lane on the way.
TEST(PlayerCars, LeftBeforeOneWhoWasTurnedInHisLaneKeepHimOffTheNextOne) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/2);
    const PathGraph& graph = scene.Graph;
    const int lane = scene.FindStreet();
    const PositionOnRoad at = graph.GetPositionOnRoad(lane, 50), behind = graph.GetPositionOnRoad(lane, 44.5f);
    scene.LeaveCar(at);
    scene.PutAt(scene.Beside(at, 14));
    PutCar(scene.Entities(), scene.SendCar(lane, 44.5f), {behind.Position, LookRotation(AngleAxis(-25, Up) * at.Direction)});
    scene.SendCar(lane, 37);
    scene.City.Run(30);
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

TEST(TrafficCars, CreepPastAPlayerWhoStandsInACrossing) {
    const struct {
        WorldSimulationType World;
        float Ahead, Aside;  // metres from the first car's nose, and to the right of its way
        float Length = 0;    // of that car; 0: as it is
    } cases[] = {{WorldSimulationType::Pellow, 2, 0},
                 {WorldSimulationType::HybridScene, 2, 0.9f},
                 {WorldSimulationType::Pellow, 2, -0.5f, 11.5f}};
    for (const auto& [world, ahead, aside, length] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m aside, length {}", static_cast<int>(world), aside, length));
        LeftCarScene scene(world, 20);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int way = FindWayOverCrossing(scene);
        const Entity car = scene.SendCar(way, 1);
        if (length > 0) scene.MakeLong(car, length);
        const PositionOnRoad at = graph.GetPositionOnRoad(way, 1 + entities.Get<BoundsComponent>(car).Size.z / 2 + ahead);
        const Vec3 place = scene.Beside(at, aside);
        scene.PutAt(place);
        const auto isPast = [&] { return scene.MetresPast(at, car) > 5; };
        int frame = 0;
        for (; frame < 90 * 60 && !isPast(); ++frame) {
            scene.City.Frame();
            ASSERT_FALSE(IsInACar(entities, place));
        }
        EXPECT_GT(frame, 10 * 60);
        EXPECT_TRUE(isPast());
    }
}

// The first one has to back up before it can change lanes there.
TEST(TrafficCars, MeetNobodyWhoBacksUpBeforeAPlayerInACrossing) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/3);
    const PathGraph& graph = scene.Graph;
    const int way = scene.FindPath([&](int path) {
        return scene.IsInCrossing(path) && graph.GetPathData(path).PathLength > 24 && graph.GetParallelPaths(path).size() == 2;
    });
    const PositionOnRoad at = graph.GetPositionOnRoad(way, 22);
    scene.PutAt(at.Position);
    const Entity first = scene.SendCar(way, 17), next = scene.SendCar(way, 5);
    const auto isGone = [&](Entity car) {
        return Distance(scene.Entities().Get<LocalTransform>(car).Position, at.Position) > 25;
    };
    EXPECT_TRUE(scene.RunUntil(45, [&] { return isGone(first) && isGone(next); }));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// Into the lane beside theirs, a lorry turns in from the next street.
TEST(TrafficCars, CreepPastAPlayerInTheMiddleOfThreeLanesOverACrossing) {
    for (const float aside : {0.0f, -0.4f}) {
        SCOPED_TRACE(fmt::format("{} m aside", aside));
        LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/3);
        const PathGraph& graph = scene.Graph;
        int turn = -1;
        const int way = scene.FindPath([&](int path) {
            if (!scene.IsInCrossing(path) || graph.GetParallelPaths(path).size() != 2) return false;
            for (const int beside : graph.GetParallelPaths(graph.GetConnectedPaths(path).front())) {
                for (const int into : graph.GetConnectedByPaths(beside)) {
                    const bool turns = graph.GetPathData(into).PathRoadType == PathRoadType::TurnRoad;
                    if (turns && !graph.GetPathData(beside).HasOncomingLane()) turn = into;
                }
            }
            return turn >= 0;
        });
        const float along = graph.GetPathData(way).PathLength - 4;
        const PositionOnRoad at = graph.GetPositionOnRoad(way, along);
        scene.PutAt(scene.Beside(at, aside));
        const Entity car = scene.SendCar(way, along - 5);
        scene.City.Run(15);
        const int street = graph.GetConnectedByPaths(turn).front();
        const Entity lorry = scene.SendCar(street, graph.GetPathData(street).PathLength - 16, scene.Lorry());
        const auto& lanes = scene.Entities().Single<RuntimePathDataRef>();
        TrafficPathEntry::SetNext(scene.Entities(), lorry, lanes.TryToGetConnectedNode(turn), turn);
        EXPECT_TRUE(scene.RunUntil(20, [&] { return scene.MetresPast(at, car) > 15; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

static void MakeWideStreetsWithBays(CityPlan& plan) {
    plan.Cars = 0, plan.ParkingStreets = 1;
    plan.Roads.Lanes = 3;
}

// The way to a parking place has no lanes beside it, and other places are taken.
TEST(TrafficCars, GiveUpTheirParkingPlaceBehindAPlayer) {
    LeftCarScene scene(WorldSimulationType::Pellow, MakeWideStreetsWithBays);
    const PathGraph& graph = scene.Graph;
    const int last = scene.FindPath([&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.BayLane >= 0 && !data.HasOption(PathOptions::LeavesBay) && data.PathLength > 60;
    });
    for (const int bay : graph.GetNeighbourPaths(last)) {
        if (graph.GetPathData(bay).BayLane >= 0) scene.SendCar(bay, graph.GetPathData(bay).PathLength - 1);
    }
    scene.City.Run(3);
    const PositionOnRoad at = graph.GetPositionOnRoad(last, 25);
    scene.PutAt(at.Position);
    const Entity car = scene.SendCar(last, 15);
    EXPECT_TRUE(scene.RunUntil(35, [&] { return scene.MetresPast(at, car) > 8; }));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// A van has too little room beside him, and no way over to the next lane from where it stops.
TEST(TrafficCars, BackUpOnceBeforeAPlayerAndChangeLanes) {
    for (const CarBodies bodies : {CarBodies::Simple, CarBodies::Sprung}) {
        SCOPED_TRACE(static_cast<int>(bodies));
        LeftCarScene scene(WorldSimulationType::Pellow, [=](CityPlan& plan) {
            plan.Cars = 0, plan.ParkingStreets = 1, plan.Bodies = bodies;
            plan.Roads.Lanes = 3;
        });
        const PathGraph& graph = scene.Graph;
        const int behindCrossing = scene.FindPath([&](int path) {
            const std::optional<int> next = graph.FindNextPiece(path);
            return !scene.IsInCrossing(path) && next && graph.GetPathData(*next).HasOption(PathOptions::HasBays);
        });
        const float length = graph.GetPathData(behindCrossing).PathLength;
        const PositionOnRoad at = graph.GetPositionOnRoad(*graph.FindNextPiece(behindCrossing), 1.7f);
        scene.PutAt(at.Position);
        const Entity car = scene.SendCar(behindCrossing, length - 4);
        scene.MakeLong(car, 5.6f);
        EXPECT_TRUE(scene.RunUntil(40, [&] { return scene.MetresPast(at, car) > 8; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// In a street with one lane each way, whatever stands in the oncoming one.
TEST(TrafficCars, CreepPastAPlayerWhoStandsInTheirOnlyLane) {
    const struct {
        WorldSimulationType World;
        float ToEnd;       // metres from him to the end of the street
        float Length = 0;  // of the first car; 0: as it is
        float Next = 0;    // metres from him to somebody who stands ahead; 0: nobody does
        bool HasOncoming = false;
        bool Waits = false;
        float Aside = 0;  // metres from the middle of the lane to him
        bool HasRed = false;
    } cases[] = {{.World = WorldSimulationType::Pellow, .ToEnd = 50, .HasOncoming = true},
                 {.World = WorldSimulationType::HybridScene, .ToEnd = 50, .HasOncoming = true},
                 {.World = WorldSimulationType::Pellow, .ToEnd = 1},
                 // It would stand in the oncoming lane.
                 {.World = WorldSimulationType::Pellow, .ToEnd = 50, .Length = 11.5f, .Next = 15, .Waits = true},
                 // It just fits between him and the kerb.
                 {.World = WorldSimulationType::Pellow, .ToEnd = 50, .Length = 11.5f, .Next = 22, .Aside = -0.9f},
                 {.World = WorldSimulationType::Pellow, .ToEnd = 50, .HasRed = true}};
    for (const auto& [world, toEnd, length, next, hasOncoming, waits, aside, hasRed] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m before the end, {} m aside, length {}, red {}", static_cast<int>(world), toEnd,
                                 aside, length, hasRed));
        LeftCarScene scene(world, 0);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindStreet();
        const float along = graph.GetPathData(street).PathLength - toEnd;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, along);
        const Vec3 place = scene.Beside(at, aside);
        scene.PutAt(place);
        if (hasRed) HoldAllLights(entities, LightState::Red);
        if (next > 0) scene.SetTopSpeed(scene.SendCar(street, along + next), 0);
        const int oncoming = graph.GetPathData(street).OncomingLane;
        if (hasOncoming) scene.SetTopSpeed(scene.SendCar(oncoming, graph.GetPathData(oncoming).PathLength - along), 0);
        const float half = std::max(length, 5.0f) / 2;
        const Entity car = scene.SendCar(street, along - half - 3);
        if (length > 0) scene.MakeLong(car, length);
        const auto isPast = [&] { return scene.MetresPast(at, car) > half; };
        for (int frame = 0; frame < 45 * 60 && !isPast(); ++frame) {
            scene.City.Frame();
            ASSERT_FALSE(IsInACar(entities, place));
        }
        EXPECT_EQ(isPast(), !waits);
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

TEST(TrafficCars, GetPastAPlayerWhoStandsInOneOfThreeLanes) {
    const struct {
        size_t LanesBeside;
        float Aside;       // metres to the right of the lane's middle
        float Length = 0;  // of the first car; 0: as it is
    } cases[] = {{2, -1.2f}, {2, 0}, {2, -0.4f, 8.4f}, {1, -0.4f, 8.4f}};
    for (const auto& [lanesBeside, aside, length] : cases) {
        SCOPED_TRACE(fmt::format("{} lanes beside, {} m aside, length {}", lanesBeside, aside, length));
        LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/3);
        const PathGraph& graph = scene.Graph;
        const int lane = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.PathLength > 80 && !data.HasOncomingLane() && graph.GetParallelPaths(path).size() == lanesBeside;
        });
        const PositionOnRoad at = graph.GetPositionOnRoad(lane, 40);
        const Vec3 place = scene.Beside(at, aside);
        scene.PutAt(place);
        const Entity car = scene.SendCar(lane, 30);
        if (length > 0) scene.MakeLong(car, length);
        const auto isPast = [&] { return scene.MetresPast(at, car) > 5; };
        for (int frame = 0; frame < 30 * 60 && !isPast(); ++frame) {
            scene.City.Frame();
            ASSERT_FALSE(IsInACar(scene.Entities(), place));
        }
        EXPECT_TRUE(isPast());
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

TEST(TrafficCars, BackUpBeforeADriverWhomTheyMeetInHisLaneOrVanishWhereNobodySeesIt) {
    const struct {
        WorldSimulationType World;
        bool IsHemmedIn = false;  // somebody stands behind it and beside it, too
    } cases[] = {{WorldSimulationType::Pellow}, {WorldSimulationType::HybridScene}, {WorldSimulationType::Pellow, true}};
    for (const auto& [world, isHemmedIn] : cases) {
        SCOPED_TRACE(fmt::format("world {}, hemmed in {}", static_cast<int>(world), isHemmedIn));
        LeftCarScene scene(world, 0);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindStreet(), oncoming = graph.GetPathData(street).OncomingLane;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, 40);
        const auto opposite = [&](float ahead) { return graph.GetClosestPoint(oncoming, at.Position + at.Direction * ahead); };
        const auto standOpposite = [&](float ahead) {
            const float along = graph.GetPathData(oncoming).PathLength - graph.GetDistanceToEnd(oncoming, opposite(ahead));
            const Entity other = scene.SendCar(oncoming, along);
            return std::pair(other, scene.SetTopSpeed(other, 0));
        };
        const Entity car = scene.SendCar(street, 40);
        TrafficWayRoundComponent way;
        for (size_t i = 0; i < way.Points.size(); ++i) way.Points[i] = opposite(5.0f * (i + 1));
        way.EndPath = way.Lane = way.Street = street;
        entities.Add(car, way);
        entities.Switch<TrafficChangingLaneEventTag>(car, true);
        const auto [other, speed] = standOpposite(25);
        const auto metresAside = [&] {
            const Vec3 place = entities.Get<LocalTransform>(car).Position;
            return Distance(graph.GetClosestPoint(street, place), place);
        };
        ASSERT_TRUE(scene.RunUntil(15, [&] { return metresAside() > 3.5f && scene.MetresPast(at, car) > 18; }));
        if (isHemmedIn) {
            standOpposite(11);
            scene.SetTopSpeed(scene.SendCar(street, 60), 0);
            EXPECT_TRUE(scene.RunUntil(90, [&] { return !entities.Exists(car); }));
            continue;
        }
        EXPECT_TRUE(scene.RunUntil(30, [&] { return metresAside() < 2; }));
        scene.SetTopSpeed(other, speed);
        EXPECT_TRUE(scene.RunUntil(30, [&] { return scene.MetresPast(at, other) < 0 && scene.MetresPast(at, car) > 25; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// They choose again when they have waited at the line for long, but in another turn they would meet those who turn there.
TEST(TrafficCars, KeepToTheirWayOverACrossingOnceTheyCreepPastAPlayerBeforeIt) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    EntityManager& entities = scene.Entities();
    const PathGraph& graph = scene.Graph;
    const int street = scene.FindPath(
        [&](int path) { return graph.GetPathData(path).HasOncomingLane() && graph.GetConnectedPaths(path).size() > 1; });
    const float length = graph.GetPathData(street).PathLength;
    scene.PutAt(graph.GetPositionOnRoad(street, length - 1).Position);
    const Entity car = scene.SendCar(street, length - 7);
    for (int frame = 0; frame < 60 * 60 && !entities.Has<TrafficWayRoundComponent>(car); ++frame) scene.City.Frame();
    ASSERT_TRUE(entities.Has<TrafficWayRoundComponent>(car));
    const int way = entities.Get<TrafficWayRoundComponent>(car).EndPath;
    const auto ways = graph.GetConnectedPaths(street);
    const int other = ways.front() == way ? ways.back() : ways.front();
    TrafficPathEntry::SetNext(entities, car, entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(other), other);
    scene.City.Frame();
    EXPECT_EQ(entities.Get<TrafficDestinationComponent>(car).NextGlobalPathIndex, way);
}

// Somebody has taken it there from its driver.
void LeaveOtherCar(LeftCarScene& scene, const PositionOnRoad& place) {
    Query<const LocalToWorld, Touch<PooledEventTag>, On<TrafficTag>>(scene.Entities())
        .Each([&](const LocalToWorld& at, Touch<PooledEventTag> goes) {
            if (Distance(Flat(at.Position), Flat(place.Position)) < 7) goes.Switch(true);
        });
    scene.City.Run(0.1);
    scene.LeaveCar(place);
}

// In a full street, where each of the two queues needs the other one's lane.
TEST(PlayerCars, LeftInBothLanesArePassedInTurns) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Ahead;    // metres from the first to the one in the opposite lane; 0: there is only one, in the middle
        int Later = 0;  // seconds after which that is left, among those who wait there by then
    } cases[] = {{Pellow, 0}, {Pellow, 10, 50}, {Pellow, -10, 50}, {Pellow, -20}, {HybridScene, -20}, {HybridScene, -30, 50}};
    for (const auto& [world, ahead, later] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m, after {} s", static_cast<int>(world), ahead, later));
        LeftCarScene scene(world, StartInACar, PlayerControllerType::BuiltIn, Vec3(ahead == 0 ? 0.0f : 2.0f, 0, -60));
        EntityManager& entities = scene.Entities();
        const Vec3 place = entities.Get<LocalToWorld>(scene.Car()).Position, other = place + Vec3(-4, 0, ahead);
        scene.PressE();
        scene.PutAt(place + Right * 11.0f);
        scene.City.Run(later);
        if (ahead != 0) LeaveOtherCar(scene, {other, -Forward});
        const float begin = std::min(place.z, other.z) - 4, end = std::max(place.z, other.z) + 4;
        std::set<int> below, above, arrivedBelow, arrivedAbove;
        const auto countPassed = [](const std::set<int>& waited, const std::set<int>& arrived) {
            return std::ranges::count_if(waited, [&](int car) { return arrived.contains(car); });
        };
        const auto leastPassed = [&] { return std::min(countPassed(below, arrivedAbove), countPassed(above, arrivedBelow)); };
        for (int second = 0; second < 240 && leastPassed() < 4; ++second) {
            scene.City.Run(1);
            Query<const LocalToWorld, On<TrafficTag>>(entities).Each([&](Entity car, const LocalToWorld& at) {
                if (std::abs(at.Position.x) > 7 || std::abs(at.Position.z - place.z) > 45) return;
                if (at.Position.z < begin) (at.Forward().z > 0 ? below : arrivedBelow).insert(car.Index);
                if (at.Position.z > end) (at.Forward().z < 0 ? above : arrivedAbove).insert(car.Index);
            });
        }
        EXPECT_GE(leastPassed(), 4);
        const TrafficFigures& figures = scene.Figures();
        EXPECT_EQ(figures.Overlaps + figures.RedLightRuns + figures.OffRoad, 0);
    }
}

TEST(PlayerCars, LeftInABendArePassedWithoutATouch) {
    const struct {
        WorldSimulationType World;
        bool IsOutside;
        float Behind;  // metres behind the beginning of the bend
    } cases[] = {{WorldSimulationType::Pellow, true, 13}, {WorldSimulationType::HybridScene, false, 8}};
    for (const auto& [world, isOutside, behind] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m", static_cast<int>(world), behind));
        LeftCarScene scene(world, 60);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const auto isBend = [&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.PathRoadType == PathRoadType::TurnRoad && data.OncomingLane >= 0 &&
                   (data.PathLength > graph.GetPathData(data.OncomingLane).PathLength) == isOutside;
        };
        const int bend = scene.FindPath(isBend);
        const PositionOnRoad at = graph.GetPositionOnRoad(bend, behind);
        const Entity car = scene.LeaveCar(at);
        scene.PutAt(scene.Beside(at, isOutside ? 9 : 12));
        std::set<int> waited, passed;
        for (int second = 0; second < 240 && passed.size() < 3; ++second) {
            scene.City.Run(1);
            Query<const TrafficPathComponent, On<TrafficTag>>(entities).Each(
                [&](Entity other, const TrafficPathComponent& path) {
                    const auto next = graph.GetConnectedPaths(bend), before = graph.GetConnectedByPaths(bend);
                    if (std::ranges::count(before, path.CurrentGlobalPathIndex) > 0) waited.insert(other.Index);
                    const bool isBehind = std::ranges::count(next, path.CurrentGlobalPathIndex) > 0;
                    if (isBehind && waited.contains(other.Index)) passed.insert(other.Index);
                });
        }
        EXPECT_GE(passed.size(), 3u);
        EXPECT_LT(Distance(Flat(entities.Get<LocalToWorld>(car).Position), Flat(at.Position)), 0.2f) << "they pushed it";
    }
}

TEST(PlayerCars, LeftAcrossATurnSendWhoeverStandsBeforeThemAnotherWay) {
    LeftCarScene scene(WorldSimulationType::Pellow, 20);
    const PathGraph& graph = scene.Graph;
    const auto isLeftTurn = [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::TurnRoad && scene.IsInCrossing(path) && data.PathLength > 20 &&
               graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() > 1;
    };
    const int turn = scene.FindPath(isLeftTurn);
    const PositionOnRoad place = graph.GetPositionOnRoad(turn, 15);
    scene.LeaveCar(place, {.Degrees = 90});
    scene.PutAt(scene.Beside(place, 12));
    const Entity car = scene.SendCar(turn, 2);
    EXPECT_TRUE(scene.RunUntil(30, [&] { return !scene.IsInCrossing(scene.PathOf(car)); }));
}

// Where a right turn begins, they stand in all ways over the crossing. Where a left turn ends, a lorry has no room beside them.
TEST(PlayerCars, LeftInATurnLetALorryDriveOnAndAreNotPushed) {
    const struct {
        bool IsLeftTurn;
        float Share;  // of the way over the crossing
    } cases[] = {{false, 0.25f}, {true, 0.75f}};
    for (const auto& [isLeftTurn, share] : cases) {
        SCOPED_TRACE(isLeftTurn);
        LeftCarScene scene(WorldSimulationType::Pellow, 0);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int turn = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.PathRoadType == PathRoadType::TurnRoad && scene.IsInCrossing(path) &&
                   (data.PathLength > 20) == isLeftTurn &&
                   graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() > 1;
        });
        const int street = graph.GetConnectedByPaths(turn).front();
        const PositionOnRoad at = graph.GetPositionOnRoad(turn, graph.GetPathData(turn).PathLength * share);
        const Entity left = scene.LeaveCar(at);
        scene.PutAt(scene.Beside(at, 16));
        const Entity lorry = scene.SendCar(street, graph.GetPathData(street).PathLength - 14, scene.Lorry());
        const Entity node = entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(turn);
        TrafficPathEntry::SetNext(entities, lorry, node, turn);
        EXPECT_TRUE(
            scene.RunUntil(60, [&] { return scene.PathOf(lorry) != street && !scene.IsInCrossing(scene.PathOf(lorry)); }));
        EXPECT_LT(Distance(Flat(entities.Get<LocalToWorld>(left).Position), Flat(at.Position)), 0.3f);
    }
}

// Who stands in the crossing already changes over to the other lane there, and gets by one that stands astride the line.
TEST(PlayerCars, LeftBetweenTwoLanesOverACrossingKeepNobodyInIt) {
    LeftCarScene scene(WorldSimulationType::Pellow, 20, /*lanes=*/2);
    EntityManager& entities = scene.Entities();
    const PathGraph& graph = scene.Graph;
    const auto fits = [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               data.IntersectedCount > 4 && !graph.GetParallelPaths(path).empty();
    };
    const int way = scene.FindPath(fits);
    const float length = graph.GetPathData(way).PathLength;
    const PositionOnRoad end = graph.GetPositionOnRoad(way, length);
    const Vec3 beside = graph.GetClosestPoint(graph.GetParallelPaths(way).front(), end.Position);
    scene.LeaveCar({Lerp(end.Position, beside, 0.45f), end.Direction});
    scene.PutAt(scene.Beside(end, 16));
    const Entity car = scene.SendCar(way, length - 12);
    const auto isInCrossing = [&] { return scene.IsInCrossing(scene.PathOf(car)); };
    bool isSeenBeyond = false;  // by those who follow it over the crossing, or they would run into it
    for (float seconds = 0; seconds < 60 && isInCrossing(); seconds += 0.2f) {
        scene.City.Run(0.2f);
        const auto* round = entities.TryGet<const TrafficWayRoundComponent>(car);
        isSeenBeyond |= round && entities.Single<TrafficObstacles>().Cars->Find(round->EndPath, car);
    }
    EXPECT_FALSE(isInCrossing());
    EXPECT_TRUE(isSeenBeyond);
}

// They bar the way on and the turn to the left, so the first one at the line gets by in the outer lane.
TEST(PlayerCars, LeftInTheInnerLaneOverACrossingKeepNobodyOutOfIt) {
    const struct {
        WorldSimulationType World;
        bool IsAdmitted;       // it has its turn already when somebody leaves the car before it
        float BehindLine = 6;  // metres; nearer than that, it keeps the first one a little before his place at the line
        float Length = 0;      // of the first one, who may have to back up to turn out; 0: a car's
    } cases[] = {{WorldSimulationType::Pellow, false},      {WorldSimulationType::Pellow, true},
                 {WorldSimulationType::Pellow, false, 5},   {WorldSimulationType::Pellow, false, 6, 11.5f},
                 {WorldSimulationType::HybridScene, false}, {WorldSimulationType::HybridScene, true}};
    for (const auto& [world, isAdmitted, behindLine, length] : cases) {
        SCOPED_TRACE(fmt::format("world {}, admitted {}, {} m", static_cast<int>(world), isAdmitted, behindLine));
        LeftCarScene scene(world, 20, /*lanes=*/2);
        const PathGraph& graph = scene.Graph;
        const auto fits = [&](int path) {
            const PathData& data = graph.GetPathData(path);
            const auto beside = graph.GetParallelPaths(path);
            if (!data.HasOption(PathOptions::EnterOfCrossroad) || data.IntersectedCount <= 4 || beside.empty()) return false;
            const PositionOnRoad line = graph.GetPositionOnRoad(path, 0);
            return Dot(graph.GetStartPosition(beside.front()) - line.Position, Cross(Up, line.Direction)) > 0;
        };
        const int way = scene.FindPath(fits);
        const int street = graph.GetConnectedByPaths(way).front();
        const PositionOnRoad at = graph.GetPositionOnRoad(way, behindLine);
        scene.PutAt(scene.Beside(at, 16) - at.Direction * 20.0f);
        const float place = graph.GetPathData(street).PathLength - 12;
        const Entity car = scene.SendCar(street, place);
        if (length > 0) scene.MakeLong(car, length);
        const auto* gate = scene.Entities().Single<TrafficObstacles>().Crossroads->GateOf(street);
        ASSERT_TRUE(!isAdmitted || scene.RunUntil(60, [&] { return gate->IsOpen; }));
        scene.LeaveCar(at);
        EXPECT_TRUE(scene.RunUntil(90, [&] { return scene.PathOf(car) != street; }));
    }
}

// Whoever stands between it and the crossing, or the bend, has to back up into that first.
TEST(PlayerCars, LeftBetweenTwoLanesJustBehindACrossingOrABendArePassed) {
    for (const bool isCrossing : {true, false}) {
        SCOPED_TRACE(isCrossing);
        LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/2);
        const PathGraph& graph = scene.Graph;
        const int inner = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.PathLength > 80 && data.HasOncomingLane() && !graph.GetParallelPaths(path).empty() &&
                   scene.IsInCrossing(graph.GetConnectedByPaths(path).front()) == isCrossing;
        });
        const int outer = graph.GetParallelPaths(inner).front();
        const PositionOnRoad at = graph.GetPositionOnRoad(outer, 11);
        scene.LeaveCar(at, {.Aside = -3.2f, .Degrees = 56});
        scene.PutAt(scene.Beside(at, 12));
        const Entity car = scene.SendCar(outer, 0);
        EXPECT_TRUE(scene.RunUntil(30, [&] { return scene.MetresPast(at, car) > 6; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// Over a wide crossing. The street before it has no other way on.
int FindOnlyWayWithLaneBeside(const LeftCarScene& scene) {
    const PathGraph& graph = scene.Graph;
    return scene.FindPath([&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               !graph.GetParallelPaths(path).empty() &&
               graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() == 1;
    });
}

// A bus has no room behind the crossing to turn out, and no other way on. It takes the lane beside over the crossing.
TEST(PlayerCars, LeftShortlyBehindAWideCrossingKeepNoBusBeforeThat) {
    LeftCarScene scene(WorldSimulationType::Pellow, 20, /*lanes=*/2);
    const PathGraph& graph = scene.Graph;
    const int way = FindOnlyWayWithLaneBeside(scene);
    const int street = graph.GetConnectedByPaths(way).front();
    const PositionOnRoad at = graph.GetPositionOnRoad(graph.GetConnectedPaths(way).front(), 17);
    scene.LeaveCar(at, {.Aside = 1.2f, .Degrees = 13, .Model = scene.Lorry()});
    scene.PutAt(scene.Beside(at, 12));
    const Entity bus = scene.SendCar(street, graph.GetPathData(street).PathLength - 15);
    scene.MakeLong(bus);
    EXPECT_TRUE(scene.RunUntil(90, [&] { return scene.MetresPast(at, bus) > 10; }));
}

// Nor can the first one take the lane beside over the crossing. He changes lanes before that, and turns off.
TEST(PlayerCars, LeftBetweenTwoLanesOverAWideCrossingKeepNobodyBeforeThat) {
    LeftCarScene scene(WorldSimulationType::Pellow, 20, /*lanes=*/3);
    const PathGraph& graph = scene.Graph;
    const int way = FindOnlyWayWithLaneBeside(scene);
    const int street = graph.GetConnectedByPaths(way).front();
    const PositionOnRoad at = graph.GetPositionOnRoad(way, graph.GetPathData(way).PathLength - 0.5f);
    scene.LeaveCar(at, {.Aside = -3, .Degrees = 10, .Model = scene.Lorry()});
    scene.PutAt(scene.Beside(at, 12));
    const Entity car = scene.SendCar(street, graph.GetPathData(street).PathLength - 15);
    EXPECT_TRUE(scene.RunUntil(150, [&] { return scene.IsInCrossing(scene.PathOf(car)); }));
    EXPECT_EQ(scene.Figures().RedLightRuns, 0);
}

// Two drivers wait side by side on the piece of the street before it. Neither of the two lanes is free farther on.
TEST(PlayerCars, LeftBetweenTwoLanesBehindAShortPieceSendNobodyToTheOtherOne) {
    LeftCarScene scene(WorldSimulationType::Pellow, [](CityPlan& plan) {
        plan.Cars = 0, plan.ParkingStreets = 1;
        plan.Roads.Lanes = 3;
    });
    const PathGraph& graph = scene.Graph;
    const int before = scene.FindPath([&](int path) {
        const std::optional<int> next = graph.FindNextPiece(path);
        return !scene.IsInCrossing(path) && next && graph.GetPathData(*next).HasOption(PathOptions::HasBays);
    });
    const int beside = graph.GetParallelPaths(before).front();
    const int outer = graph.GetPathData(before).HasOncomingLane() ? beside : before;
    const PositionOnRoad at = graph.GetPositionOnRoad(*graph.FindNextPiece(outer), 3);
    scene.LeaveCar(at, {.Aside = -1.8f, .Degrees = 127});
    scene.PutAt(scene.Beside(at, 12));
    const float length = graph.GetPathData(before).PathLength;
    const Entity one = scene.SendCar(before, length - 5), other = scene.SendCar(beside, length - 5);
    std::set<int> passed;
    EXPECT_TRUE(scene.RunUntil(60, [&] {
        for (const Entity car : {one, other})
            if (scene.MetresPast(at, car) > 5) passed.insert(car.Index);
        return passed.size() == 2;
    }));
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

// A bus that comes out of a turn stands before the beginning of its lane, and of the one beside. Or it backs up into the turn.
TEST(PlayerCars, LeftShortlyBehindATurnKeepNoBusInThat) {
    struct Case {
        float Behind;  // metres
        bool IsLorry;
        HowLeft How;
    };
    for (const auto& [behind, isLorry, how] :
         {Case{15.6f, true, {.Aside = 1.2f}}, {20, false, {.Aside = -2, .Degrees = -40}}}) {
        SCOPED_TRACE(behind);
        LeftCarScene scene(WorldSimulationType::Pellow, 0, /*lanes=*/2);
        const PathGraph& graph = scene.Graph;
        const int turn = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            return scene.IsInCrossing(path) && data.PathRoadType == PathRoadType::TurnRoad && data.PathLength < 20 &&
                   !graph.GetParallelPaths(graph.GetConnectedPaths(path).front()).empty();
        });
        const PositionOnRoad at = graph.GetPositionOnRoad(graph.GetConnectedPaths(turn).front(), behind);
        scene.LeaveCar(at, {how.Aside, how.Degrees, isLorry ? scene.Lorry() : 0});
        scene.PutAt(scene.Beside(at, 12));
        const Entity bus = scene.SendCar(turn, 2);
        scene.MakeLong(bus);
        EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, bus) > 5; }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// Of two lanes, the outer one may lead on by that turn only. The first one before it takes the other lane.
TEST(PlayerCars, LeftInTheOnlyWayOnKeepNobodyBeforeIt) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        bool IsInCrossing;
        float Beyond;  // metres behind the end of the turn
        float Length;  // of the first one
    } cases[] = {{Pellow, true, 14, 8.4f}, {Pellow, true, -7, 4.8f}, {HybridScene, false, -18, 4.8f}};
    for (const auto& [world, isInCrossing, beyond, length] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m", static_cast<int>(world), beyond));
        LeftCarScene scene(world, 20, /*lanes=*/2);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int turn = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            const auto before = graph.GetConnectedByPaths(path);
            return data.PathRoadType == PathRoadType::TurnRoad &&
                   data.HasOption(PathOptions::EnterOfCrossroad) == isInCrossing && before.size() == 1 &&
                   graph.GetConnectedPaths(before.front()).size() == 1 && !graph.GetParallelPaths(before.front()).empty() &&
                   (isInCrossing ? data.PathLength < 20 : data.PathLength > 32);
        });
        const int street = graph.GetConnectedByPaths(turn).front();
        const float turnLength = graph.GetPathData(turn).PathLength;
        const PositionOnRoad at = beyond > 0 ? graph.GetPositionOnRoad(graph.GetConnectedPaths(turn).front(), beyond)
                                             : graph.GetPositionOnRoad(turn, turnLength + beyond);
        scene.LeaveCar(at);
        scene.PutAt(scene.Beside(at, 12));
        const Entity car = scene.SendCar(street, graph.GetPathData(street).PathLength - 25);
        entities.Edit<BoundsComponent>(car).Size.z = length;
        const auto isWaiting = [&] {
            const int path = scene.PathOf(car);
            return path == street || std::ranges::count(graph.GetParallelPaths(street), path) > 0;
        };
        EXPECT_TRUE(scene.RunUntil(120, [&] { return !isWaiting(); }));
    }
}

TEST(PlayerCars, LeftInTheMiddleOfACrossingLetALorryTurnOffBefore) {
    LeftCarScene scene(WorldSimulationType::Pellow, 20);
    const PathGraph& graph = scene.Graph;
    const auto fits = [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() > 2;
    };
    const int way = scene.FindPath(fits);
    const int street = graph.GetConnectedByPaths(way).front();
    const PositionOnRoad middle = graph.GetPositionOnRoad(way, 12);
    scene.LeaveCar(middle, {.Aside = -1.8f});
    scene.PutAt(scene.Beside(middle, 12) - middle.Direction * 20.0f);
    const Entity lorry = scene.SendCar(street, graph.GetPathData(street).PathLength - 12);
    scene.MakeLong(lorry);
    EXPECT_TRUE(scene.RunUntil(120, [&] { return scene.PathOf(lorry) != street; }));
}

// It bars all ways of one lane, so the first one there tries each of them in vain, and has to creep past.
TEST(PlayerCars, LeftAslantInACrossingKeepNobodyBeforeTheLine) {
    LeftCarScene scene(WorldSimulationType::Pellow, 150);
    const PathGraph& graph = scene.Graph;
    const int way = scene.FindPath([&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() > 2;
    });
    const PositionOnRoad middle = graph.GetPositionOnRoad(way, 10);
    scene.LeaveCar(middle, {.Aside = -3.8f, .Degrees = 117, .Model = scene.Lorry()});
    scene.PutAt(scene.Beside(middle, 16));
    World::Default().SwitchSystem<LeftCarSystem>(false);  // as if somebody looked at it
    scene.City.Run(240);
    const TrafficFigures& figures = scene.Figures();
    EXPECT_EQ(figures.Stuck + figures.RemovedStuck + figures.Overlaps, 0);
}

TEST(PlayerCars, LeftJustBehindACrossingKeepNobodyInIt) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Lane, Behind;  // metres
    } cases[] = {{Pellow, 6, 6}, {Pellow, 2, 2}, {HybridScene, 6, 2}, {HybridScene, 2, 6}};
    for (const auto& [world, lane, behind] : cases) {
        SCOPED_TRACE(fmt::format("world {}, lane {}, {} m", static_cast<int>(world), lane, behind));
        const auto inACar = [](CityPlan& plan) {
            plan.Roads.Lanes = 2;
            plan.Cars = 60;
            StartInACar(plan);
        };
        LeftCarScene scene(world, inACar, PlayerControllerType::BuiltIn, Vec3(lane, 0, behind - 116));
        EntityManager& entities = scene.Entities();
        const LocalToWorld place = entities.Get<LocalToWorld>(scene.Car());
        scene.City.Run(10);  // somebody may come up behind him
        scene.PressE();
        scene.PutAt(place.Position + place.Rotation * Right * 11.0f);
        std::map<int, int> standing;  // seconds, by car
        int longest = 0;
        for (int second = 0; second < 40; ++second) {
            scene.City.Run(1);
            Query<const SpeedComponent, const TrafficPathComponent, On<TrafficTag>>(entities).Each(
                [&](Entity car, const SpeedComponent& speed, const TrafficPathComponent& path) {
                    const int own = path.CurrentGlobalPathIndex;
                    const bool isInCrossing = scene.Graph.Exist(own) && scene.IsInCrossing(own);
                    int& seconds = standing[car.Index];
                    seconds = isInCrossing && speed.Value < 0.1f ? seconds + 1 : 0;
                    longest = std::max(longest, seconds);
                });
        }
        EXPECT_LT(longest, 15);
    }
}

// The tail of a lorry reaches into the lane. Its nose is on the pavement, beside the first car of the queue or ahead of it.
TEST(PlayerCars, LeftHalfOnThePavementArePassed) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Aside, Ahead;       // metres to its middle, from that of the lane and from the first car's nose
        float Degrees;            // from the street's direction to the right
        bool IsOncomingLaneFull;  // it leaves enough room in the lane
    } cases[] = {{HybridScene, 4.5f, 0.6f, 108, false}, {Pellow, 3.4f, 12, 23, true}, {HybridScene, 3.4f, 12, 23, true}};
    for (const auto& [world, aside, ahead, degrees, isOncomingLaneFull] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} degrees", static_cast<int>(world), degrees));
        LeftCarScene scene(world, 20);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindStreet();
        constexpr float Along = 40;
        const Entity car = scene.SendCar(street, Along);
        const float nose = Along + entities.Get<BoundsComponent>(car).Size.z / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, nose + ahead);
        scene.LeaveCar(at, {aside, degrees, scene.Lorry()});
        if (isOncomingLaneFull) {
            const int oncoming = graph.GetPathData(street).OncomingLane;
            const float place = graph.GetPathData(oncoming).PathLength - graph.GetDistanceToEnd(oncoming, at.Position);
            scene.SetTopSpeed(scene.SendCar(oncoming, place), 0);
        }
        scene.PutAt(scene.Beside(at, 12));
        EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, car) > 8; }));
    }
}

// A bus has just enough room beside it in its own lane, and no other way.
TEST(PlayerCars, LeftOnTheLineInTheMiddleArePassedByABus) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 20);
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindStreet();
        const PositionOnRoad at = graph.GetPositionOnRoad(street, 50);
        scene.LeaveCar(at, {-2.45f, 14});
        scene.PutAt(scene.Beside(at, 12));
        const Entity bus = scene.SendCar(street, 15);
        scene.MakeLong(bus);
        EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, bus) > 10; }));
    }
}

// He was on his way over the crossing, and can't get back from the pavement.
TEST(PlayerCars, LeftAgainstADriverWhomTheyShovedAsideKeepNobodyBeforeACrossing) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 20);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int way = FindWayOverCrossing(scene);
        const int street = graph.GetConnectedByPaths(way).front();
        const PositionOnRoad line = graph.GetPositionOnRoad(way, 0);
        const Vec3 before = line.Direction * -4.0f;
        const Entity shoved = scene.SendCar(way, 0);
        PutCar(entities, shoved, {scene.Beside(line, 7) + before, LookRotation(line.Direction)});
        scene.SetTopSpeed(shoved, 0);
        scene.LeaveCar(line, {7, 90});
        scene.PutAt(scene.Beside(line, 14) + before);
        const Entity next = scene.SendCar(street, graph.GetPathData(street).PathLength - 6);
        scene.City.Run(2);
        entities.Add(shoved, TrafficWaitsAsideComponent{.Lane = way, .FreeHalfWidth = 5, .Gap = line.Position});
        EXPECT_TRUE(scene.RunUntil(120, [&] { return scene.MetresPast(line, next) > 5; }));
    }
}

// The first one back out of its way may stand in the crossing.
TEST(PlayerCars, LeftNoseToNoseWithOneWhoLeavesACrossingArePassed) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 20);
        const PathGraph& graph = scene.Graph;
        const int way = FindWayOverCrossing(scene);
        const int street = graph.GetConnectedPaths(way).front();
        const PositionOnRoad at = graph.GetPositionOnRoad(street, 6);
        const Entity first = scene.SendCar(street, 0), second = scene.SendCar(way, graph.GetPathData(way).PathLength - 7);
        scene.LeaveCar(at, {.Degrees = 180});
        scene.PutAt(scene.Beside(at, 12));
        EXPECT_TRUE(
            scene.RunUntil(90, [&] { return std::min(scene.MetresPast(at, first), scene.MetresPast(at, second)) > 5; }));
    }
}

// It leaves enough room in the other lane, and both drivers want that at the same time.
TEST(PlayerCars, LeftAcrossOneLaneArePassedFromBothSides) {
    LeftCarScene scene(WorldSimulationType::Pellow, 20);
    const PathGraph& graph = scene.Graph;
    const int street = scene.FindStreet();
    const float middle = graph.GetPathData(street).PathLength / 2;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
    scene.LeaveCar(at, {2.5f, 259, scene.Lorry()});
    scene.PutAt(scene.Beside(at, 12));
    const Entity cars[] = {scene.SendCar(street, middle - 12),
                           scene.SendCar(graph.GetPathData(street).OncomingLane, middle - 23, scene.Lorry())};
    const auto havePassed = [&] { return scene.MetresPast(at, cars[0]) > 10 && scene.MetresPast(at, cars[1]) < -10; };
    EXPECT_TRUE(scene.RunUntil(60, havePassed));
}

// The other driver would get past the car, but then stand face to face with the first one, who stands half in his lane.
TEST(PlayerCars, LeftBeforeADriverWhoIsHalfInTheOtherLaneLeadNobodyTowardsHim) {
    LeftCarScene scene(WorldSimulationType::HybridScene, 0);
    const PathGraph& graph = scene.Graph;
    const int street = scene.FindStreet();
    const float middle = graph.GetPathData(street).PathLength / 2;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
    scene.LeaveCar(at, {-1.2f, -20});
    scene.PutAt(scene.Beside(at, 12));
    const Entity first = scene.SendCar(street, middle - 12);
    const float speed = scene.SetTopSpeed(first, 0);
    PutCar(scene.Entities(), first, {scene.Beside(at, -2.6f) - at.Direction * 12.0f, LookRotation(at.Direction)});
    scene.City.Run(3);
    const Entity second = scene.SendCar(graph.GetPathData(street).OncomingLane, middle - 15);
    scene.City.Run(45);
    EXPECT_GT(scene.MetresPast(at, second), 12);
    scene.SetTopSpeed(first, speed);
    EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, first) > 10 && scene.MetresPast(at, second) < -20; }));
}

// It has room in its lane, and a lorry right behind it has not. The lorry waits for a driver on the other side.
TEST(PlayerCars, LeftOnTheLineInTheMiddleKeepNoCarBeforeALorry) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        LeftCarScene scene(world, 0);
        const int street = scene.FindStreet(), oncoming = scene.Graph.GetPathData(street).OncomingLane;
        constexpr float Place = 19;  // metres behind the crossing that the lorry has come over
        const PositionOnRoad at = scene.Graph.GetPositionOnRoad(oncoming, Place);
        scene.LeaveCar(at, {.Aside = -2.8f, .Degrees = 171});
        scene.PutAt(scene.Beside(at, 12));
        scene.SendCar(street, scene.Graph.GetPathData(street).PathLength - Place - 13);
        const Entity car = scene.SendCar(oncoming, 12);
        scene.SendCar(oncoming, 5, scene.Lorry());
        EXPECT_TRUE(scene.RunUntil(20, [&] { return scene.MetresPast(at, car) > 5; }));
    }
}

// There is just enough room to come back and wait before the line.
TEST(PlayerCars, LeftAslantBeforeACrossingArePassedAtRed) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    const PathGraph& graph = scene.Graph;
    const int street = FindStreetWithLight(scene);
    const float place = graph.GetPathData(street).PathLength - 18;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, place);
    scene.LeaveCar(at, {.Aside = -1.4f, .Degrees = 33});
    scene.PutAt(scene.Beside(at, 12));
    const auto isRed = [&] { return IsRedAtEndOf(scene, street); };
    ASSERT_TRUE(scene.RunUntil(90, [&] { return !isRed(); }) && scene.RunUntil(90, isRed));
    const Entity car = scene.SendCar(street, place - 20);
    EXPECT_TRUE(scene.RunUntil(20, [&] { return scene.MetresPast(at, car) > 8; }));
    EXPECT_TRUE(isRed());
    EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.MetresPast(at, car) > 25; }));
    EXPECT_EQ(scene.Figures().Overlaps + scene.Figures().RedLightRuns, 0);
}

// A driver has to stand for somebody on his way past, until he has lost his green. He may be in the oncoming lane then.
TEST(PlayerCars, LeftBeforeACrossingLeadNobodyOverTheLineAtRed) {
    for (const bool isLorry : {false, true}) {
        SCOPED_TRACE(isLorry ? "lorry" : "car");
        LeftCarScene scene(WorldSimulationType::Pellow, 20);
        EntityManager& entities = scene.Entities();
        const PathGraph& graph = scene.Graph;
        const int street = FindStreetWithLight(scene);
        const float length = graph.GetPathData(street).PathLength;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, length - (isLorry ? 12 : 7));
        scene.LeaveCar(at, {.Aside = isLorry ? 0.0f : 2.0f, .Model = isLorry ? scene.Lorry() : 0});
        scene.PutAt(scene.Beside(at, 12));
        const Entity car = scene.SendCar(street, length - 40);
        const auto metresPast = [&] { return scene.MetresPast(at, car); };
        const auto runUntil = [&](const auto& isDone) {
            for (int tenth = 0; tenth < 1200 && !isDone(); ++tenth) scene.City.Run(0.1);
            EXPECT_TRUE(isDone());
        };
        runUntil([&] { return metresPast() > 0; });
        TrafficStateExtension::SetIdleState(entities, car, TrafficIdleState::UserCreated, /*isGiven=*/true);
        runUntil([&] { return IsRedAtEndOf(scene, street); });
        TrafficStateExtension::SetIdleState(entities, car, TrafficIdleState::UserCreated, /*isGiven=*/false);
        runUntil([&] { return metresPast() > 20; });
        EXPECT_EQ(scene.Figures().RedLightRuns, 0);
    }
}

// Astride the middle or aslant, one shortly behind the other. Both queues want the room between them.
TEST(PlayerCars, LeftNearEachOtherArePassedFromBothSides) {
    using enum WorldSimulationType;
    struct Place {
        float ToTheLeft, Degrees;  // metres from the middle of the lane
    };
    const struct {
        WorldSimulationType World;
        Place First, Second;
        float Ahead;  // metres from the first to the second
    } cases[] = {{Pellow, {0, 0}, {2, 25}, 27},
                 {HybridScene, {2, 0}, {4, 200}, 20},
                 {Pellow, {2, 0}, {0, 20}, 15},
                 {HybridScene, {1.4f, 0}, {2, 25}, 20},
                 {Pellow, {2, -25}, {4, 180}, 15}};
    for (const auto& [world, first, second, ahead] : cases) {
        SCOPED_TRACE(fmt::format("{} m and {} m aside, {} m ahead", first.ToTheLeft, second.ToTheLeft, ahead));
        LeftCarScene scene(world, 0);
        const PathGraph& graph = scene.Graph;
        const int street = scene.FindStreet(90);
        const float middle = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
        scene.PutAt(scene.Beside(at, 12));
        const auto leave = [&](float along, const Place& place) {
            scene.LeaveCar({at.Position + at.Direction * along, at.Direction}, {-place.ToTheLeft, place.Degrees});
        };
        leave(-ahead / 2, first);
        leave(ahead / 2, second);
        std::vector<std::pair<Entity, float>> cars;  // and which way they drive
        for (const float behind : {14, 22}) {
            const float along = middle - ahead / 2 - behind;
            cars.emplace_back(scene.SendCar(street, along), 1.0f);
            cars.emplace_back(scene.SendCar(graph.GetPathData(street).OncomingLane, along), -1.0f);
        }
        std::set<int> passed;
        for (int second = 0; second < 90 && passed.size() < cars.size(); ++second) {
            scene.City.Run(1);
            for (const auto& [car, way] : cars)
                if (scene.MetresPast(at, car) * way > ahead / 2 + 4) passed.insert(car.Index);
        }
        EXPECT_EQ(passed.size(), cars.size());
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// A driver has got past the first one, half in his lane, and stands where others come round the third. He can't back up.
TEST(PlayerCars, LeftInARowSendNobodyBackWhoIsBetweenThem) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    const PathGraph& graph = scene.Graph;
    constexpr float Place = 60, Back = 14, Opposite = 12;  // metres
    const int street = scene.FindStreet(), oncoming = graph.GetPathData(street).OncomingLane;
    const float opposite = graph.GetPathData(street).PathLength - Place + Opposite;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, Place);
    scene.LeaveCar(graph.GetPositionOnRoad(street, Place - Back), {.Aside = 1.8f});
    scene.LeaveCar(at);
    scene.LeaveCar(graph.GetPositionOnRoad(oncoming, opposite));
    scene.PutAt(scene.Beside(at, 14));
    const Entity cars[] = {scene.SendCar(street, Place - 8), scene.SendCar(street, Place - Back - 8)},
                 others[] = {scene.SendCar(oncoming, opposite - 14), scene.SendCar(oncoming, opposite - 24)};
    EXPECT_TRUE(scene.RunUntil(60, [&] {
        return std::ranges::all_of(cars, [&](Entity car) { return scene.MetresPast(at, car) > 10; }) &&
               std::ranges::all_of(others, [&](Entity car) { return scene.MetresPast(at, car) < -Back - 12; });
    }));
}

// A street with one lane each way. Nobody drives there but those whom a test sends.
struct CarLeftBeforeABend : LeftCarScene {
    CarLeftBeforeABend(WorldSimulationType world, float toBend, const HowLeft& left = {}) : LeftCarScene(world, 0) {
        Street = FindPath([&](int path) { return Graph.GetPathData(path).PathLength > 80 && LeadsToBend(Graph, path); });
        OncomingInBend = Graph.GetPathData(*Graph.FindNextPiece(Street)).OncomingLane;
        Place = Graph.GetPathData(Street).PathLength - toBend;
        At = Graph.GetPositionOnRoad(Street, Place);
        LeaveCar(At, left);
        PutAt(Beside(At, 12));
    }
    bool HasPassed(Entity car) { return MetresPast(At, car) > 5; }

    int Street = -1, OncomingInBend = -1;
    float Place = 0;  // metres along the street
    PositionOnRoad At;
};

// A long vehicle that has got round it waits before the bend for somebody in that. There is no place behind it to come back to.
TEST(PlayerCars, LeftShortlyBeforeABendKeepNobodyInTheOncomingLane) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        CarLeftBeforeABend scene(world, 19);
        scene.SetTopSpeed(scene.SendCar(scene.OncomingInBend, 10), 0);
        const Entity first = scene.SendCar(scene.Street, scene.Place - 16, scene.Lorry()),
                     second = scene.SendCar(scene.Street, scene.Place - 28);
        scene.City.Run(60);
        EXPECT_TRUE(scene.HasPassed(first));
        const Vec3 waits = scene.Entities().Get<LocalTransform>(second).Position;
        EXPECT_LT(Distance(scene.Graph.GetClosestPoint(scene.Street, waits), waits), 0.5f);
    }
}

// It would be back in its lane only in the bend, where the two would touch.
TEST(PlayerCars, LeftShortlyBeforeABendLeadNoBusIntoThatBesideAnotherCar) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        CarLeftBeforeABend scene(world, 16, {1.8f, 103});
        const Entity inBend = scene.SendCar(scene.OncomingInBend, 12), bus = scene.SendCar(scene.Street, scene.Place - 18);
        scene.MakeLong(bus);
        const float speed = scene.SetTopSpeed(inBend, 0);
        scene.City.Run(30);
        EXPECT_FALSE(scene.HasPassed(bus));
        scene.SetTopSpeed(inBend, speed);
        EXPECT_TRUE(scene.RunUntil(30, [&] { return scene.HasPassed(bus); }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// A driver has come to stand half beside it, since it is not in his lane, and is not let into the bend.
TEST(PlayerCars, LeftBesideTheLaneWhereABendBeginsKeepNobodyBeforeThat) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        CarLeftBeforeABend scene(world, 2.5f, {2.8f, 166});
        const Entity car = scene.SendCar(scene.Street, scene.Place - 30);
        EXPECT_TRUE(scene.RunUntil(60, [&] { return scene.HasPassed(car); }));
    }
}

// A driver waits there for the oncoming lane. He backed up to where he can turn out, which is before his piece of the street.
TEST(Wrecks, ShortlyBehindABendLetALorryStandWhereItWaits) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    EntityManager& entities = scene.Entities();
    const PathGraph& graph = scene.Graph;
    const int before = scene.FindPath([&](int path) { return LeadsToBend(graph, path); });
    const int street = *graph.FindNextPiece(*graph.FindNextPiece(before));
    constexpr float Place = 15;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, Place);
    scene.PutAt(scene.Beside(at, 12));
    const Entity wreck = scene.SendCar(street, Place), car = scene.SendCar(street, Place - 11, scene.Lorry());
    entities.Switch<AliveTag>(wreck, false);
    const int oncoming = graph.GetPathData(street).OncomingLane;
    const Entity beside = scene.SendCar(oncoming, graph.GetPathData(oncoming).PathLength - Place);
    for (const Entity standing : {wreck, beside}) scene.SetTopSpeed(standing, 0);
    scene.City.Run(20);
    const Vec3 waits = entities.Get<LocalTransform>(car).Position;
    for (int second = 0; second < 20; ++second) {
        scene.City.Run(1);
        EXPECT_LT(Distance(entities.Get<LocalTransform>(car).Position, waits), 0.5f);
    }
}

}  // namespace
}  // namespace city
