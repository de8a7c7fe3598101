#include "engine/scene/Stage.h"
#include "tests/city/player/LeftCarScene.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// The player has left his car in a lane, and shoves the next driver who comes.
struct Shove {
    explicit Shove(WorldSimulationType world)
        : Player(world, [](CityPlan& plan) {
              static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 30, .People = 0, .Seed = 5};
              StartInACar(plan);
          }) {
        Player.City.Run(2);
        Own = Player.Car();
        Lane = Entities.Get<LocalTransform>(Own);
        Player.GetOut();
        Player.PutAt(Lane.Position + Lane.Right() * 30.0f);
        Query<const LocalTransform, On<TrafficTag, HasDriverTag>> drivers(Entities);
        for (int frame = 0; frame < 5400 && !Driver; ++frame) {
            Player.City.Frame();
            drivers.Each([&](Entity car, const LocalTransform& at) {
                const Vec3 way = Conjugate(Lane.Rotation) * (at.Position - Lane.Position);
                if (std::abs(way.x) < 0.6f && way.z < -7 && way.z > -14) Driver = car;
            });
        }
    }
    void PutOnLane(Entity car, const Vec3& place, float yaw) {
        PutCar(Entities, car, {Lane.Position + Lane.Rotation * place + Up * 0.05f, AngleAxis(yaw, Up) * Lane.Rotation});
    }
    float MetresAway() { return Distance(Entities.Get<LocalTransform>(Driver).Position, Lane.Position); }

    Thief Player;
    EntityManager& Entities = Player.Entities();
    Entity Own, Driver;
    LocalTransform Lane;
};

// Past his next waypoints, or past the end of his path as well.
TEST(ShovedCars, GoOnFromWhereTheyAre) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        for (const float metres : {10.0f, 50.0f}) {
            SCOPED_TRACE(fmt::format("{} m in world {}", metres, static_cast<int>(world)));
            Shove shove(world);
            ASSERT_TRUE(shove.Driver);
            shove.PutOnLane(shove.Driver, {-6.5f, 0, metres}, 0);
            float farthest = 0;
            for (int second = 0; second < 60; ++second) {
                shove.Player.City.Run(1);
                farthest = std::max(farthest, shove.MetresAway());
            }
            EXPECT_GT(farthest, 150);
        }
    }
}

// He has left it before the nose of one whom he has shoved onto the other pavement.
TEST(ShovedCars, GetRoundWhoeverStandsInTheirWay) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        Shove shove(world);
        ASSERT_TRUE(shove.Driver);
        shove.PutOnLane(shove.Driver, {-6.5f, 0, 0}, -30);
        shove.PutOnLane(shove.Own, {-9.1f, 0, 4.5f}, 60);
        shove.Player.City.Run(60);
        EXPECT_GT(shove.MetresAway(), 30);
    }
}

// On the far side of the oncoming lane, after a blow from behind.
TEST(ShovedCars, MakeWayForWhoeverComesTowardsThem) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        SCOPED_TRACE(static_cast<int>(world));
        Shove shove(world);
        ASSERT_TRUE(shove.Driver);
        shove.PutOnLane(shove.Driver, {-5, 0, 0}, 0);
        shove.PutOnLane(shove.Own, {-5, 0, -4.1f}, 0);
        shove.Player.City.Run(0.2);
        shove.PutOnLane(shove.Own, {30, 0, 0}, 0);
        const PathGraph& graph = shove.Entities.Single<PathGraph>();
        const int lane = shove.Entities.Get<TrafficPathComponent>(shove.Driver).CurrentGlobalPathIndex;
        const int oncoming = graph.GetPathData(lane).OncomingLane;
        const Vec3 ahead = shove.Lane.Position + shove.Lane.Forward() * 10.0f;
        const float along = graph.GetPathData(oncoming).PathLength - graph.GetDistanceToEnd(oncoming, ahead);
        const Entity other = TrafficSpawnUtils::Spawn(
            shove.Entities, 0, TrafficSpawnUtils::OnPath(graph, shove.Entities.Single<RuntimePathDataRef>(), oncoming, along));
        const auto metresAhead = [&](Entity car) {
            return Dot(shove.Entities.Get<LocalTransform>(car).Position - shove.Lane.Position, shove.Lane.Forward());
        };
        const auto havePassed = [&] { return metresAhead(shove.Driver) > 20 && metresAhead(other) < -8; };
        for (int second = 0; second < 30 && !havePassed(); ++second) shove.Player.City.Run(1);
        EXPECT_TRUE(havePassed());
    }
}

