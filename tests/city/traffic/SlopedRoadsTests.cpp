/*
 * Builds cities whose roads tilt, rise at crossings or run over a hump, and checks that cars,
 * houses and ground follow the heights. The three road parts change the roads while a city is
 * being built, each only if its flag is set. A test therefore sets its flag before it creates the
 * CityRun and may clear it once Start has returned. The flags are globals shared by all tests
 * here, so one left on would reshape the next city too.
 */
#include "city/core/CullPhysics.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/physics/Queries.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <map>

namespace city {

struct TrafficFiguresSystem;

namespace {

constexpr float Slope = 4;  // degrees
bool isTilted = false;
CITY_ROADS_PART(Hillside, 900) {
    // The negative angle lifts the side towards positive z, so the height is z * tan(4°): about 7
    // at z = 100, whatever x is.
    if (isTilted) city.Roads().Owner().SetRotation(AngleAxis(-Slope, Right));
}

// One arm of each crossing ends higher than the others.
bool hasHighArms = false;
CITY_ROADS_PART(HighArms, 901) {
    constexpr float Rise = 2;
    if (!hasHighArms) return;
    for (RoadSegmentCreator* crossing : city.Roads().Owner().GetAllInChildren<RoadSegmentCreator>()) {
        SceneObject& arm = crossing->TryToGetNode(0)->Owner();
        // Only the height changes, as the arm keeps its rotation. The other arms stay where they
        // are, so the crossing itself has to bridge the 2 units.
        crossing->MoveTrafficNode(*crossing->TryToGetNode(0), arm.Position() + Up * Rise, arm.Rotation());
    }
}

// On one of the streets of a ring.
bool hasHump = false;
CITY_ROADS_PART(Hump, 902) {
    // Fits the ring of HaveAllWheelsOnThem, 2 by 2 with streets of 200. Other sizes would move the
    // street away from under the hump.
    constexpr float Side = -112;
    if (!hasHump) return;
    RoadSegmentPlacer& placer = city.GetStage().Create("Placer").Add<RoadSegmentPlacer>();
    // Climbs 5 over a length of 20, about 14 degrees, stays level for 10 and comes down just as
    // steeply. The flat ends of 15 let it join the street at height 0.
    placer.AddRoadSegmentCreator()->drawnStreet.SetCustomPath(
        std::vector<Vec3>{{Side, 0, -40}, {Side, 0, -25}, {Side, 5, -5}, {Side, 5, 5}, {Side, 0, 25}, {Side, 0, 40}});
}

TEST(SlopedRoads, CarsAreOnTheRoadWhereArmsLieAtDifferentHeights) {
    hasHighArms = true;
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 40, .VisibleDistance = 300});
    ASSERT_TRUE(city.Start());
    World::Default().CreateSystem<TrafficFiguresSystem>();
    city.Run(20);
    // Cars that never move would not leave the road either, so the next check means something only
    // if they have driven.
    EXPECT_GT(city.Entities().Single<TrafficFigures>().DistanceKm, 0.3);
    EXPECT_EQ(city.Entities().Single<TrafficFigures>().OffRoad, 0);
    hasHighArms = false;
}

// Where a slope changes, a car that heads for its next waypoint has its wheels in the air or in the road.
TEST(SlopedRoads, HaveAllWheelsOnThem) {
    hasHump = true;
    // The first pair is spelled out to give the list its element type, and the others can then be
    // plain braces.
    for (const auto& [scene, bodies] : {std::pair("Scenes/City", CarBodies::None),
                                        {"Scenes/City", CarBodies::Simple},
                                        {"Scenes/City", CarBodies::Sprung},
                                        {"Scenes/HybridCity", CarBodies::Simple}}) {
        CityRun city(scene, [bodies = bodies](CityPlan& plan) {
            // Replaces just the CityValues part of the plan. Values not named here get their
            // defaults.
            static_cast<CityValues&>(plan) = {
                .Roads = {.Columns = 2, .Rows = 2, .StreetLength = 200}, .Cars = 20, .Bodies = bodies};
        });
        ASSERT_TRUE(city.Start());
        Query<On<TrafficTag>, const LocalToWorld, const CarWheelLayout> cars(city.Entities());
        LiveBodies<On<TrafficTag>, const LocalToWorld, const LocalTransform, const BoundsComponent> bodiesOfCars(
            city.Entities());
        float farthest = 0, farthestBody = 0;
        // 600 steps of 0.05 make 30 seconds. Measuring after each step catches a wheel that is off
        // the road only for a moment, at the edge of the hump.
        for (int i = 0; i < 600; ++i) {
            city.Run(0.05);
            cars.Each([&](const LocalToWorld& at, const CarWheelLayout& layout) {
                for (const CarWheel& wheel : layout.Wheels) {
                    // The radius is taken off in the car's own space, so the lowest point of the
                    // wheel tilts along with the car.
                    const Vec3 foot = at.ToWorld(wheel.Position - Up * layout.Radius);
                    farthest = std::max(farthest, std::abs(foot.y - city.Builder()->Layout()->HeightUnder(foot)));
                }
            });
            bodiesOfCars.Each([&](const LocalToWorld& seen, const LocalTransform& body, const BoundsComponent& bounds) {
                // Comparing noses instead of centres also shows a difference in tilt: with 2 from
                // centre to nose, 4 degrees shift the nose by 0.14. Where no car has a live body,
                // farthestBody stays 0.
                const Vec3 nose = Forward * (bounds.Size.z / 2);
                farthestBody = std::max(farthestBody, Distance(seen.ToWorld(nose), body.Position + body.Rotation * nose));
            });
        }
        SCOPED_TRACE(fmt::format("{} with bodies of type {}", scene, static_cast<int>(bodies)));
        EXPECT_LT(farthest, 0.15f);
        EXPECT_LT(farthestBody, 0.15f) << "shots hit the air beside a car";
    }
    hasHump = false;
}

