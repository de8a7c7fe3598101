#include "city/core/HybridEntity.h"
#include "city/player/PlayerSession.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "city/traffic/obstacles/TrafficObstacles.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/entities/World.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"
#include "tests/city/player/Thief.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

namespace city {

struct TrafficFiguresSystem;

namespace {

// Nobody sits in it.
Entity LeaveCar(Thief& thief, const Vec3& position, const Vec3& forward, int model = 0) {
    SceneObject* left =
        thief.City.Stage().FindFirst<PlayerCarSpawner>()->Spawn(model, {.At = RigidTransform{position, LookRotation(forward)}});
    const Entity car = left->Get<IHybridEntityRef>()->RelatedEntity();
    thief.Entities().Remove<PlayerTag>(car);
    return car;
}

// The first path that fits, or else Count().
int FindPath(const PathGraph& graph, const auto& fits) {
    int path = 0;
    while (path < graph.Count() && !fits(path)) ++path;
    return path;
}

// Straight on, and not on the edge of the city.
int FindWayOverCrossing(const PathGraph& graph) {
    return FindPath(graph, [&](int path) {
        const PathData& data = graph.GetPathData(path);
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

// A driver, so far along the path.
Entity SendCar(Thief& thief, int path, float along, int model = 0) {
    EntityManager& entities = thief.Entities();
    const auto place =
        TrafficSpawnUtils::OnPath(entities.Single<PathGraph>(), entities.Single<RuntimePathDataRef>(), path, along);
    return TrafficSpawnUtils::Spawn(entities, model, place);
}

// Who starts in a car stands in a lane. Those behind stop or go round, and nobody runs into it.
TEST(PlayerCars, LeftInALaneHoldUpTheTraffic) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan&) {
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
        });
        EntityManager& entities = thief.Entities();
        const Entity car = thief.Car();
        ASSERT_TRUE(car && !thief.Character());
        const LocalToWorld place = entities.Get<LocalToWorld>(car);
        thief.PressE();
        EXPECT_TRUE(thief.Character());
        float nearestBehind = INFINITY;
        for (int second = 0; second < 60; ++second) {
            thief.City.Run(1);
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
        PlayerSession::Forget();
        const auto inACar = [](CityPlan& plan) {
            plan.Roads.Lanes = 2;
            plan.Cars = 60;  // in full streets, whoever waits may not find a gap for minutes
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
        };
        constexpr Vec3 OuterLane{6, 0, -72};  // halfway between two crossings
        Thief thief(world, inACar, PlayerControllerType::BuiltIn, OuterLane);
        EntityManager& entities = thief.Entities();
        const LocalToWorld place = entities.Get<LocalToWorld>(thief.Car());
        thief.PressE();
        thief.PutAt(place.Position + place.Rotation * Right * 11.0f);  // out of everybody's way
        std::set<int> waited;
        bool hasPassed = false;
        for (int second = 0; second < 120 && !hasPassed; ++second) {
            thief.City.Run(1);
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
                 {Pellow, true, 3.2f, 96, 11, 0, true}, {HybridScene, true, 3.2f, 96, 11, 0, true}};
    for (const auto& [world, isLorry, aside, degrees, behind, length, isLaneBesideFull] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} degrees", static_cast<int>(world), degrees));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) {
            plan.Cars = 20;
            plan.Roads.Lanes = 2;
        });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            const auto beside = graph.GetParallelPaths(path);
            if (graph.GetPathData(path).PathLength < 80 || beside.empty()) return false;
            const PositionOnRoad at = graph.GetPositionOnRoad(path, 0);
            return Dot(graph.GetStartPosition(beside.front()) - at.Position, Cross(Up, at.Direction)) < 0;
        });
        ASSERT_LT(street, graph.Count());
        const float place = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, place);
        const Vec3 right = Cross(Up, at.Direction);
        const int lorry = thief.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
        LeaveCar(thief, at.Position + right * aside, AngleAxis(degrees, Up) * at.Direction, isLorry ? lorry : 0);
        thief.PutAt(at.Position + right * 12.0f);
        // Somebody stands where it begins, so nobody else fits in there.
        if (isLaneBesideFull)
            entities.Edit<TrafficSettingsComponent>(SendCar(thief, graph.GetParallelPaths(street).front(), 8)).MaxSpeed = 0;
        const Entity first = SendCar(thief, street, place - behind);
        if (length > 0) entities.Edit<BoundsComponent>(first).Size = {2.5f, 3, length};
        const auto isBehind = [&] { return Dot(entities.Get<LocalTransform>(first).Position - at.Position, at.Direction) < 5; };
        for (int second = 0; second < 90 && isBehind(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isBehind());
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
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) {
            plan.Cars = 0;
            plan.Roads.Lanes = 2;
        });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int inner = FindPath(graph, [&](int path) {
            return graph.GetPathData(path).PathLength > 80 && graph.GetPathData(path).HasOncomingLane() &&
                   !graph.GetParallelPaths(path).empty();
        });
        ASSERT_LT(inner, graph.Count());
        const int outer = graph.GetParallelPaths(inner).front();
        const float place = graph.GetPathData(outer).PathLength - toLine;
        const PositionOnRoad at = graph.GetPositionOnRoad(outer, place);
        const Vec3 right = Cross(Up, at.Direction);
        const int lorry = thief.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
        LeaveCar(thief, at.Position + right * aside, AngleAxis(degrees, Up) * at.Direction, lorry);
        thief.PutAt(at.Position + right * 12.0f);
        std::vector<Entity> cars;
        for (const int lane : {inner, outer})
            for (const float behind : {14, 25}) cars.push_back(SendCar(thief, lane, place - behind));
        std::set<int> passed;
        for (int second = 0; second < 120 && passed.size() < cars.size(); ++second) {
            thief.City.Run(1);
            for (const Entity car : cars)
                if (Dot(entities.Get<LocalTransform>(car).Position - at.Position, at.Direction) > 4) passed.insert(car.Index);
        }
        EXPECT_EQ(passed.size(), cars.size());
        EXPECT_EQ(entities.Single<TrafficFigures>().Overlaps, 0);
    }
}