// One who was turned across the lanes of those who come towards him, with his nose to his own side, has no room to turn there.
TEST(ShovedCars, GetOutOfTheOncomingLanesWhileOthersWaitForThem) {
    const struct {
        WorldSimulationType World;
        int Lanes;
        float Aside;  // metres from his lane
    } cases[] = {
        {WorldSimulationType::Pellow, 2, 8}, {WorldSimulationType::HybridScene, 2, 8}, {WorldSimulationType::Pellow, 1, 4}};
    for (const auto& [world, lanes, aside] : cases) {
        SCOPED_TRACE(fmt::format("world {}, {} lanes", static_cast<int>(world), lanes));
        LeftCarScene scene(world, 0, lanes);
        const PathGraph& graph = scene.Graph;
        const int lane = scene.FindPath([&](int path) {
            const PathData& data = graph.GetPathData(path);
            return data.PathLength > 80 && data.HasOncomingLane() && data.ParallelCount == lanes - 1;
        });
        const PositionOnRoad at = graph.GetPositionOnRoad(lane, 45);
        scene.PutAt(scene.Beside(at, 18));
        const Entity shoved = scene.SendCar(lane, 45);
        const int oncoming = graph.GetPathData(lane).OncomingLane;
        std::vector<int> theirLanes{oncoming};
        std::ranges::copy(graph.GetParallelPaths(oncoming), std::back_inserter(theirLanes));
        std::vector<Entity> others;
        for (const int their : theirLanes) {
            for (const float ahead : {5.0f, 13.0f}) {
                others.push_back(scene.SendCar(their, graph.GetPathData(their).PathLength -
                                                          graph.GetDistanceToEnd(their, at.Position + at.Direction * ahead)));
            }
        }
        PutCar(scene.Entities(), shoved, {scene.Beside(at, -aside), LookRotation(AngleAxis(90, Up) * at.Direction)});
        scene.Entities().Add<TrafficCustomRaycastTargetTag>(shoved);  // as after a blow
        EXPECT_TRUE(scene.RunUntil(60, [&] {
            std::erase_if(others, [&](Entity other) { return scene.MetresPast(at, other) < -8; });
            return others.empty() && std::abs(scene.MetresPast(at, shoved)) > 8;
        }));
        EXPECT_EQ(scene.Figures().Overlaps, 0);
    }
}

// One who was turned a little in his lane reaches into the oncoming one with his nose only.
TEST(ShovedCars, AreSeenByWhoeverComesTowardsTheirNose) {
    LeftCarScene scene(WorldSimulationType::Pellow, 0);
    const PathGraph& graph = scene.Graph;
    const int lane = scene.FindStreet();
    const PositionOnRoad at = graph.GetPositionOnRoad(lane, 40);
    scene.PutAt(scene.Beside(at, 18));
    const Entity shoved = scene.SendCar(lane, 40);
    scene.SetTopSpeed(shoved, 0);
    PutCar(scene.Entities(), shoved, {scene.Beside(at, -1.1f), LookRotation(AngleAxis(-40, Up) * at.Direction)});
    scene.Entities().Add<TrafficCustomRaycastTargetTag>(shoved);  // as after a blow
    scene.SendCar(graph.GetPathData(lane).OncomingLane, 10);
    scene.City.Run(15);
    EXPECT_EQ(scene.Figures().Overlaps, 0);
}

}  // namespace
}  // namespace city
