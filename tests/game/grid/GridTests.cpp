/*
 * Tests the inventory grid first by its data alone and then as a player would use it, with pointer
 * and keys in a loaded scene. In the scene tests Cell turns grid coordinates into screen points
 * for the input, and In reads the outcome from the data behind the view, so a drag has to pass
 * through the whole interface to be noticed. Ids count cells row by row from the top left: with
 * eight columns, 22 is column 6 in row 2.
 */
#include "engine/base/Log.h"
#include "game/grid/StandardCore.h"
#include "game/grid/StandardStashView.h"
#include "tests/engine/ui/Player.h"

namespace game {
namespace {

// Without an inner size the thing is plain; with one it is a case that has a grid of its own.
std::unique_ptr<QuiltboxCellData> Thing(Int2 size, Int2 inner = {0, 0}) {
    auto made = std::make_unique<QuiltboxCellData>(QuiltboxCellData{.Name = "Thing", .Width = size.x, .Height = size.y});
    if (inner.x > 0) made->CaseData = std::make_shared<StandardStashViewData>(inner.x, inner.y);
    return made;
}

// The thing is held by its middle: half its size is taken from the point and the rest rounded to
// the nearest cell. Size 4 x 2 at (4.8, 2.2) gives (2.8, 1.2) and so (3, 1). Near the border the
// result may be negative, so it is no proof that the thing fits.
TEST(Grid, TakesAThingAroundThePointer) {
    struct Case {
        Int2 Size;
        Vec2 Point;
        Int2 Lands;
    };
    const Case cases[] = {
        {{4, 2}, {4.2f, 2.2f}, {2, 1}}, {{4, 2}, {4.8f, 2.2f}, {3, 1}},   {{4, 2}, {4.2f, 2.8f}, {2, 2}},
        {{4, 2}, {4.8f, 2.8f}, {3, 2}}, {{2, 4}, {4.2f, 2.8f}, {3, 1}},   {{3, 3}, {4.2f, 2.8f}, {3, 1}},
        {{1, 1}, {4.9f, 2.1f}, {4, 2}}, {{4, 2}, {0.2f, 0.2f}, {-2, -1}},
    };
    for (const Case& each : cases) EXPECT_EQ(LandingCell(each.Point, each.Size), each.Lands);
}

TEST(Grid, NeverPutsACaseIntoItself) {
    auto inner = Thing({2, 2}, {4, 4}), outer = Thing({4, 3}, {8, 6});
    // Taken before the move, which empties inner but leaves the thing itself where it is.
    const QuiltboxCellData& innerCase = *inner;
    outer->CaseData->InsertInventoryItem({0, 0}, std::move(inner));
    // Both grids have room for 4 x 3 cells, so the refusals come from the nesting: first the case
    // itself, then a case that lies inside it. The last check shows that a strange grid accepts
    // it.
    EXPECT_FALSE(outer->CaseData->CheckInsert({4, 0}, *outer));
    EXPECT_FALSE(innerCase.CaseData->GetInsertableId(*outer));
    EXPECT_EQ(StandardStashViewData(8, 16).GetInsertableId(*outer), Int2(0, 0));
}

// The sample, with a case and weapons.
struct GridInventory : ui::Player {
    Ref<StandardStashView> view;