// Nobody gets past one that stands across the only two lanes.
TEST(PlayerCars, LeftAcrossAStreetStandAtTheKerbOnceNobodyLooks) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 0; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.HasOncomingLane() && data.PathLength > 80;
        });
        ASSERT_LT(street, graph.Count());
        const int oncoming = graph.GetPathData(street).OncomingLane;
        const float middle = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
        const Vec3 right = Cross(Up, at.Direction),
                   centre = (at.Position + graph.GetClosestPoint(oncoming, at.Position)) * 0.5f;
        const int lorry = thief.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
        const Entity left = LeaveCar(thief, centre, right, lorry);
        const auto isAcross = [&] {
            return std::abs(Dot(entities.Get<LocalToWorld>(left).Rotation * Forward, at.Direction)) < 0.5f;
        };
        const Entity cars[] = {SendCar(thief, street, middle - 30), SendCar(thief, oncoming, middle - 30)};
        thief.PutAt(centre + right * 8.0f - at.Direction * 14.0f);
        const SceneCamera& camera = *SceneCamera::Main(thief.City.Stage());
        auto& leash = dynamic_cast<LeashCamera&>(*camera.Owner().Get<CameraDirector>()->Live());
        const float ahead = glm::degrees(std::atan2(at.Direction.x, at.Direction.z));
        leash.FaceAlong(ahead);
        thief.City.Run(100);
        EXPECT_TRUE(isAcross()) << "he still sees it";

        leash.FaceAlong(ahead + 180);
        const auto isWaiting = [&](Entity car) {
            const LocalTransform& place = entities.Get<LocalTransform>(car);
            return Dot(centre - place.Position, place.Forward()) > -5;
        };
        for (int second = 0; second < 90 && std::ranges::any_of(cars, isWaiting); ++second) thief.City.Run(1);
        EXPECT_FALSE(isAcross());
        EXPECT_TRUE(std::ranges::none_of(cars, isWaiting));
        EXPECT_LT(Distance(entities.Get<LocalToWorld>(left).Position, centre), 10) << "he finds it again";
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
        PlayerSession::Forget();
        const auto inACar = [](CityPlan&) {
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
        };
        Thief thief(world, inACar, PlayerControllerType::BuiltIn, Vec3(2, 0, behind - 112));
        EntityManager& entities = thief.Entities();
        const Vec3 place = entities.Get<LocalToWorld>(thief.Car()).Position;
        if (next != 0) {
            SceneObject* other = thief.City.Stage().FindFirst<PlayerCarSpawner>()->Spawn(
                0, {.At = RigidTransform{place + Forward * next, Identity}});
            entities.Remove<PlayerTag>(other->Get<IHybridEntityRef>()->RelatedEntity());  // nobody sits in it
        }
        thief.City.Run(10);  // a queue builds up behind him
        Entity first;
        float nearest = 20;
        Query<const LocalToWorld, On<TrafficTag>>(entities).Each([&](Entity car, const LocalToWorld& at) {
            const Vec3 way = place - at.Position;
            if (std::abs(way.x) < 1 && way.z > 0 && way.z < nearest) nearest = way.z, first = car;
        });
        ASSERT_TRUE(first);
        entities.Edit<LocalTransform>(first).Position += Forward * tooNear;
        thief.PressE();
        thief.PutAt(place + Right * 11.0f);
        std::set<int> waited, passed, oncoming;
        const auto isOver = [&](int second) { return second >= 90 && std::min(passed.size(), oncoming.size()) >= 3; };
        for (int second = 0; second < 240 && !isOver(second); ++second) {
            thief.City.Run(1);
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
        const TrafficFigures& figures = entities.Single<TrafficFigures>();
        EXPECT_EQ(figures.Overlaps + figures.RedLightRuns + figures.OffRoad, 0);
    }
}

