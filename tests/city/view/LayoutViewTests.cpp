/*
 * Checks what a LayoutView puts into a mesh list, by reading back the meshes that the eye would
 * see. One test opens the house between camera and player and closes it again, one compares the
 * height of rails with the ground or bridge below them. The last one changes a city step by step
 * and builds each view from the one before; it must draw just what a view built from nothing
 * draws. Bounds, vertices and counts are compared, no pixels.
 */
#include "city/view/LayoutView.h"

#include "city/ground/BlockPlans.h"
#include "city/ground/Components.h"
#include "city/ground/KeepFree.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/entities/World.h"
#include "tests/city/ground/LaidCity.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Three houses in a row, and one across the street.
CityLayout Street() {
    CityLayout layout;
    BlockLayout& block = layout.Blocks.emplace_back();
    // Each corner starts a house of 20 x 12 m. The first three fill x from -30 to 30 and z from
    // -12 to 0 without a gap; the fourth stands apart at z from 20 to 32.
    for (const Vec2 corner : {Vec2(-30, -12), Vec2(-10, -12), Vec2(10, -12), Vec2(-10, 20)}) {
        const Vec2 far = corner + Vec2(20, 12);
        block.Houses.push_back({.Outline = {corner, {far.x, corner.y}, far, {corner.x, far.y}}, .Height = 12});
        // The block must enclose all its houses, so its bounds grow by each outline.
        for (const Vec2 each : block.Houses.back().Outline) block.Bounds.Include(each);
    }
    return layout;
}

TEST(LayoutView, LeavesOutTheHouseBehindThePlayerWhileItIsInTheWay) {
    World world;
    world.Entities().Create(CityBlockComponent{0});
    LayoutView view{RecordRef(std::make_shared<const CityLayout>(Street()))};
    MeshList list;
    double time = 0;
    // The highest points of what is drawn.
    const auto look = [&](bool isBehindHouse, bool isMain = true, const Vec3& eye = {0, 5, -5}, double seconds = 1) {
        // The player stands half a metre in front of the middle house, and the default eye at z =
        // -5 is within that house's outline.
        const Vec3 player(0, 0, 0.5f);
        list.Begin({.Eyes = {.Position = eye},
                    .SeesPastHousesTo = isBehindHouse ? std::optional(player) : std::nullopt,
                    .IsMain = isMain});
        // Time runs on through all looks and the view keeps its state between them, so their order
        // matters. By default a second passes, enough for a house to open or close.
        view.AddTo(list, world.Entities(), time += seconds);
        list.Finish();
        std::vector<float> tops;
        for (const MeshList::Listed& each : list.Read(MeshList::Eye)) {
            const MeshBounds& bounds = each.State->Mesh->Bounds;
            // Flat meshes have no height and would only add tops at ground level.
            if (bounds.Size.y > 0) tops.push_back(bounds.Center.y + bounds.Size.y / 2);
        }
        std::ranges::sort(tops);
        return tops;
    };
    const std::vector<float> whole = look(false);
    ASSERT_EQ(whole.size(), 1u) << "they are one mesh";
    const std::vector<float> opened = look(true);
    EXPECT_EQ(std::ranges::count_if(opened, [](float top) { return top < 1; }), 1) << "only its outline stays";
    EXPECT_GT(opened.back(), 12) << "the house across the street stays";
    EXPECT_GT(list.Count(MeshList::FirstShadow), 0u) << "its shadow stays";
    // This look follows the opened one directly, but its list is not the main one: what the main
    // picture leaves out must not be missing here.
    EXPECT_EQ(look(false, /*isMain=*/false), whole) << "a map shows it meanwhile";
    EXPECT_EQ(look(false), whole);
    const Vec3 besideHouse(0, 5, -14);
    // Only 0.01 s after the whole row was shown, the picture must already be the one that a
    // further second gives. This eye is outside the house, 2 m behind its back wall.
    const std::vector<float> atOnce = look(true, /*isMain=*/true, besideHouse, /*seconds=*/0.01);
    EXPECT_EQ(atOnce, look(true, /*isMain=*/true, besideHouse)) << "its roof passes before the eye";
}

