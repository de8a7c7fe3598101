#include "city/view/LayoutView.h"

#include "city/ground/Components.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Three houses in a row, and one across the street.
CityLayout Street() {
    CityLayout layout;
    BlockLayout& block = layout.Blocks.emplace_back();
    for (const Vec2 corner : {Vec2(-30, -12), Vec2(-10, -12), Vec2(10, -12), Vec2(-10, 20)}) {
        const Vec2 far = corner + Vec2(20, 12);
        block.Houses.push_back({.Outline = {corner, {far.x, corner.y}, far, {corner.x, far.y}}, .Height = 12});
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
    const auto look = [&](bool isBehindHouse, bool isMain = true) {
        const Vec3 player(0, 0, 0.5f);
        list.Begin({.Eyes = {.Position = {0, 5, -5}},
                    .SeesPastHousesTo = isBehindHouse ? std::optional(player) : std::nullopt,
                    .IsMain = isMain});
        view.AddTo(list, world.Entities(), time += 1);
        list.Finish();
        std::vector<float> tops;
        for (const MeshList::Listed& each : list.Read(MeshList::Eye)) {
            const MeshBounds& bounds = each.State->Mesh->Bounds;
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
    EXPECT_EQ(look(false, /*isMain=*/false), whole) << "a map shows it meanwhile";
    EXPECT_EQ(look(false), whole);
}

}  // namespace
}  // namespace city
