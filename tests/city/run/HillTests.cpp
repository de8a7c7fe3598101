/*
 * Draws streets and railways with heights, lays a city on them and checks the ground that results.
 * Most tests draw, call `LayOnHills` on the scene's roots and then ask the layout for heights and
 * bridges or look at its meshes and shapes. All drawing has to be done before that call. Two tests
 * use the flat layout of `CityLayout::Of` instead, and some hand the layout to a `Furnisher` to
 * see where spots and junctions end up.
 */
#include "city/ground/Furnisher.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/run/Hills.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/render/Mesh.h"
#include "tests/city/road/TestRoads.h"

namespace city {
namespace {

struct Hills : TestRoads {
    // The copy of the template hangs below the object of `roads`, so drawing more streets leaves
    // the scene's roots as they are.
    RoadSegmentCreator& Draw(const std::vector<Vec3>& points) {
        const SceneObject& street = *Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
        RoadSegmentCreator& drawn = stage.Copy(*street.Get<RoadSegmentCreator>(), &roads.Owner());
        drawn.drawnStreet.SetCustomPath(points);
        return drawn;
    }
    void DrawRailway(const std::vector<Vec3>& points) {
        RoadSegmentCreator& street = Draw(points);
        street.drawnStreet.oneWay = true;
        // Set a second time because `oneWay` has changed since `Draw` used the points. The lanes
        // are marked as rails only afterwards, so that the marks are on the lanes that stay.
        street.drawnStreet.SetCustomPath(points);
        for (Path* lane : street.Owner().GetAllInChildren<Path>()) {
            lane->rail = true;
            lane->trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed,
                                      .TrafficGroupAllowed = TrafficGroupType::Tram};
        }
    }
};

// Else pavements come up through the asphalt.
TEST_F(Hills, CarryAllThatLiesOnASteepStreetAtOneHeight) {
    // Between z = 0 and 32 the street climbs 4 m in 16 m, a slope of one in four, with bends at
    // its foot and its top.
    Draw({{0, 0, -60}, {0, 0, 0}, {0, 4, 16}, {0, 8, 32}, {0, 8, 100}});
    const std::optional<CityLayout> layout = LayOnHills(stage.ActiveScene().Roots());
    ASSERT_TRUE(layout);
    for (const Mesh& mesh : layout->Terrain->MakeMeshes()) {
        for (const MeshVertex& seen : mesh.Vertices) {
            if (seen.Surface == Surface::Water) continue;
            // What is seen and what one stands on may differ by 2 cm. Water is left out, as it
            // does not follow the ground.
            ASSERT_NEAR(seen.Position.y, layout->HeightAt(FromAbove(seen.Position)), 0.02f)
                << "at " << seen.Position.x << ", " << seen.Position.z;
        }
    }
}

// The last triangle there covers the others.
std::optional<std::array<uint8_t, 4>> ColorAt(std::span<const Mesh> meshes, Vec2 place) {
    std::optional<std::array<uint8_t, 4>> color;
    for (const Mesh& mesh : meshes) {
        for (size_t i = 0; i < mesh.Triangles.size(); i += 3) {
            const auto corner = [&](size_t at) { return FromAbove(mesh.Vertices[mesh.Triangles[i + at]].Position); };
            // The search goes on after a hit, so a later triangle replaces the colour of an
            // earlier one. The first corner stands for the whole triangle, and without a hit the
            // result stays empty.
            if (IsInside(Ring{corner(0), corner(1), corner(2)}, place)) color = mesh.Vertices[mesh.Triangles[i]].Color;
        }
    }
    return color;
}

// As in a flat city. Cars turn into parking places there.
TEST_F(Hills, HaveNoIslandsInNarrowGapsOfTheAsphalt) {
    constexpr float Apart = 10;
    for (const float z : {0.0f, Apart}) Draw({{-60, 0, z}, {60, 0, z}});
    const std::vector<Mesh> meshes = LayOnHills(stage.ActiveScene().Roots())->Terrain->MakeMeshes();
    const auto lane = ColorAt(meshes, {10, 2});
    // Without this, two places that no triangle covers would count as equal below.
    ASSERT_TRUE(lane);
    // Halfway between the two streets, 5 m from either, there must still be asphalt. At z = -7,
    // outside the pair, the pavement begins.
    EXPECT_EQ(ColorAt(meshes, {10, Apart / 2}), lane);
    EXPECT_NE(ColorAt(meshes, {10, -7}), lane) << "the pavement";
}

// The strip of pavement along each lane is pointed there, and would lie in the grass.
TEST_F(Hills, HaveRoundCornersOfThePavementWhereAStreetTurns) {
    Draw({{-60, 0, 0}, {0, 0, 0}, {0, 0, -60}});
    const std::vector<Mesh> meshes = LayOnHills(stage.ActiveScene().Roots())->Terrain->MakeMeshes();
    // Points on the diagonal that leads out of the bend, at the given distance from the corner,
    // shifted a little so that they are not exactly on it.
    const auto beyond = [&](float metres) { return ColorAt(meshes, Vec2(metres, metres + 0.1f) * std::sqrt(0.5f)); };
    ASSERT_TRUE(beyond(18));
    EXPECT_NE(beyond(11), beyond(18));
    // The edge of the pavement lies between 11 and 13 m. A pointed corner would reach about 1.4
    // times as far as a round one, so 13 m would still be pavement.
    EXPECT_EQ(beyond(13), beyond(18));
}

TEST_F(Hills, HaveBridgesThatCarryTheirStreetAndNothingBeside) {
    constexpr float Height = 6, Eyes = 1.6f, Knee = 0.5f;
    // The upper street rises to 6 m at x = 0 and falls again. The lower one crosses it there at
    // ground level.
    Draw({{-150, 0, 0}, {0, Height, 0}, {150, 0, 0}});
    Draw({{0, 0, -120}, {0, 0, 120}});
    const std::optional<CityLayout> layout = LayOnHills(stage.ActiveScene().Roots());
    ASSERT_TRUE(layout);

    SceneObject& ground = stage.Create("Ground");
    ground.SetLayer(Layers::IndexOf("Ground"));
    // The solid shapes of the layout go into the layer "Ground", so the rays below see nothing
    // else.
    for (const PhysicsShape& shape : layout->Ground()) ground.Add<StandingShapeCollider>().SetShape(shape);
    const auto castRay = [](const Vec3& from, const Vec3& to, float metres) {
        return CastRay(from, to, metres, {.Layers = Layers::MaskOf({"Ground"})});
    };
    const auto above = castRay({1, Eyes, 1}, Up, 50);
    ASSERT_TRUE(above) << "from below, bullets fly through it";
    EXPECT_NEAR(above->Point.y, Height, 0.3f);
    EXPECT_FALSE(castRay({1, Eyes, 10}, Up, 50)) << "nothing floats beside it";
    // Knee-high above the deck, a ray to the side must meet a parapet, while one along the
    // pavement at z = 6 must meet nothing.
    EXPECT_TRUE(castRay({1, Height + Knee, 0}, Forward, 10)) << "one falls off";
    EXPECT_FALSE(castRay({1, Height + Knee, 6}, Right, 100)) << "a parapet stands across the pavement";
    EXPECT_FALSE(castRay({1, Knee, -60}, Forward, 120)) << "the lower street is blocked";

    stage.Create("Bridges").Add<StandingShapeCollider>().SetShape(layout->Terrain->Bridges);
    // The ray starts at 1.6 m and is 4.4 m long, so it ends at the height of the street, 6 m. The
    // bridge has to be hit by then.
    EXPECT_TRUE(CastRay({1, Eyes, 1}, Up, Height - Eyes, {.Layers = Layers::MaskOf("Default")}))
        << "the camera of who walks below it looks down from above";

    const auto isCeiling = [](const MeshVertex& seen) {
        // A strongly negative y of the normal means a face that looks down. Near the crossing,
        // that is the underside of the bridge.
        return seen.Normal[1] < -100 && std::abs(seen.Position.x) < 4 && std::abs(seen.Position.z) < 4;
    };
    EXPECT_TRUE(std::ranges::any_of(layout->Terrain->MakeMeshes(), [&](const Mesh& mesh) {
        return std::ranges::any_of(mesh.Vertices, isCeiling);
    })) << "from below, one sees the sky";
    for (const Thing& lamp : layout->Lamps) EXPECT_GT(LengthOf(FromAbove(lamp.Position)), 8) << "it sticks out of the bridge";

    // Somebody 1 m below the deck still counts as standing on it, and somebody 1 m above the lower
    // street belongs to that street.
    EXPECT_NEAR(layout->HeightUnder({1, Height - 1, 1}), Height, 0.3f) << "somebody falls through it";
    EXPECT_NEAR(layout->HeightUnder({1, 1, 1}), 0, 0.3f) << "somebody below it is lifted onto it";
    for (float x = -40; x < 0; x += 0.5f) {
        const float ground = layout->HeightAt({x, 1}), deck = layout->HeightUnder({x, Height, 1});
        // Where there is more room than 1.6 m, one can walk below the deck. Closer to the bank
        // there is too little, so even from the ground the answer must be the deck.
        if (deck - ground > Eyes) continue;
        EXPECT_EQ(layout->HeightUnder({x, ground, 1}), deck) << "somebody walks into the bank at " << x;
    }
}

// The upper street's pavement is nearer.
TEST_F(Hills, HaveWaysFromDoorsBelowABridgeToTheLowerStreet) {
    constexpr float Height = 8;
    Draw({{-150, 0, 0}, {-40, Height, 0}, {40, Height, 0}, {150, 0, 0}});
    Draw({{0, 0, -120}, {0, 0, 120}});
    const std::optional<CityLayout> layout = LayOnHills(stage.ActiveScene().Roots());
    ASSERT_TRUE(layout);
    const auto nodeAt = [&](const Vec3& place) -> PedestrianNode& {
        SceneObject& object = stage.Create("Node");
        object.SetPosition(place);
        return object.Add<PedestrianNode>();
    };
    // The upper pavement runs along z = 6.5 and the lower one along x = 6.5. Seen from above, the
    // door at (9, 8) is 1.5 m from the upper and 2.5 m from the lower.
    nodeAt({-40, Height, 6.5f}).AddConnection(&nodeAt({40, Height, 6.5f}));
    nodeAt({6.5f, 0, -40}).AddConnection(&nodeAt({6.5f, 0, 40}));
    Furnisher furnisher(&*layout, stage.ActiveScene().Roots(), stage.Create("Junctions"));
    PedestrianNode& door = nodeAt(AtHeight({9, 8}, layout->HeightAt({9, 8})));
    ASSERT_TRUE(furnisher.JoinToWalkway(door));
    const PedestrianNode* junction = door.TryToGetConnectedNode(0, true);
    ASSERT_TRUE(junction);
    // The junction must lie on the lower pavement at about 0, not 8 m up, so the height counts for
    // more than the shorter distance on the map.
    EXPECT_NEAR(junction->Owner().Position().y, 0, 1);
}

// It is steep, and goes on to below the street that it crosses.
TEST_F(Hills, HaveNoParapetsWhereAStreetLiesOnTheGround) {
    // From x = 40 to 100 the street falls by 22 m, more than one in three. It crosses the other
    // street at x = 0, and from x = 30 on it must lie on the ground.
    Draw({{-160, 0, 0}, {0, 8, 0}, {40, 8, 0}, {100, -14, 0}, {160, -14, 0}});
    Draw({{0, 0, -120}, {0, 0, 120}});
    const std::optional<CityLayout> layout = LayOnHills(stage.ActiveScene().Roots());
    ASSERT_TRUE(layout);
    EXPECT_TRUE(layout->HasBridgeAt({0, 0}));
    for (float x = 30; x < 160; ++x)
        for (const float z : {-7, 0, 7}) EXPECT_FALSE(layout->HasBridgeAt({x, z})) << "at " << x << ", " << z;
}

// A park may lie there.
TEST_F(Hills, RiseEvenlyFromAStreetToOneThatPassesAboveIt) {
    constexpr float Height = 8, Beside = 12, Steepest = 1;
    Draw({{-200, 0, 0}, {-80, Height, 0}, {80, Height, 0}, {200, 0, 0}});
    Draw({{0, 0, -120}, {0, 0, 120}});
    const std::optional<CityLayout> layout = LayOnHills(stage.ActiveScene().Roots());
    ASSERT_TRUE(layout);
    EXPECT_NEAR(layout->HeightAt({5, Beside}), 0, 0.3f) << "the lower pavement";
    EXPECT_NEAR(layout->HeightAt({40, Beside}), Height, 1) << "beside the upper street";
    // The ground climbs 8 m between x = 5 and 40, about 0.23 m per metre if spread evenly. No
    // single metre may rise by 1 m or more.
    for (float x = 5; x < 40; ++x)
        EXPECT_LT(std::abs(layout->HeightAt({x + 1, Beside}) - layout->HeightAt({x, Beside})), Steepest) << "a cliff at " << x;
}

TEST_F(Hills, CarryARailwayAndItsFootpathsAtOneHeight) {
    constexpr float Height = 6, Footpath = 4.6f;
    // The height of the track as drawn: it rises to 6 m at x = -100 and is back at 0 from x = 0
    // on. At x = -150 this gives 6 * (1 - 0.5) = 3.
    const auto heightAt = [](float x) { return x < 0 ? Height * (1 - std::abs(x + 100) / 100) : 0; };
    DrawRailway({{-200, 0, 0}, {-100, Height, 0}, {0, 0, 0}, {200, 0, 0}});
    Draw({{-200, 0, 30}, {0, 0, 30}});
    const std::span<SceneObject* const> roots = stage.ActiveScene().Roots();
    EXPECT_FALSE(CityLayout::Of(roots)) << "in a flat city, it has no rails";
    // This street passes over the track at x = 100, 8 m up. The ground asked for below must still
    // be that of the track there.
    Draw({{100, 0, -200}, {100, 8, -50}, {100, 8, 50}, {100, 0, 200}});
    const std::optional<CityLayout> layout = LayOnHills(roots);
    ASSERT_TRUE(layout);
    for (float x = -199; x < 200; ++x) {
        for (const float z : {-Footpath, 0.0f, Footpath})
            EXPECT_NEAR(layout->HeightAt({x, z}), heightAt(x), 0.3f) << "at " << x << ", " << z;
    }
}

TEST_F(Hills, HaveRailwayBridgesThatCarryTheFootpaths) {
    DrawRailway({{-150, 0, 0}, {0, 8, 0}, {150, 0, 0}});
    Draw({{0, 0, -120}, {0, 0, 120}});
    const std::optional<CityLayout> layout = LayOnHills(stage.ActiveScene().Roots());
    ASSERT_TRUE(layout);
    // The footpaths run 4.6 m to either side of the track, so the bridge has to be wide enough for
    // both.
    for (const float z : {-4.6f, 4.6f}) EXPECT_TRUE(layout->HasBridgeAt({0, z}));
}

TEST_F(Hills, HaveNoHydrantsOnATrackBesideAStreet) {
    Draw({{-100, 0, 0}, {100, 0, 0}});
    DrawRailway({{-120, 0, 7}, {120, 0, 7}});
    const std::span<SceneObject* const> roots = stage.ActiveScene().Roots();
    const std::optional<CityLayout> layout = CityLayout::Of(roots);
    ASSERT_TRUE(layout);
    Furnisher furnisher(&*layout, roots, stage.Create("Junctions"));
    for (int i = 0; i < 20; ++i) {
        const std::optional<Spot> spot = furnisher.TakeSpot({});
        ASSERT_TRUE(spot);
        // The track runs along z = 7, so each spot has to stay at least 3 m from its middle.
        // Several are taken, as the first may be fine by chance.
        EXPECT_LT(spot->Position.z, 4);
    }
}

TEST_F(Hills, HaveNoBenchesThatSinkIntoABank) {
    Draw({{-100, 0, 0}, {100, 0, 0}});
    const std::span<SceneObject* const> roots = stage.ActiveScene().Roots();
    std::optional<CityLayout> layout = CityLayout::Of(roots);
    ASSERT_TRUE(layout);
    // Left of x = 0 the ground is flat, and to the right it rises by 0.6 m per metre. A bench 1.7
    // m wide would stand there with one end about 1 m higher than the other.
    layout->LiftOnto(
        {.HeightAt = [](Vec2 place) { return std::max(place.x, 0.0f) * 0.6f; }, .HasBridge = [](Vec2) { return false; }});
    // Made after the ground was lifted, so that it looks for spots on the slope and not on the
    // flat layout.
    Furnisher furnisher(&*layout, roots, stage.Create("Junctions"));
    for (int i = 0; i < 20; ++i) {
        const std::optional<Spot> spot = furnisher.TakeSpot({.Size = {1.7f, 0.9f}});
        ASSERT_TRUE(spot);
        EXPECT_LT(spot->Position.x, 1);
    }
}

}  // namespace
}  // namespace city