// Somebody ahead of the driver stops for a while, so he would rather be in the other lane.
TEST(TrafficCars, DoNotTurnTowardsAPlayerWhoStandsBetweenTwoLanes) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) {
            plan.Cars = 0;
            plan.Roads.Lanes = 2;
        });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(
            graph, [&](int path) { return graph.GetPathData(path).PathLength > 80 && !graph.GetParallelPaths(path).empty(); });
        ASSERT_LT(street, graph.Count());
        const float middle = graph.GetPathData(street).PathLength / 2;
        const Vec3 at = graph.GetPositionOnRoad(street, middle).Position,
                   ahead = graph.GetPositionOnRoad(street, middle).Direction;
        const Vec3 player = (at + graph.GetClosestPoint(graph.GetParallelPaths(street).front(), at)) * 0.5f;
        thief.PutAt(player);
        const Entity stopped = SendCar(thief, street, middle + 9), next = SendCar(thief, street, middle - 25);
        const float speed = std::exchange(entities.Edit<TrafficSettingsComponent>(stopped).MaxSpeed, 0.0f);
        const auto isBehind = [&] { return Dot(entities.Get<LocalTransform>(next).Position - at, ahead) < 5; };
        thief.City.Run(10);
        entities.Edit<TrafficSettingsComponent>(stopped).MaxSpeed = speed;
        for (int second = 0; second < 15 && isBehind(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isBehind());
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
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 20; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.HasOncomingLane() && data.PathLength > 80;
        });
        ASSERT_LT(street, graph.Count());
        const float middle = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
        const Vec3 right = Cross(Up, at.Direction), left = at.Position + right * aside;
        const Vec3 forward = AngleAxis(-aslant, Up) * at.Direction, door = left - Cross(Up, forward) * metresToDoor;
        LeaveCar(thief, left, forward);
        thief.PutAt(comesBack ? at.Position + right * 12.0f : door);
        const int lane = isOncoming ? graph.GetPathData(street).OncomingLane : street;
        const float along = graph.GetPathData(lane).PathLength - graph.GetDistanceToEnd(lane, at.Position);
        const Entity car = SendCar(thief, lane, along - (isOncoming ? 20 : 14));
        const Vec3 ahead = isOncoming ? -at.Direction : at.Direction;
        const auto isBehind = [&](float metres) {
            return Dot(entities.Get<LocalTransform>(car).Position - at.Position, ahead) < -metres;
        };
        if (comesBack) {
            for (int frame = 0; frame < 60 * 60 && isBehind(5.5f); ++frame) thief.City.Frame();
            ASSERT_TRUE(isBehind(4.5f));
            thief.PutAt(door);
        }
        for (int frame = 0; frame < 60 * 60 && isBehind(-5); ++frame) {
            thief.City.Frame();
            ASSERT_FALSE(IsInACar(entities, door));
        }
        EXPECT_FALSE(isBehind(-5));
    }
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
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 20; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int way = FindWayOverCrossing(graph);
        ASSERT_LT(way, graph.Count());
        const Entity car = SendCar(thief, way, 1);
        if (length > 0) entities.Edit<BoundsComponent>(car).Size = {2.5f, 3, length};
        const PositionOnRoad at = graph.GetPositionOnRoad(way, 1 + entities.Get<BoundsComponent>(car).Size.z / 2 + ahead);
        const Vec3 place = at.Position + Cross(Up, at.Direction) * aside;
        thief.PutAt(place);
        const auto isPast = [&] { return Dot(entities.Get<LocalTransform>(car).Position - place, at.Direction) > 5; };
        int frame = 0;
        for (; frame < 90 * 60 && !isPast(); ++frame) {
            thief.City.Frame();
            ASSERT_FALSE(IsInACar(entities, place));
        }
        EXPECT_GT(frame, 10 * 60);
        EXPECT_TRUE(isPast());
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
    } cases[] = {{.World = WorldSimulationType::Pellow, .ToEnd = 50, .HasOncoming = true},
                 {.World = WorldSimulationType::HybridScene, .ToEnd = 50, .HasOncoming = true},
                 {.World = WorldSimulationType::Pellow, .ToEnd = 1},
                 // It would stand in the oncoming lane.
                 {.World = WorldSimulationType::Pellow, .ToEnd = 50, .Length = 11.5f, .Next = 19, .Waits = true}};
    for (const auto& [world, toEnd, length, next, hasOncoming, waits] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} m before the end, length {}", static_cast<int>(world), toEnd, length));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 0; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.HasOncomingLane() && data.PathLength > 80;
        });
        ASSERT_LT(street, graph.Count());
        const float along = graph.GetPathData(street).PathLength - toEnd;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, along);
        thief.PutAt(at.Position);
        const auto stop = [&](Entity car) { entities.Edit<TrafficSettingsComponent>(car).MaxSpeed = 0; };
        if (next > 0) stop(SendCar(thief, street, along + next));
        const int oncoming = graph.GetPathData(street).OncomingLane;
        if (hasOncoming) stop(SendCar(thief, oncoming, graph.GetPathData(oncoming).PathLength - along));
        const float half = std::max(length, 5.0f) / 2;
        const Entity car = SendCar(thief, street, along - half - 3);
        if (length > 0) entities.Edit<BoundsComponent>(car).Size = {2.5f, 3, length};
        const auto isPast = [&] { return Dot(entities.Get<LocalTransform>(car).Position - at.Position, at.Direction) > half; };
        for (int frame = 0; frame < 45 * 60 && !isPast(); ++frame) {
            thief.City.Frame();
            ASSERT_FALSE(IsInACar(entities, at.Position));
        }
        EXPECT_EQ(isPast(), !waits);
        EXPECT_EQ(entities.Single<TrafficFigures>().Overlaps, 0);
    }
}

// They choose again when they have waited at the line for long, but in another turn they would meet those who turn there.
TEST(TrafficCars, KeepToTheirWayOverACrossingOnceTheyCreepPastAPlayerBeforeIt) {
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 0; });
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const int street = FindPath(
        graph, [&](int path) { return graph.GetPathData(path).HasOncomingLane() && graph.GetConnectedPaths(path).size() > 1; });
    ASSERT_LT(street, graph.Count());
    const float length = graph.GetPathData(street).PathLength;
    thief.PutAt(graph.GetPositionOnRoad(street, length - 1).Position);
    const Entity car = SendCar(thief, street, length - 7);
    for (int frame = 0; frame < 60 * 60 && !entities.Has<TrafficWayRoundComponent>(car); ++frame) thief.City.Frame();
    ASSERT_TRUE(entities.Has<TrafficWayRoundComponent>(car));
    const int way = entities.Get<TrafficWayRoundComponent>(car).EndPath;
    const auto ways = graph.GetConnectedPaths(street);
    const int other = ways.front() == way ? ways.back() : ways.front();
    TrafficPathEntry::SetNext(entities, car, entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(other), other);
    thief.City.Frame();
    EXPECT_EQ(entities.Get<TrafficDestinationComponent>(car).NextGlobalPathIndex, way);
}

