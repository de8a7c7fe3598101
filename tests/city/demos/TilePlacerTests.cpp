#include "TestBoard.h"

#include "city/demos/tiles/RoadSurface.h"
#include "city/demos/tiles/TileGridView.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"

namespace city::tiles {
namespace {

using enum ConnectDirection;
using FlagUtils::EachSide;

struct RoadTiles : TestBoard {
    // Every cell of a tile leads to it, and no cell to anything else. All that is placed can be seen, and no ghost is left.
    void ExpectOrder() const {
        size_t cells = 0;
        for (RuntimeRoadTile* tile : Placed()) {
            ASSERT_TRUE(tile->runtimeSegment->Placed());
            ASSERT_TRUE(tile->runtimeRoadTileView->renders.front()->Enabled());
            Footprint{tile->LeftBottom(), tile->CurrentCellSize()}.Each([&](Int2 cell) {
                ++cells;
                ASSERT_EQ(TileAt(cell), tile) << cell.x << ", " << cell.y;
                ASSERT_TRUE(Placer->gridBounds->IsAvailable(cell));
            });
        }
        size_t taken = 0;
        for (int x = -30; x <= 30; ++x)
            for (int y = -30; y <= 30; ++y) taken += TileAt({x, y}) != nullptr;
        ASSERT_EQ(taken, cells);
        ASSERT_EQ(Placer->previewService->Count(), 0u);
    }