    GridInventory() {
        stage.LoadScene("Scenes/GridInventory");
        Frames(40);
        view = stage.FindFirst<StandardStashView>();
    }
    // "Knife 20": what lies where.
    static std::vector<std::string> In(const StandardStashView& shown) {
        std::vector<std::string> all;
        const StandardStashViewData& data = *shown.StashData();
        for (int id = 0; id < data.CapacityWidth * data.CapacityHeight; ++id) {
            if (const QuiltboxCellData* item = data.At(id))
                all.push_back(fmt::format("{} {}{}", item->Name, id, item->IsRotate ? " turned" : ""));
        }
        return all;
    }
    // Takes a point in cells from the top left. Divided by the grid's size less a half, it becomes
    // a share of the field from its middle: 7 of 8 columns gives 0.375 to the right. Y changes its
    // sign because rows count downwards and the screen upwards.
    Vec2 Cell(const StandardStashView& shown, Vec2 point) const {
        const ui::Rect& field = *shown.field->Get<ui::Rect>();
        const Vec2 cells(shown.StashData()->CapacityWidth, shown.StashData()->CapacityHeight);
        const float scale = Ref(shown.Owner().GetInParents<ui::Canvas>())->PixelsPerUnit();
        return field.ScreenPoint() + (point / cells - 0.5f) * Vec2(1, -1) * field.LaidOutSize() * scale;
    }
};

TEST_F(GridInventory, WithoutItsCoreGoesOnWithAnError) {
    const LogCapture log;
    stage.Create("Alone").AddComponent(*TypeInfo::Find("SampleScene"));
    Frames(3);
    EXPECT_GT(log.Count(LogLevel::Error), 0);
}

TEST_F(GridInventory, IsFilledUntilSomethingFindsNoPlace) {
    std::vector<std::string> places;
    // Keeps what follows the last space, which is the id. A turned thing would yield "turned"
    // instead, so the list also shows that nothing is turned.
    for (const std::string& each : In(*view)) places.push_back(each.substr(each.rfind(' ') + 1));
    EXPECT_THAT(places,
                testing::ElementsAre("0", "4", "20", "22", "24", "28", "36", "40", "52", "56", "68", "72", "88", "104"));
}

TEST_F(GridInventory, KeepsTheTurnOfWhatIsPutDown) {
    Drag(Cell(*view, {7, 2.5f}), Cell(*view, {1, 1}));  // the pistol makes room
    input.PlaceMouse(Cell(*view, {5, 2.5f}));
    input.Press(MouseButton::Left);
    Frames();
    // A turned knife is one wide and two high, so with its middle at (6.5, 3) it covers cells 22
    // and 30.
    Point(Cell(*view, {6.5f, 3}));
    Press({Key::R});
    input.Release(MouseButton::Left);
    Frames(2);
    EXPECT_THAT(In(*view), testing::Contains("Knife 22 turned"));
    EXPECT_EQ(view->StashData()->GetId({6, 3}), 22);
    EXPECT_FALSE(view->StashData()->GetId({5, 2}));
}

TEST_F(GridInventory, MovesWhatIsDraggedAndReturnsWhatDoesNotFit) {
    const std::vector<std::string> before = In(*view);
    for (const Vec2 to : {Vec2(6.5f, 3.6f), Vec2(7.9f, 3.5f), Vec2(30, 3)}) {  // onto another, over the border, beside it all
        input.PlaceMouse(Cell(*view, {5, 2.5f}));
        input.Press(MouseButton::Left);
        Frames();
        Point(Cell(*view, to));
        // Turned while it is held, so that a failed drop has to undo the turn as well as the move.
        Press({Key::R});
        input.Release(MouseButton::Left);
        Frames(2);
        EXPECT_EQ(In(*view), before);
    }
    Drag(Cell(*view, {5, 2.5f}), Cell(*view, {7, 3.5f}));  // two free cells
    EXPECT_THAT(In(*view), testing::Contains("Knife 30"));
    // Dropped onto the case, the knife goes inside it, which leaves one thing fewer in the outer
    // grid.
    Drag(Cell(*view, {7, 3.5f}), Cell(*view, {1, 1}));
    EXPECT_THAT(In(*view), testing::SizeIs(before.size() - 1));

    Click(Cell(*view, {1, 1}));
    Frames(40);
    StandardStashView* inner = nullptr;
    // The click has opened a second view; this picks the one that is not the outer grid.
    for (StandardStashView* each : stage.FindAll<StandardStashView>()) inner = each == view ? inner : each;
    ASSERT_TRUE(inner);
    EXPECT_THAT(In(*inner), testing::ElementsAre("Knife 0"));
    Drag(Cell(*view, {1, 1}), Cell(*inner, {4, 3}));  // the case into itself
    EXPECT_THAT(In(*view), testing::Contains("Case 0"));
    Drag(Cell(*inner, {1, 0.5f}), Cell(*view, {5, 2.5f}));
    EXPECT_EQ(In(*view), before);
}

}  // namespace
}  // namespace game