// Somebody has taken it there from its driver.
void LeaveOtherCar(Thief& thief, const RigidTransform& place) {
    Query<const LocalToWorld, Touch<PooledEventTag>, On<TrafficTag>>(thief.Entities())
        .Each([&](const LocalToWorld& at, Touch<PooledEventTag> goes) {
            if (Distance(Flat(at.Position), Flat(place.Position)) < 7) goes.Switch(true);
        });
    thief.City.Run(0.1);
    SceneObject* car = thief.City.Stage().FindFirst<PlayerCarSpawner>()->Spawn(0, {.At = place});
    thief.Entities().Remove<PlayerTag>(car->Get<IHybridEntityRef>()->RelatedEntity());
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
        PlayerSession::Forget();
        const auto inACar = [](CityPlan&) {
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
        };
        Thief thief(world, inACar, PlayerControllerType::BuiltIn, Vec3(ahead == 0 ? 0.0f : 2.0f, 0, -60));
        EntityManager& entities = thief.Entities();
        const Vec3 place = entities.Get<LocalToWorld>(thief.Car()).Position, other = place + Vec3(-4, 0, ahead);
        thief.PressE();
        thief.PutAt(place + Right * 11.0f);
        thief.City.Run(later);
        if (ahead != 0) LeaveOtherCar(thief, {other, AngleAxis(180, Up)});
        const float begin = std::min(place.z, other.z) - 4, end = std::max(place.z, other.z) + 4;
        std::set<int> below, above, arrivedBelow, arrivedAbove;
        const auto countPassed = [](const std::set<int>& waited, const std::set<int>& arrived) {
            return std::ranges::count_if(waited, [&](int car) { return arrived.contains(car); });
        };
        const auto leastPassed = [&] { return std::min(countPassed(below, arrivedAbove), countPassed(above, arrivedBelow)); };
        for (int second = 0; second < 240 && leastPassed() < 4; ++second) {
            thief.City.Run(1);
            Query<const LocalToWorld, On<TrafficTag>>(entities).Each([&](Entity car, const LocalToWorld& at) {
                if (std::abs(at.Position.x) > 7 || std::abs(at.Position.z - place.z) > 45) return;
                if (at.Position.z < begin) (at.Forward().z > 0 ? below : arrivedBelow).insert(car.Index);
                if (at.Position.z > end) (at.Forward().z < 0 ? above : arrivedAbove).insert(car.Index);
            });
        }
        EXPECT_GE(leastPassed(), 4);
        const TrafficFigures& figures = entities.Single<TrafficFigures>();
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
        PlayerSession::Forget();
        Thief thief(
            world, [](CityPlan& plan) { plan.Cars = 60; }, PlayerControllerType::BuiltIn);
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const auto isBend = [&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.PathRoadType == PathRoadType::TurnRoad && data.OncomingLane >= 0 &&
                   (data.PathLength > graph.GetPathData(data.OncomingLane).PathLength) == isOutside;
        };
        const int bend = FindPath(graph, isBend);
        ASSERT_LT(bend, graph.Count());
        const PositionOnRoad at = graph.GetPositionOnRoad(bend, behind);
        const Entity car = LeaveCar(thief, at.Position, at.Direction);
        thief.PutAt(at.Position + Cross(Up, at.Direction) * (isOutside ? 9.0f : 12.0f));
        std::set<int> waited, passed;
        for (int second = 0; second < 240 && passed.size() < 3; ++second) {
            thief.City.Run(1);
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
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 20; });
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto isInCrossing = [&](int path) { return graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad); };
    const auto isLeftTurn = [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::TurnRoad && isInCrossing(path) && data.PathLength > 20 &&
               graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() > 1;
    };
    const int turn = FindPath(graph, isLeftTurn);
    ASSERT_LT(turn, graph.Count());
    const PositionOnRoad place = graph.GetPositionOnRoad(turn, 15);
    LeaveCar(thief, place.Position, Cross(Up, place.Direction));
    thief.PutAt(place.Position + Cross(Up, place.Direction) * 12.0f);
    const Entity car = SendCar(thief, turn, 2);
    const auto pathOf = [&] { return entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex; };
    for (int second = 0; second < 30 && isInCrossing(pathOf()); ++second) thief.City.Run(1);
    EXPECT_FALSE(isInCrossing(pathOf()));
}

// Who stands in the crossing already changes over to the other lane there, and gets by one that stands astride the line.
TEST(PlayerCars, LeftBetweenTwoLanesOverACrossingKeepNobodyInIt) {
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) {
        plan.Cars = 20;
        plan.Roads.Lanes = 2;
    });
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto fits = [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               data.IntersectedCount > 4 && !graph.GetParallelPaths(path).empty();
    };
    const int way = FindPath(graph, fits);
    ASSERT_LT(way, graph.Count());
    const float length = graph.GetPathData(way).PathLength;
    const PositionOnRoad end = graph.GetPositionOnRoad(way, length);
    const Vec3 beside = graph.GetClosestPoint(graph.GetParallelPaths(way).front(), end.Position);
    LeaveCar(thief, end.Position + (beside - end.Position) * 0.45f, end.Direction);
    thief.PutAt(end.Position + Cross(Up, end.Direction) * 16.0f);
    const Entity car = SendCar(thief, way, length - 12);
    const auto isInCrossing = [&] {
        const int path = entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
        return graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad);
    };
    bool isSeenBeyond = false;  // by those who follow it over the crossing, or they would run into it
    for (float seconds = 0; seconds < 60 && isInCrossing(); seconds += 0.2f) {
        thief.City.Run(0.2f);
        const auto* round = entities.TryGet<const TrafficWayRoundComponent>(car);
        isSeenBeyond |= round && entities.Single<TrafficObstacles>().Cars->Find(round->EndPath, car);
    }
    EXPECT_FALSE(isInCrossing());
    EXPECT_TRUE(isSeenBeyond);
}