// The corners of all that is drawn.
std::vector<std::vector<Vec3>> PictureOf(const LayoutView& view, float height = 900) {
    MeshList list;
    list.Begin({.Eyes = {.Position = {0, height, 0}, .Rotation = LookRotation(-Up, Forward)}, .IsMain = true});
    view.AddAllTo(list);
    list.Finish();
    std::vector<std::vector<Vec3>> meshes;
    for (const MeshList::Listed& each : list.Read(MeshList::Eye)) {
        std::ranges::transform(each.State->Mesh->Shape.Vertices, std::back_inserter(meshes.emplace_back()),
                               &MeshVertex::Position);
    }
    return meshes;
}

TEST(LayoutView, HasRailsOnHillsAndOnBridges) {
    constexpr float Bridge = 1.5f, Height = 0.15f;
    // The hill falls from 5 m at x = -50 to 0 at x = 0, just as the first track does. The bridge
    // begins at x = 5, between the two tracks, so no rail lies where the expected height jumps.
    const auto heightAt = [](Vec2 place) { return place.x < 0 ? place.x / -10 : 0; };
    CityLayout layout;
    const auto hasBridge = [](Vec2 place) { return place.x > 5; };
    // The terrain adds no meshes of its own, or their corners would be measured as well.
    layout.Terrain = {.HeightAt = heightAt, .HasBridge = hasBridge, .MakeMeshes = [] { return std::vector<Mesh>(); }};
    layout.Tiles.push_back({.Tracks = {{{-50, 5, 0}, {0, 0, 0}}, {{10, Bridge, 0}, {40, Bridge, 0}}}});
    int corners = 0;
    for (const std::vector<Vec3>& mesh : PictureOf(LayoutView(MakeRecord(std::move(layout))), /*height=*/100)) {
        for (const Vec3& corner : mesh) {
            EXPECT_NEAR(corner.y, hasBridge(FromAbove(corner)) ? Bridge : heightAt(FromAbove(corner)), Height)
                << "at " << corner.x;
            ++corners;
        }
    }
    // Without this, a view that draws nothing would pass.
    EXPECT_GT(corners, 100);
}

TEST(LayoutView, TakesFromTheLastOneOnlyWhatHasNotChanged) {
    LaidCity city({.Columns = 5, .Rows = 5});
    const SceneObject* street = Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
    SceneObject* drawn = nullptr;
    const auto draw = [&](const Vec3& from, const Vec3& to) {
        const Vec3 line[] = {from, to};
        auto& added = city.Stage.Copy(*street->Get<RoadSegmentCreator>(), &city.Roads.Owner());
        added.drawnStreet.SetCustomPath(line);
        // Kept so that a later change can destroy the street drawn last, the one through the
        // block.
        drawn = &added.Owner();
    };
    // The changes add up: each starts from the city that the ones before it have left.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"a new city", [] {}},
        {"a street out of it",
         [&] {
             draw({-248, 0, -62}, {-420, 0, -62});
         }},
        {"a street through a block",
         [&] {
             draw({62, 0, 0}, {62, 0, 124});
         }},
        {"that street goes", [&] { DestroyNow(drawn); }},
        {"a place without houses",
         [&] {
             city.Stage.Create("Place").Add<KeepFree>().Owner().SetPosition({62, 0, 12});
         }},
        {"all lies elsewhere",
         [&] {
             city.Roads.Owner().SetPosition({30, 0, 0});
         }},
    };
    // The plans outlive each round, so a layout can take over blocks from the round before.
    BlockPlans plans;
    std::optional<LayoutView> view;
    for (const auto& [what, change] : changes) {
        change();
        CityLayout layout = *CityLayout::Of(city.Roots(), Slopes::LeaveOut, Furnished::Yes, &plans);
        // The old view is replaced only once the new one is complete, so it can be read all the
        // while. The first round has none.
        view = LayoutView(MakeRecord(std::move(layout)), view ? &*view : nullptr);
        const auto picture = PictureOf(*view);
        EXPECT_GT(picture.size(), 30u);
        // Order of meshes, order of corners and each coordinate must agree exactly.
        EXPECT_TRUE(picture == PictureOf(LayoutView(MakeRecord(city.Layout())))) << what;
    }
}

}  // namespace
}  // namespace city