TEST(SlopedRoads, LieOnAHillWithHouses) {
    const auto heightAt = [](const Vec3& place) { return place.z * std::tan(Slope * DegreesToRadians); };
    isTilted = true;
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0});
    ASSERT_TRUE(city.Start());
    isTilted = false;
    int houses = 0;
    for (const BlockLayout& block : city.Builder()->Layout()->Blocks) {
        for (const House& house : block.Houses) {
            const Vec3& door = house.Door.Position;
            EXPECT_NEAR(door.y, heightAt(door), 0.5f) << "a door at " << door.x << ", " << door.z;
            ++houses;
            // Starts 50 above a point just outside the door and reaches 50 below it, so ground
            // that is too high is found as well as ground that is too low.
            const auto ground = CastRay(door + house.Door.Outward + Up * 50.0f, -Up, 100);
            ASSERT_TRUE(ground) << "whoever comes out falls";
            EXPECT_NEAR(ground->Point.y, door.y, 0.3f);
        }
    }
    // Without houses the loops above would check nothing and pass.
    EXPECT_GT(houses, 20);
}

// Its tiles are laid side by side, and each finds the heights at its edges for itself.
TEST(SlopedRoads, LieOnAHillWithoutSteps) {
    isTilted = true;
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0});
    ASSERT_TRUE(city.Start());
    isTilted = false;
    const CityLayout& layout = *city.Builder()->Layout();
    std::map<std::pair<float, float>, float> heights;
    size_t corners = 0;
    for (const PhysicsShape& tile : layout.Ground()) {
        for (const Vec3& corner : tile.Mesh()->Vertices) {
            // emplace keeps an entry that is already there, so known is the height given by the
            // first tile with a corner at this place. Later tiles are compared with it exactly,
            // without tolerance.
            const float known = heights.emplace(std::pair(corner.x, corner.z), corner.y).first->second;
            ASSERT_EQ(corner.y, known) << "a step at " << corner.x << ", " << corner.z;
            ++corners;
        }
    }
    // Corners match only if x and z are equal to the last bit, so this proves that many did. Two
    // squares sharing an edge have 8 corners at 6 places, 2 more than places.
    EXPECT_GT(corners, heights.size() + 100) << "tiles that touch";
    for (const Mesh& mesh : layout.Terrain->MakeMeshes()) {
        for (const MeshVertex& seen : mesh.Vertices) {
            // Water is drawn at its own level, which says nothing about the ground.
            if (seen.Surface == Surface::Water) continue;
            ASSERT_NEAR(seen.Position.y, layout.HeightAt({seen.Position.x, seen.Position.z}), 0.02f)
                << "one sees other ground than one walks on at " << seen.Position.x << ", " << seen.Position.z;
        }
    }
}

TEST(SlopedRoads, CarryTheirCarsInBothWorlds) {
    // Stays on for the whole loop, because each scene builds its own city.
    isTilted = true;
    for (const char* scene : {"Scenes/City", "Scenes/HybridCity"}) {
        SCOPED_TRACE(scene);
        CityRun city(scene, [](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 2, .Rows = 2}, .Cars = 20, .VisibleDistance = 300};
        });
        ASSERT_TRUE(city.Start());
        city.Run(20);
        Query<On<TrafficTag>, const LocalTransform> cars(city.Entities());
        // Each checks nothing when no car is there, so most of the 20 have to exist first.
        EXPECT_GT(cars.Count(), 15);
        cars.Each([](const LocalTransform& at) {
            EXPECT_NEAR(at.Position.y, at.Position.z * std::tan(Slope * DegreesToRadians), 0.6f) << "at " << at.Position.x;
        });
    }
    isTilted = false;
}

}  // namespace
}  // namespace city