// They bar the way on and the turn to the left, so the first one at the line gets by in the outer lane.
TEST(PlayerCars, LeftInTheInnerLaneOverACrossingKeepNobodyOutOfIt) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) {
            plan.Cars = 20;
            plan.Roads.Lanes = 2;
        });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const auto fits = [&](int path) {
            const PathData& data = graph.GetPathData(path);
            const auto beside = graph.GetParallelPaths(path);
            if (!data.HasOption(PathOptions::EnterOfCrossroad) || data.IntersectedCount <= 4 || beside.empty()) return false;
            const PositionOnRoad line = graph.GetPositionOnRoad(path, 0);
            return Dot(graph.GetStartPosition(beside.front()) - line.Position, Cross(Up, line.Direction)) > 0;
        };
        const int way = FindPath(graph, fits);
        ASSERT_LT(way, graph.Count());
        const int street = graph.GetConnectedByPaths(way).front();
        const PositionOnRoad at = graph.GetPositionOnRoad(way, 8);
        LeaveCar(thief, at.Position, at.Direction);
        thief.PutAt(at.Position + Cross(Up, at.Direction) * 16.0f - at.Direction * 20.0f);
        const float place = graph.GetPathData(street).PathLength - 12;
        const Entity car = SendCar(thief, street, place);
        const auto isWaiting = [&] { return entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex == street; };
        for (int second = 0; second < 90 && isWaiting(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isWaiting());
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
    } cases[] = {{Pellow, true, 14, 8.4f}, {HybridScene, false, -18, 4.8f}};
    for (const auto& [world, isInCrossing, beyond, length] : cases) {
        SCOPED_TRACE(fmt::format("world {}", static_cast<int>(world)));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) {
            plan.Cars = 20;
            plan.Roads.Lanes = 2;
        });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int turn = FindPath(graph, [&](int path) {
            const PathData& data = graph.GetPathData(path);
            const auto before = graph.GetConnectedByPaths(path);
            return data.PathRoadType == PathRoadType::TurnRoad &&
                   data.HasOption(PathOptions::EnterOfCrossroad) == isInCrossing && before.size() == 1 &&
                   graph.GetConnectedPaths(before.front()).size() == 1 && !graph.GetParallelPaths(before.front()).empty() &&
                   (isInCrossing ? data.PathLength < 20 : data.PathLength > 32);
        });
        ASSERT_LT(turn, graph.Count());
        const int street = graph.GetConnectedByPaths(turn).front();
        const float turnLength = graph.GetPathData(turn).PathLength;
        const PositionOnRoad at = beyond > 0 ? graph.GetPositionOnRoad(graph.GetConnectedPaths(turn).front(), beyond)
                                             : graph.GetPositionOnRoad(turn, turnLength + beyond);
        LeaveCar(thief, at.Position, at.Direction);
        thief.PutAt(at.Position + Cross(Up, at.Direction) * 12.0f);
        const Entity car = SendCar(thief, street, graph.GetPathData(street).PathLength - 25);
        entities.Edit<BoundsComponent>(car).Size.z = length;
        const auto isWaiting = [&] {
            const int path = entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
            return path == street || std::ranges::count(graph.GetParallelPaths(street), path) > 0;
        };
        for (int second = 0; second < 120 && isWaiting(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isWaiting());
    }
}

TEST(PlayerCars, LeftInTheMiddleOfACrossingLetALorryTurnOffBefore) {
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 20; });
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto fits = [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.PathRoadType == PathRoadType::StraightRoad && data.HasOption(PathOptions::EnterOfCrossroad) &&
               graph.GetConnectedPaths(graph.GetConnectedByPaths(path).front()).size() > 2;
    };
    const int way = FindPath(graph, fits);
    ASSERT_LT(way, graph.Count());
    const int street = graph.GetConnectedByPaths(way).front();
    const PositionOnRoad middle = graph.GetPositionOnRoad(way, 12);
    const Vec3 right = Cross(Up, middle.Direction);
    LeaveCar(thief, middle.Position - right * 1.8f, middle.Direction);
    thief.PutAt(middle.Position + right * 12.0f - middle.Direction * 20.0f);
    const Entity lorry = SendCar(thief, street, graph.GetPathData(street).PathLength - 12);
    entities.Edit<BoundsComponent>(lorry).Size = {2.5f, 3, 11.5f};
    const auto isWaiting = [&] { return entities.Get<TrafficPathComponent>(lorry).CurrentGlobalPathIndex == street; };
    for (int second = 0; second < 120 && isWaiting(); ++second) thief.City.Run(1);
    EXPECT_FALSE(isWaiting());
}

