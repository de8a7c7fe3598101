/*
 * Builds navigation meshes over small worlds of planes, boxes and ramps and checks where one can
 * stand and which way a path takes. NearestPoint and Plan are given no mesh: they search what is
 * there at that moment, and a filter picks agent type, world, areas and costs. A bare NavMesh
 * needs Cover and then Build. With a TestSquare the boxes are placed first, then its surface is
 * built, by hand or by running frames.
 */
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/entities/EntityManager.h"
#include "engine/navigation/Components.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/ScenePhysics.h"
#include "tests/engine/navigation/TestSquare.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

using Navigation::NearestPoint;
using Navigation::Plan;

const Vec3 South{0, 0, -10}, North{0, 0, 10};
const NavSource Plain{.Shapes = {{PhysicsShape::Plane()}}};

// The short reach makes this ask about the spot itself, as a longer one would find the mesh beside
// a hole.
bool IsOnMesh(const Vec3& point, const NavFilter& filter = {}) { return NearestPoint(point, 0.1f, filter).has_value(); }

TEST(NavPlans, AreStraightInTheOpenHoweverTheTilesLie) {
    NavMesh mesh(Plain, {.TileSize = 8});
    ASSERT_TRUE(mesh.Cover({Vec3(-20), Vec3(20)}));
    mesh.Build();
    RandomGenerator random(3);
    const auto somewhere = [&] { return Vec3(random.NextFloat(-20, 20), 0, random.NextFloat(-20, 20)); };
    for (int i = 0; i < 200; ++i) {
        const Vec3 from = somewhere(), to = somewhere();
        const NavPath path = Plan(from, to);
        // Corners leaves out the start and ends with the target, so a straight way has exactly
        // one, even where it crosses from tile to tile.
        ASSERT_EQ(path.Corners.size(), 1u) << i;
        EXPECT_LT(Distance(path.Corners[0], to), 0.002);
    }
}

TEST(NavPlans, LeadRoundAHouseAndNeverIntoIt) {
    TestSquare square;
    // The house covers x from -3 to 5, which makes the way round its left side the shorter one.
    // The mesh ends about 0.5 m before a wall, hence the corner at -3.5.
    square.Box({1, 4, 0}, {8, 8, 8});
    square.Surface.Build();
    const NavPath path = Plan(South, North);
    EXPECT_EQ(path.Status, NavPathStatus::Complete);
    ASSERT_GE(path.Corners.size(), 3u);
    EXPECT_NEAR(std::ranges::min(path.Corners, {}, &Vec3::x).x, -3.5, 0.25);
    // The walls are 4 m from the middle and the mesh begins about 0.5 m beyond them, so only mesh
    // inside the house could be found.
    EXPECT_FALSE(NearestPoint({1, 0, 0}, 4));

    const NavPath toRoof = Plan(South, {1, 8, 0});
    EXPECT_EQ(toRoof.Status, NavPathStatus::Partial);
    EXPECT_NEAR(toRoof.Corners.back().y, 0, 0.01);
    for (const Vec3& nowhere : {Vec3(0, 0, 100), Vec3(NAN, 0, 0), Vec3(1e30f)}) {
        EXPECT_EQ(Plan(South, nowhere).Status, NavPathStatus::Invalid);
        EXPECT_EQ(Plan(nowhere, South).Status, NavPathStatus::Invalid);
    }
}

TEST(NavPlans, KeepToCheapAreas) {
    TestSquare square;
    // Both boxes have their top at 0, flush with the floor, so they change the area and not the
    // height. The road covers x from -15 to 5 and leaves only the right side free.
    square.Box({-5, -0.5f, 0}, {20, 1, 8}).Add<NavMeshModifier>().area = NavArea::Road;
    square.Box({0, -0.5f, 13}, {30, 1, 2}).Add<NavMeshModifier>().area = NavArea::Pedestrians;
    square.Surface.Build();
    EXPECT_EQ(Plan(South, North).Corners.size(), 1u);
    // With a cost of 100 for the road, the detour round its end at x = 5 beats the 8 m across it.
    EXPECT_GE(Plan(South, North, {.Costs = {1, 100, 1}}).Corners.front().x, 4.9);
    EXPECT_NEAR(NearestPoint(Zero, 20, {.Areas = MaskOf(NavArea::Pedestrians)})->z, 12, 0.3);
}