    ConnectDirection NeighboursOf(Int2 cell) const {
        ConnectDirection sides = None;
        for (const ConnectDirection side : EachSide)
            if (TileAt(cell + FlagUtils::GetDirectionOffset(side))) sides |= side;
        return sides;
    }
    // A tile that is alone keeps the shape that it had.
    void ExpectJoined(Int2 cell) const {
        const ConnectDirection neighbours = TileAt(cell) ? NeighboursOf(cell) : None;
        if (neighbours == None) return;
        ASSERT_EQ(SidesAt(cell), neighbours) << cell.x << ", " << cell.y;
    }
};

TEST_F(RoadTiles, StayJoinedWhateverIsPlacedTurnedAndRemoved) {
    constexpr PrefabType Kinds[] = {PrefabType::Straight, PrefabType::Turn, PrefabType::TCross, PrefabType::Cross,
                                    PrefabType::DeadEnd};
    RandomGenerator random = RandomGenerator::FromIndex(1);
    for (int step = 1; step <= 100'000; ++step) {
        const Int2 cell(random.NextInt(-25, 26), random.NextInt(-25, 26));
        const int deed = random.NextInt(0, 10);
        if (deed < 3) {
            Remove(cell);
        } else {
            if (deed == 3 || !Placer->TileSelected()) Choose(Prefab(Kinds[random.NextInt(0, 5)]));
            if (deed == 4) Placer->tileFactory->Container().SetPrefabVariant(PrefabType::Turn, random.NextInt(0, 2));
            Placer->UpdatePos(At(cell));
            if (deed == 5) Placer->RotateSegment();
            ASSERT_EQ(Placer->PlaceSegment(), Placer->gridBounds->IsAvailable(cell));
        }
        ExpectJoined(cell);
        for (const ConnectDirection side : EachSide) ExpectJoined(cell + FlagUtils::GetDirectionOffset(side));
        if (step % 10'000 == 0) {
            Drop();
            ExpectOrder();
        }
        ASSERT_FALSE(HasFatalFailure()) << "step " << step;
    }
    EXPECT_GT(Placed().size(), 1000u);
}

TEST_F(RoadTiles, MakeACrossingOfAPlus) {
    Choose(Prefab(PrefabType::Straight));
    for (const Int2 cell : {Int2(0, 0), Int2(-1, 0), Int2(0, 1), Int2(1, 0), Int2(0, -1)}) ASSERT_TRUE(Place(cell));
    const auto expectEnds = [&] {
        for (const ConnectDirection side : EachSide) {
            const RuntimeRoadTile* end = TileAt(FlagUtils::GetDirectionOffset(side));
            EXPECT_EQ(end->PrefabType, PrefabType::DeadEnd);
            EXPECT_EQ(end->CurrentFlags(), FlagUtils::GetOppositeFlag(side));
        }
    };
    EXPECT_EQ(TileAt({0, 0})->PrefabType, PrefabType::Cross);
    expectEnds();
    ASSERT_TRUE(Remove({0, 0}));
    expectEnds();
}

TEST_F(RoadTiles, LargeOnesReplaceAllThatTheyCover) {
    RuntimeRoadTile* const prefabs[] = {&AddPrefab(PrefabType::Custom1, Left | Right, {2, 1}, RecalculationType::Other),
                                        &AddPrefab(PrefabType::Custom2, None, {2, 2}, RecalculationType::None),
                                        &Prefab(PrefabType::Cross)};
    Placer->gridBounds->mapSize = {10, 10};
    RandomGenerator random = RandomGenerator::FromIndex(2);
    int refusals = 0;
    for (int step = 0; step < 3000; ++step) {
        if (step == 2000) Rules.collisionTileType = CollisionTileType::Forbid;
        const Int2 cell(random.NextInt(-6, 7), random.NextInt(-6, 7));
        if (random.NextInt(0, 4) == 0) {
            Remove(cell);
            continue;
        }
        Choose(*prefabs[random.NextInt(0, 3)]);
        Placer->UpdatePos(At(cell));
        for (int turn = random.NextInt(0, 4); turn > 0; --turn) Placer->RotateSegment();
        const std::vector<RuntimeRoadTile*> before = Placed();
        const bool isPlaced = Placer->PlaceSegment();
        Drop();
        ExpectOrder();
        ASSERT_FALSE(HasFatalFailure()) << "step " << step;
        if (isPlaced) continue;
        ++refusals;
        ASSERT_EQ(Placed(), before) << "a refusal has changed something";
    }
    EXPECT_GT(refusals, 300);
}

TEST_F(RoadTiles, MeetALargeOneAtBothOfItsEnds) {
    RuntimeRoadTile& street = AddPrefab(PrefabType::Custom1, Left | Right, {2, 1}, RecalculationType::Other);
    Choose(Prefab(PrefabType::Cross));
    ASSERT_TRUE(Place({-1, 0}) && Place({2, 0}));
    Choose(street);
    ASSERT_TRUE(Place({0, 0}));
    EXPECT_EQ(SidesAt({-1, 0}), Right);
    EXPECT_EQ(SidesAt({2, 0}), Left);
    ASSERT_TRUE(Place({0, 0})) << "in place of itself";
    EXPECT_EQ(TileAt({1, 0})->PrefabType, PrefabType::Custom1);
}

TEST_F(RoadTiles, DoNotBecomeALargeOneWhenTheyJoin) {
    AddPrefab(PrefabType::Straight, Left | Right, {2, 1});
    Placer->tileFactory->Container().SetPrefabVariant(PrefabType::Straight, 2);
    Choose(Prefab(PrefabType::Cross));
    ASSERT_TRUE(Place({-1, 0}) && Place({1, 0}) && Place({0, 0}));
    Drop();
    ExpectOrder();
    EXPECT_EQ(TileAt({0, 0})->PrefabType, PrefabType::Cross);
}

// The style of a road does not depend on the page that is open.
TEST_F(RoadTiles, KeepToTheirPage) {
    AddPage();
    Placer->tileFactory->Init();
    Choose(Prefab(PrefabType::Cross));
    ASSERT_TRUE(Place({0, 0}) && Place({1, 0}) && Place({2, 0}));
    Choose(Prefab(PrefabType::Cross, 1));
    ASSERT_TRUE(Place({0, 1}));
    EXPECT_EQ(SidesAt({0, 0}), Right);
    Placer->tileFactory->SelectedPage = 1;
    ASSERT_TRUE(Remove({1, 0}));
    Choose(Prefab(PrefabType::Cross));
    ASSERT_TRUE(Place({0, -1}));
    EXPECT_EQ(TileAt({0, 0})->Page, 0);
    EXPECT_EQ(SidesAt({0, 0}), Bottom);
}

TEST_F(RoadTiles, JoinOnlyAsFarAsTheRulesSay) {
    Rules.autoRecalcNeighbors = Rules.autoRecalcAfterDestroy = false;
    Choose(Prefab(PrefabType::Cross));
    ASSERT_TRUE(Place({0, 0}) && Place({1, 0}));
    EXPECT_EQ(TileAt({0, 0})->PrefabType, PrefabType::Cross);
    Rules.autoRecalcNeighbors = true;
    ASSERT_TRUE(Place({1, 0}));
    EXPECT_EQ(TileAt({0, 0})->PrefabType, PrefabType::DeadEnd);
    ASSERT_TRUE(Remove({1, 0}));
    EXPECT_EQ(SidesAt({0, 0}), Right);
}

TEST_F(RoadTiles, MadeByHandNeedNotNameWhatLiesBesideThem) {
    RuntimeRoadTile& tile = AddPrefab(PrefabType::Custom1, Left);
    tile.runtimeRoadTileView->renders.clear();
    tile.runtimeSegment = nullptr;
    tile.runtimeRoadTileView = nullptr;
    Placer->tileFactory->Init();
    Choose(tile);
    ASSERT_TRUE(Place({0, 0}));
    Drop();
    ExpectOrder();
}

TEST_F(RoadTiles, AreLeftOutWhenTheyCannotBePlaced) {
    AddPrefab(PrefabType::Custom1, Left).tileSettings = nullptr;
    DestroyNow(AddPrefab(PrefabType::Custom2, Left).runtimeSegment.Get());
    SceneObject& unseen = AddPrefab(PrefabType::Custom3, Left).Owner();
    DestroyNow(unseen.Get<MeshRenderer>());
    unseen.Add<RoadSurface>();
    const LogCapture log;
    Placer->tileFactory->Init();
    EXPECT_EQ(log.Count(LogLevel::Error), 3);
    const TilePrefabDataContainer& page = Placer->tileFactory->Container();
    EXPECT_FALSE(page.GetPrefab(PrefabType::Custom1) || page.GetPrefab(PrefabType::Custom2));
    EXPECT_TRUE(page.GetPrefab(PrefabType::Custom3)) << "what is not seen can still be placed";
}

TEST_F(RoadTiles, OfOneNameHaveTheirOwnPictures) {
    auto& icons = Assets::Create<TileGridViewIconData>("Icons");
    EXPECT_NE(icons.GetIcon(Prefab(PrefabType::Turn)), icons.GetIcon(Prefab(PrefabType::Cross)));
    EXPECT_EQ(icons.GetIcon(Prefab(PrefabType::Turn)), icons.GetIcon(Prefab(PrefabType::Turn)));
}

}  // namespace
}  // namespace city::tiles