TEST(PlayerCars, LeftJustBehindACrossingKeepNobodyInIt) {
    using enum WorldSimulationType;
    const struct {
        WorldSimulationType World;
        float Lane, Behind;  // metres
    } cases[] = {{Pellow, 6, 6}, {Pellow, 2, 2}, {HybridScene, 6, 2}, {HybridScene, 2, 6}};
    for (const auto& [world, lane, behind] : cases) {
        SCOPED_TRACE(fmt::format("world {}, lane {}, {} m", static_cast<int>(world), lane, behind));
        PlayerSession::Forget();
        const auto inACar = [](CityPlan& plan) {
            plan.Roads.Lanes = 2;
            plan.Cars = 60;
            Assets::Load<PlayerSpawnDataConfig>("City/OnFoot/NewPlayer")->currentSpawnPlayerType = SpawnPlayerType::Car;
        };
        Thief thief(world, inACar, PlayerControllerType::BuiltIn, Vec3(lane, 0, behind - 116));
        EntityManager& entities = thief.Entities();
        const LocalToWorld place = entities.Get<LocalToWorld>(thief.Car());
        thief.City.Run(10);  // somebody may come up behind him
        thief.PressE();
        thief.PutAt(place.Position + place.Rotation * Right * 11.0f);
        const PathGraph& graph = entities.Single<PathGraph>();
        std::map<int, int> standing;  // seconds, by car
        int longest = 0;
        for (int second = 0; second < 40; ++second) {
            thief.City.Run(1);
            Query<const SpeedComponent, const TrafficPathComponent, On<TrafficTag>>(entities).Each(
                [&](Entity car, const SpeedComponent& speed, const TrafficPathComponent& path) {
                    const int own = path.CurrentGlobalPathIndex;
                    const bool isInCrossing =
                        graph.Exist(own) && graph.GetPathData(own).HasOption(PathOptions::EnterOfCrossroad);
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
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 20; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            return graph.GetPathData(path).HasOncomingLane() && graph.GetPathData(path).PathLength > 80;
        });
        ASSERT_LT(street, graph.Count());
        constexpr float Along = 40;
        const Entity car = SendCar(thief, street, Along);
        const float nose = Along + entities.Get<BoundsComponent>(car).Size.z / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, nose + ahead);
        const Vec3 right = Cross(Up, at.Direction);
        const int lorry = thief.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
        LeaveCar(thief, at.Position + right * aside, AngleAxis(degrees, Up) * at.Direction, lorry);
        if (isOncomingLaneFull) {
            const int oncoming = graph.GetPathData(street).OncomingLane;
            const float place = graph.GetPathData(oncoming).PathLength - graph.GetDistanceToEnd(oncoming, at.Position);
            entities.Edit<TrafficSettingsComponent>(SendCar(thief, oncoming, place)).MaxSpeed = 0;
        }
        thief.PutAt(at.Position + right * 12.0f);
        const auto isBehind = [&] { return Dot(entities.Get<LocalTransform>(car).Position - at.Position, at.Direction) < 8; };
        for (int second = 0; second < 60 && isBehind(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isBehind());
    }
}

// A bus has just enough room beside it in its own lane, and no other way.
TEST(PlayerCars, LeftOnTheLineInTheMiddleArePassedByABus) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 20; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            return graph.GetPathData(path).HasOncomingLane() && graph.GetPathData(path).PathLength > 80;
        });
        ASSERT_LT(street, graph.Count());
        const PositionOnRoad at = graph.GetPositionOnRoad(street, 50);
        const Vec3 right = Cross(Up, at.Direction);
        LeaveCar(thief, at.Position - right * 2.45f, AngleAxis(14, Up) * at.Direction);
        thief.PutAt(at.Position + right * 12.0f);
        const Entity bus = SendCar(thief, street, 15);
        entities.Edit<BoundsComponent>(bus).Size = {2.5f, 3, 11.5f};
        const auto isBehind = [&] { return Dot(entities.Get<LocalTransform>(bus).Position - at.Position, at.Direction) < 10; };
        for (int second = 0; second < 60 && isBehind(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isBehind());
    }
}

// He was on his way over the crossing, and can't get back from the pavement.
TEST(PlayerCars, LeftAgainstADriverWhomTheyShovedAsideKeepNobodyBeforeACrossing) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 20; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int way = FindWayOverCrossing(graph);
        ASSERT_LT(way, graph.Count());
        const int street = graph.GetConnectedByPaths(way).front();
        const PositionOnRoad line = graph.GetPositionOnRoad(way, 0);
        const Vec3 right = Cross(Up, line.Direction);
        const auto place = [&](float aside, float before) { return line.Position + right * aside - line.Direction * before; };
        const Entity shoved = SendCar(thief, way, 0);
        PutCar(entities, shoved, {place(7, 4), LookRotation(line.Direction)});
        entities.Edit<TrafficSettingsComponent>(shoved).MaxSpeed = 0;
        LeaveCar(thief, place(7, 0), right);
        thief.PutAt(place(14, 4));
        const Entity next = SendCar(thief, street, graph.GetPathData(street).PathLength - 6);
        const auto isWaiting = [&] {
            return Dot(entities.Get<LocalTransform>(next).Position - line.Position, line.Direction) < 5;
        };
        thief.City.Run(2);
        entities.Add(shoved, TrafficWaitsAsideComponent{.Lane = way, .FreeHalfWidth = 5, .Gap = line.Position});
        for (int second = 0; second < 120 && isWaiting(); ++second) thief.City.Run(1);
        EXPECT_FALSE(isWaiting());
    }
}

// The first one back out of its way may stand in the crossing.
TEST(PlayerCars, LeftNoseToNoseWithOneWhoLeavesACrossingArePassed) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 20; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int way = FindWayOverCrossing(graph);
        ASSERT_LT(way, graph.Count());
        const int street = graph.GetConnectedPaths(way).front();
        const PositionOnRoad at = graph.GetPositionOnRoad(street, 6);
        const Entity first = SendCar(thief, street, 0), second = SendCar(thief, way, graph.GetPathData(way).PathLength - 7);
        LeaveCar(thief, at.Position, -at.Direction);
        thief.PutAt(at.Position + Cross(Up, at.Direction) * 12.0f);
        const auto isBehind = [&](Entity car) {
            return Dot(entities.Get<LocalTransform>(car).Position - at.Position, at.Direction) < 5;
        };
        for (int seconds = 0; seconds < 90 && (isBehind(first) || isBehind(second)); ++seconds) thief.City.Run(1);
        EXPECT_FALSE(isBehind(first));
        EXPECT_FALSE(isBehind(second));
    }
}