TEST(NavPlans, OfAnEntityComeBackwardsAndAFailureLastsUntilTheNext) {
    TestSquare square;
    square.Box({1, 1, 0}, {4, 2, 2});
    square.Surface.Build();
    EntityManager entities;
    const Entity walker = entities.Create(ComponentSet());
    Navigation::AddPlanComponents(entities, walker);
    for (const bool isReachable : {true, false, true}) {
        EXPECT_EQ(Navigation::PlanFor(entities, walker, South, isReachable ? North : North * 3.5f), isReachable);
        EXPECT_EQ(entities.IsOn<NavPathFailedTag>(walker), !isReachable);
        const auto waypoints = entities.Buffer<NavWaypointElement>(walker);
        ASSERT_EQ(waypoints.empty(), !isReachable);
        if (!isReachable) continue;
        // The first waypoint is the target and the last one the corner to walk to next, here near
        // the box, whose front is at z = -1.
        EXPECT_LT(Distance(waypoints[0].Position, North), 0.01);
        EXPECT_NEAR(waypoints[waypoints.size() - 1].Position.z, -1.3, 0.5);
    }
}

TEST(NavSurfaces, FollowRampsAndLeaveOutWhatMovesOrIsTooSteep) {
    TestSquare square;
    SceneObject& ramp = square.Stage.Create("Ramp", &square.Surface.Owner());
    // The first two triangles rise 3 m over 10 m, about 17 degrees. The third rises 5 m over 2 m,
    // about 68 degrees, and must carry no mesh.
    ramp.Add<MeshCollider>().SetMesh(
        {{{-2, 0, 0}, {2, 0, 0}, {2, 3, 10}, {-2, 3, 10}, {10, 3, 10}, {10, 8, 12}, {5, 3, 10}}, {0, 1, 2, 0, 2, 3, 4, 5, 6}});
    square.Box({-8, 1, 0}, Vec3(2)).Get<BoxCollider>()->SetTrigger(true);
    square.Box({-8, 1, 4}, Vec3(2)).Add<RigidBody>();
    square.Box({-8, 1, 8}, Vec3(2)).Add<NavMeshModifier>().ignore = true;
    square.Box({8, 0, 0}, {3, 0.1f, 3}).Add<NavMeshModifier>().area = NavArea::NotWalkable;
    square.Surface.Build();

    for (const float z : {2.0f, 5.0f, 9.0f}) EXPECT_NEAR(NearestPoint({0, z * 0.3f, z}, 1)->y, z * 0.3f, 0.15);
    EXPECT_EQ(Plan(South, {0, 2.7f, 9}).Status, NavPathStatus::Complete);
    for (const Vec3& free : {Vec3(-8, 0, 0), Vec3(-8, 0, 4), Vec3(-8, 0, 8), Vec3(0, 0, 9)}) EXPECT_TRUE(IsOnMesh(free));
    EXPECT_FALSE(NearestPoint({8, 0, 0}, 1));
    EXPECT_FALSE(NearestPoint({9, 5, 11}, 1));
}