// It leaves enough room in the other lane, and both drivers want that at the same time.
TEST(PlayerCars, LeftAcrossOneLaneArePassedFromBothSides) {
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 20; });
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const int street = FindPath(graph, [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.HasOncomingLane() && data.PathLength > 80;
    });
    ASSERT_LT(street, graph.Count());
    const float middle = graph.GetPathData(street).PathLength / 2;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
    const Vec3 right = Cross(Up, at.Direction);
    const int lorry = thief.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
    LeaveCar(thief, at.Position + right * 2.5f, AngleAxis(259, Up) * at.Direction, lorry);
    thief.PutAt(at.Position + right * 12.0f);
    const Entity cars[] = {SendCar(thief, street, middle - 12),
                           SendCar(thief, graph.GetPathData(street).OncomingLane, middle - 23, lorry)};
    const auto metresAhead = [&](Entity car) {
        return Dot(entities.Get<LocalTransform>(car).Position - at.Position, at.Direction);
    };
    const auto havePassed = [&] { return metresAhead(cars[0]) > 10 && metresAhead(cars[1]) < -10; };
    for (int second = 0; second < 60 && !havePassed(); ++second) thief.City.Run(1);
    EXPECT_TRUE(havePassed());
}

// A driver has to stand for somebody on his way past, until he has lost his green.
TEST(PlayerCars, LeftBeforeACrossingLeadNobodyOverTheLineAtRed) {
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 20; });
    World::Default().CreateSystem<TrafficFiguresSystem>();
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const auto lightOf = [&](int path) {
        return TrafficLights::FindLight(entities, entities.Single<RuntimePathDataRef>().TryToGetConnectedNode(path), {});
    };
    const int street = FindPath(graph, [&](int path) {
        const PathData& data = graph.GetPathData(path);
        return data.HasOncomingLane() && data.PathLength > 80 && lightOf(path);
    });
    ASSERT_LT(street, graph.Count());
    const float length = graph.GetPathData(street).PathLength;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, length - 7);
    const Vec3 right = Cross(Up, at.Direction);
    LeaveCar(thief, at.Position + right * 2.0f, at.Direction);
    thief.PutAt(at.Position + right * 12.0f);
    const Entity car = SendCar(thief, street, length - 40);
    const auto metresPast = [&] { return Dot(entities.Get<LocalTransform>(car).Position - at.Position, at.Direction); };
    const auto runUntil = [&](const auto& isDone) {
        for (int tenth = 0; tenth < 1200 && !isDone(); ++tenth) thief.City.Run(0.1);
        EXPECT_TRUE(isDone());
    };
    runUntil([&] { return metresPast() > 0; });
    TrafficStateExtension::SetIdleState(entities, car, TrafficIdleState::UserCreated, /*isGiven=*/true);
    runUntil([&] { return entities.Get<LightHandlerComponent>(lightOf(street)).State == LightState::Red; });
    TrafficStateExtension::SetIdleState(entities, car, TrafficIdleState::UserCreated, /*isGiven=*/false);
    runUntil([&] { return metresPast() > 10; });
    EXPECT_EQ(entities.Single<TrafficFigures>().RedLightRuns, 0);
}

// Astride the middle or aslant, one shortly behind the other. Both queues want the room between them.
TEST(PlayerCars, LeftNearEachOtherArePassedFromBothSides) {
    using enum WorldSimulationType;
    struct Place {
        float Aside, Angle;  // metres to the left of the lane, degrees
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
        SCOPED_TRACE(fmt::format("{} m and {} m aside, {} m ahead", first.Aside, second.Aside, ahead));
        PlayerSession::Forget();
        Thief thief(world, [](CityPlan& plan) { plan.Cars = 0; });
        EntityManager& entities = thief.Entities();
        const PathGraph& graph = entities.Single<PathGraph>();
        const int street = FindPath(graph, [&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.HasOncomingLane() && data.PathLength > 90;
        });
        ASSERT_LT(street, graph.Count());
        const float middle = graph.GetPathData(street).PathLength / 2;
        const PositionOnRoad at = graph.GetPositionOnRoad(street, middle);
        const Vec3 left = Cross(at.Direction, Up);
        thief.PutAt(at.Position - left * 12.0f);
        const auto leave = [&](float along, const Place& place) {
            LeaveCar(thief, at.Position + at.Direction * along + left * place.Aside, AngleAxis(place.Angle, Up) * at.Direction);
        };
        leave(-ahead / 2, first);
        leave(ahead / 2, second);
        std::vector<std::pair<Entity, float>> cars;  // and which way they drive
        for (const float behind : {14, 22}) {
            const float along = middle - ahead / 2 - behind;
            cars.emplace_back(SendCar(thief, street, along), 1.0f);
            cars.emplace_back(SendCar(thief, graph.GetPathData(street).OncomingLane, along), -1.0f);
        }
        std::set<int> passed;
        for (int second = 0; second < 90 && passed.size() < cars.size(); ++second) {
            thief.City.Run(1);
            for (const auto& [car, way] : cars) {
                const Vec3 from = entities.Get<LocalTransform>(car).Position - at.Position;
                if (Dot(from, at.Direction) * way > ahead / 2 + 4) passed.insert(car.Index);
            }
        }
        EXPECT_EQ(passed.size(), cars.size());
        EXPECT_EQ(entities.Single<TrafficFigures>().Overlaps, 0);
    }
}

// A street with one lane each way. Nobody drives there but those whom a test sends.
struct CarLeftBeforeABend : Thief {
    CarLeftBeforeABend(WorldSimulationType world, float toBend, float aside = 0, float degrees = 0)
        : Thief(world, [](CityPlan& plan) { plan.Cars = 0; }) {
        const PathGraph& graph = Entities().Single<PathGraph>();
        Street = FindPath(graph, [&](int path) { return graph.GetPathData(path).PathLength > 80 && LeadsToBend(graph, path); });
        EXPECT_LT(Street, graph.Count());
        OncomingInBend = graph.GetPathData(*graph.FindNextPiece(Street)).OncomingLane;
        Place = graph.GetPathData(Street).PathLength - toBend;
        At = graph.GetPositionOnRoad(Street, Place);
        const Vec3 right = Cross(Up, At.Direction);
        LeaveCar(*this, At.Position + right * aside, AngleAxis(degrees, Up) * At.Direction);
        PutAt(At.Position + right * 12.0f);
    }
    Vec3 FromLeft(Entity car) { return Entities().Get<LocalTransform>(car).Position - At.Position; }
    bool HasPassed(Entity car) { return Dot(FromLeft(car), At.Direction) > 5; }

    int Street = -1, OncomingInBend = -1;
    float Place = 0;  // metres along the street
    PositionOnRoad At;
};

// A long vehicle that has got round it waits before the bend for somebody in that. There is no place behind it to come back to.
TEST(PlayerCars, LeftShortlyBeforeABendKeepNobodyInTheOncomingLane) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        CarLeftBeforeABend scene(world, 19);
        const int lorry = scene.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
        scene.Entities().Edit<TrafficSettingsComponent>(SendCar(scene, scene.OncomingInBend, 10)).MaxSpeed = 0;
        const Entity first = SendCar(scene, scene.Street, scene.Place - 16, lorry),
                     second = SendCar(scene, scene.Street, scene.Place - 28);
        scene.City.Run(60);
        EXPECT_TRUE(scene.HasPassed(first));
        EXPECT_LT(std::abs(Dot(scene.FromLeft(second), Cross(Up, scene.At.Direction))), 0.5f);
    }
}

// It would be back in its lane only in the bend, where the two would touch.
TEST(PlayerCars, LeftShortlyBeforeABendLeadNoBusIntoThatBesideAnotherCar) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        CarLeftBeforeABend scene(world, 16, 1.8f, 103);
        EntityManager& entities = scene.Entities();
        const Entity inBend = SendCar(scene, scene.OncomingInBend, 12), bus = SendCar(scene, scene.Street, scene.Place - 18);
        entities.Edit<BoundsComponent>(bus).Size = {2.5f, 3, 11.5f};
        const float speed = std::exchange(entities.Edit<TrafficSettingsComponent>(inBend).MaxSpeed, 0.0f);
        scene.City.Run(30);
        EXPECT_FALSE(scene.HasPassed(bus));
        entities.Edit<TrafficSettingsComponent>(inBend).MaxSpeed = speed;
        for (int second = 0; second < 30 && !scene.HasPassed(bus); ++second) scene.City.Run(1);
        EXPECT_TRUE(scene.HasPassed(bus));
        EXPECT_EQ(entities.Single<TrafficFigures>().Overlaps, 0);
    }
}

// A driver has come to stand half beside it, since it is not in his lane, and is not let into the bend.
TEST(PlayerCars, LeftBesideTheLaneWhereABendBeginsKeepNobodyBeforeThat) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        PlayerSession::Forget();
        CarLeftBeforeABend scene(world, 2.5f, 2.8f, 166);
        const Entity car = SendCar(scene, scene.Street, scene.Place - 30);
        for (int second = 0; second < 60 && !scene.HasPassed(car); ++second) scene.City.Run(1);
        EXPECT_TRUE(scene.HasPassed(car));
    }
}

// A driver waits there for the oncoming lane. He backed up to where he can turn out, which is before his piece of the street.
TEST(Wrecks, ShortlyBehindABendLetALorryStandWhereItWaits) {
    PlayerSession::Forget();
    Thief thief(WorldSimulationType::Pellow, [](CityPlan& plan) { plan.Cars = 0; });
    EntityManager& entities = thief.Entities();
    const PathGraph& graph = entities.Single<PathGraph>();
    const int before = FindPath(graph, [&](int path) { return LeadsToBend(graph, path); });
    ASSERT_LT(before, graph.Count());
    const int street = *graph.FindNextPiece(*graph.FindNextPiece(before));
    constexpr float Place = 15;
    const PositionOnRoad at = graph.GetPositionOnRoad(street, Place);
    thief.PutAt(at.Position + Cross(Up, at.Direction) * 12.0f);
    const int lorry = thief.City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID("Lorry");
    const Entity wreck = SendCar(thief, street, Place), car = SendCar(thief, street, Place - 11, lorry);
    entities.Switch<AliveTag>(wreck, false);
    const int oncoming = graph.GetPathData(street).OncomingLane;
    const Entity beside = SendCar(thief, oncoming, graph.GetPathData(oncoming).PathLength - Place);
    for (const Entity standing : {wreck, beside}) entities.Edit<TrafficSettingsComponent>(standing).MaxSpeed = 0;
    thief.City.Run(20);
    const Vec3 waits = entities.Get<LocalTransform>(car).Position;
    for (int second = 0; second < 20; ++second) {
        thief.City.Run(1);
        EXPECT_LT(Distance(entities.Get<LocalTransform>(car).Position, waits), 0.5f);
    }
}

}  // namespace
}  // namespace city