TEST(NavSurfaces, StandSideBySideForTypesAndWorlds) {
    TestSquare square;
    for (const float x : {-8.5f, 8.5f}) square.Box({x, 1, 0}, {15, 2, 1});  // a gate of 2 m
    auto& forCars = square.Surface.Owner().Add<NavMeshSurface>();
    forCars.AgentType = NavAgentType::Car;
    // A car needs 2.4 m and the gate has 2. The walls reach x = 16, past the floor's edge at 15,
    // so there is no way round them either.
    forCars.Radius = 1.2f;
    // One tile a frame isn't enough for the whole floor, so the first frame must leave this
    // surface unfinished.
    forCars.tilesPerFrame = 1;

    Scene& instance = square.Stage.CreateScene("Instance");
    ScenePhysics::GiveOwnWorld(instance, Zero);
    SceneObject& field = square.Stage.Create("Field");
    square.Stage.MoveToScene(field, instance);
    field.Add<PlaneCollider>();
    field.Add<NavMeshSurface>().Build();

    square.Stage.Frame();
    EXPECT_FALSE(forCars.IsBuilt());
    ASSERT_TRUE(square.RunUntil(1, [&] { return forCars.IsBuilt(); }));
    EXPECT_EQ(Plan(South, North).Status, NavPathStatus::Complete);
    EXPECT_EQ(Plan(South, North, {.AgentType = NavAgentType::Car}).Status, NavPathStatus::Partial);
    EXPECT_FALSE(IsOnMesh({5, 0, 0}));
    EXPECT_TRUE(IsOnMesh({5, 0, 0}, {.WorldOf = &field}));

    square.Obstacle(South, {.Carve = true});
    square.Run(0.2f);
    EXPECT_FALSE(IsOnMesh(South));
    EXPECT_TRUE(IsOnMesh(South, {.WorldOf = &field}));

    for (const bool isOn : {false, true}) {
        forCars.SetEnabled(isOn);
        EXPECT_EQ(IsOnMesh(North, {.AgentType = NavAgentType::Car}), isOn);
    }
}

TEST(NavSurfaces, RefuseAWorldOfTooManyTiles) {
    TestSquare square(5000);
    const LogCapture log;
    square.Surface.Build();
    EXPECT_TRUE(log.Contains("larger tileSize"));
    EXPECT_FALSE(square.Surface.IsBuilt());
}

TEST(NavMeshes, ComeAndGoWithWhatTheyCover) {
    NavMesh mesh(Plain, {.TileSize = 8});
    for (const Vec3& middle : {Zero, Vec3(100, 0, -50), Zero}) {
        // Covering another box gives up the tiles of the last one: the second round loses the
        // origin and the third brings it back.
        ASSERT_TRUE(mesh.Cover({middle - 10.0f, middle + 10.0f}));
        mesh.Build();
        EXPECT_TRUE(IsOnMesh(middle + Right * 9.0f));
        EXPECT_EQ(IsOnMesh(Zero), middle == Zero);
    }
}

TEST(NavHoles, AreWidenedAndComeWhenTheirBoxHasStoodForAWhile) {
    TestSquare square;
    SceneObject& car = square.Obstacle(Zero, {.Size = {2, 2, 4}, .Carve = true, .CarveOnlyStationary = true}).Owner();
    car.SetRotation(AngleAxis(30, Up));
    square.Run(0.4f);
    EXPECT_TRUE(IsOnMesh(Zero));
    square.Run(0.2f);
    // Half the box's width of 2 m and 0.5 m of widening give 1.5 m, measured across its short
    // side.
    EXPECT_NEAR(Length(*NearestPoint(Zero, 3)), 1.5, 0.25);
    EXPECT_GT(Plan(South, North).Corners.size(), 1u);

    // A shift of 5 cm keeps the hole. The next one, of 45 cm, counts as moving and fills it within
    // three frames.
    car.SetPosition(Right * 0.05f);
    square.Run(0.05f);
    EXPECT_FALSE(IsOnMesh(Zero));
    car.SetPosition(Right * 0.5f);
    square.Run(0.05f);
    EXPECT_EQ(Plan(South, North).Corners.size(), 1u);
}

TEST(NavHoles, HundredsChangeAtOnce) {
    TestSquare square(60);
    // Twelve in a row, 4 m apart, from -22 to 22: i = 13 gives (-18, 0, -18).
    const auto placeOf = [](int i) { return Vec3(i % 12 * 4 - 22, 0, i / 12 * 4 - 22); };
    std::vector<NavMeshObstacle*> boxes;
    for (int i = 0; i < 144; ++i) boxes.push_back(&square.Obstacle(placeOf(i), {.Carve = true}));
    for (const bool isOn : {true, false}) {
        for (NavMeshObstacle* box : boxes) box->SetEnabled(isOn);
        square.Run(0.05f);
        for (int i = 0; i < 144; ++i) ASSERT_EQ(IsOnMesh(placeOf(i)), !isOn) << i;
    }
}

}  // namespace
}  // namespace engine
