// The tile game in its own scenes, as a player meets it.
#include "city/demos/tiles/RuntimeRoadTilePlacer.h"
#include "city/demos/tiles/RuntimeSegment.h"
#include "city/demos/tiles/TileGameManager.h"
#include "city/road/Path.h"
#include "city/start/SceneService.h"
#include "engine/base/Peer.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/SceneCamera.h"
#include "engine/script/Script.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

namespace city::tiles {
namespace {

using enum ConnectDirection;

struct TileGame : testing::Test {
    TileGame() { World::CreateDefault(); }
    ~TileGame() override { World::DisposeDefault(); }

    void Load(std::string_view scene = "Scenes/TileGame") {
        Stage.LoadScene(scene);
        Loop.Frame();
        Placer = Stage.FindFirst<RuntimeRoadTilePlacer>();
    }
    bool Play(std::string_view lines) {
        return Script("game", lines).Run([this] { Loop.Frame(); });
    }
    // Where a cell is seen.
    std::string Over(Int2 cell) const {
        const Vec3 at = SceneCamera::Main(Stage)->ToScreen(Vec3(cell.x, 0, cell.y) * 24.0f);
        return fmt::format("{:.0f} {:.0f}", at.x, at.y);
    }
    bool PlaceAt(Int2 cell) { return Play(fmt::format("mouse {}\npress E", Over(cell))); }

    RuntimeRoadTile* TileAt(Int2 cell) const { return Placer->tileGrid->TryToGetTile(cell); }
    std::string NameAt(Int2 cell) const { return TileAt(cell) ? TileAt(cell)->Name() : "nothing"; }

    Peer Player{"Player"};
    Peer::Scope As{Player};
    engine::Stage Stage;
    FrameLoop Loop{Stage};
    Ref<RuntimeRoadTilePlacer> Placer;
};

TEST_F(TileGame, IsPlayedWithMouseAndKeys) {
    Load();
    ASSERT_TRUE(Play("see \"Esc\"\nclick \"Start building\"\ngone \"Start building\"\nclick \"Straight\""));
    EXPECT_TRUE(Placer->TileSelected());
    ASSERT_TRUE(PlaceAt({0, 0}) && Play("mouse " + Over({2, 0}) + "\npress R\npress E"));
    EXPECT_EQ(TileAt({0, 0})->CurrentFlags(), Top | Bottom);
    EXPECT_EQ(TileAt({2, 0})->CurrentFlags(), Left | Right);

    ASSERT_TRUE(Play("click \"Straight variants\"\nclick \"Street crosswalk\"\nclick \"Straight\""));
    ASSERT_TRUE(PlaceAt({1, 0}));
    EXPECT_EQ(NameAt({1, 0}), "StreetCrosswalk");
    EXPECT_EQ(NameAt({0, 0}), "StreetEnd");

    ASSERT_TRUE(Play("click \"Lane\"\nclick \"Straight\""));
    ASSERT_TRUE(PlaceAt({1, -1}));
    EXPECT_EQ(NameAt({1, -1}), "LaneStraight") << "streets and lanes do not join";
    EXPECT_EQ(NameAt({1, 0}), "StreetCrosswalk");

    ASSERT_TRUE(Play("click \"Remove\""));
    ASSERT_TRUE(PlaceAt({1, -1}) && PlaceAt({1, 0}) && Play("press Escape"));
    EXPECT_FALSE(TileAt({1, -1}) || TileAt({1, 0}));
    EXPECT_EQ(NameAt({0, 0}), "StreetEnd") << "and not one of the page that is open";
    ASSERT_TRUE(PlaceAt({1, 0}));
    EXPECT_FALSE(TileAt({1, 0})) << "Escape has let go";

    const ConnectDirection end = TileAt({2, 0})->CurrentFlags();
    Stage.UnloadAllScenesNow();
    Load();
    EXPECT_TRUE(Play("wait 0.1\ngone \"Start building\"\nsee \"Menu\"")) << "the tutorial shows once";
    EXPECT_EQ(NameAt({0, 0}), "StreetEnd") << "what was laid is kept";
    EXPECT_EQ(TileAt({2, 0})->CurrentFlags(), end);
    ASSERT_TRUE(Play("click \"Remove\"\nclick " + Over({2, 0})));
    EXPECT_FALSE(TileAt({2, 0}));
}

TEST_F(TileGame, GoesBackByEscape) {
    Load();
    ASSERT_TRUE(Play("see \"Start building\"\npress Escape\ngone \"Start building\"\nclick \"Straight variants\""));
    ASSERT_TRUE(Play("see \"Street crosswalk\"\npress Escape\ngone \"Street crosswalk\"\nclick \"Straight\""));
    ASSERT_TRUE(Placer->TileSelected() && Play("press Escape"));
    EXPECT_FALSE(Placer->TileSelected() || Stage.FindFirst<SceneService>());
    ASSERT_TRUE(Play("press Escape"));
    EXPECT_TRUE(Stage.FindFirst<SceneService>()) << "on the way to the menu";
}

TEST_F(TileGame, IsPlayedWithFingers) {
    Load("Scenes/TileGameTouch");
    const auto tap = [&](Int2 cell, std::string_view button) {
        return Play(fmt::format("finger 0 {}\nfinger 0 up\nclick \"{}\"", Over(cell), button));
    };
    ASSERT_TRUE(Play("click \"Start building\"\ngone \"Start building\"\ngone \"Place it\"\nclick \"Straight\""));
    ASSERT_TRUE(tap({0, 0}, "Place it") && tap({2, 0}, "Rotate") && tap({2, 0}, "Place it"));
    EXPECT_EQ(TileAt({0, 0})->CurrentFlags(), Top | Bottom);
    EXPECT_EQ(TileAt({2, 0})->CurrentFlags(), Left | Right);
    ASSERT_TRUE(Play("click \"Drop\"\ngone \"Place it\"\nclick \"Remove\"\ngone \"Rotate\"") && tap({0, 0}, "Remove it"));
    EXPECT_FALSE(TileAt({0, 0}));

    const Vec3 before = SceneCamera::Main(Stage)->Owner().Position();
    ASSERT_TRUE(Play("finger 0 60% 50%\nfinger 0 80% 50%\nwait 0.5\nfinger 0 up"));
    EXPECT_GT(SceneCamera::Main(Stage)->Owner().Position().x, before.x + 1);
}

TEST_F(TileGame, RoadsCloseToARing) {
    Load();
    ASSERT_TRUE(Play("click \"Start building\"\ngone \"Start building\"\nclick \"Dead end\""));
    const Int2 ring[] = {{0, 0}, {1, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {0, 2}, {0, 1}};
    for (const Int2 cell : ring) ASSERT_TRUE(PlaceAt(cell));
    for (size_t i = 0; i < std::size(ring); ++i) EXPECT_EQ(NameAt(ring[i]), i % 2 ? "StreetStraight" : "StreetTurn");
}

TEST_F(TileGame, CarsDriveOnRoadsThatHaveJoinedAndKeepApart) {
    Load();
    const SceneObject& traffic = *Stage.Find("Traffic");
    ASSERT_TRUE(Play("click \"Start building\"\ngone \"Start building\"\nclick \"Straight\"") && PlaceAt({0, 0}));
    ASSERT_TRUE(Play("wait 3"));
    EXPECT_EQ(traffic.ChildCount(), 0) << "that road leads nowhere";
    for (const Int2 cell : {Int2(1, 0), Int2(2, 0), Int2(2, 1), Int2(1, 1), Int2(0, 1), Int2(1, 2)}) ASSERT_TRUE(PlaceAt(cell));
    ASSERT_TRUE(Play("wait 3"));
    EXPECT_GT(traffic.ChildCount(), 2);
    const auto cars = [&] { return std::vector<SceneObject*>(traffic.Children().begin(), traffic.Children().end()); };
    std::map<const SceneObject*, std::set<std::pair<int, int>>> tiles;  // where each has been
    for (int second = 0; second < 120; ++second) {
        ASSERT_TRUE(Play("wait 1"));
        for (const SceneObject* car : cars()) {
            const Vec3 cell = car->Position() / 24.0f;
            tiles[car].insert({std::lround(cell.x), std::lround(cell.z)});
            for (const SceneObject* other : cars())
                EXPECT_TRUE(other == car || Distance(car->Position(), other->Position()) > 2) << second;
        }
    }
    for (const auto& [car, seen] : tiles) EXPECT_GT(seen.size(), 3U);
}

TEST_F(TileGame, TheVillageJoinsTheRoadBelowIt) {
    Load();
    ASSERT_TRUE(Play("click \"Start building\"\ngone \"Start building\"\nclick \"Straight\""));
    for (const int x : {-1, 0, 1}) ASSERT_TRUE(PlaceAt({x, 2}));
    EXPECT_EQ(TileAt({0, 2})->CurrentFlags(), Left | Right);
    ASSERT_TRUE(Play("press Escape\nclick \"Build the village\"\nsee \"Remove the village\""));
    EXPECT_EQ(TileAt({0, 2})->CurrentFlags(), Left | Right | Top);
    Stage.UnloadAllScenesNow();
    Load();
    ASSERT_TRUE(Play("see \"Remove the village\"")) << "it is kept with the road that leads there";
    EXPECT_EQ(TileAt({0, 2})->CurrentFlags(), Left | Right | Top);
    ASSERT_TRUE(Play("click \"Remove\"") && PlaceAt({0, 3}) && Play("press Escape\nclick \"Remove the village\""));
    EXPECT_EQ(TileAt({0, 2})->CurrentFlags(), Left | Right);
}

TEST_F(TileGame, TheViewStopsAtTheEdgeOfTheMap) {
    Load();
    ASSERT_TRUE(
        Play("click \"Start building\"\ngone \"Start building\"\nmouse 50% 1\nwait 12\nclick \"Cross\"\nmouse 50% 40%"));
    const Vec3 view = SceneCamera::Main(Stage)->Owner().Parent()->Position();
    EXPECT_NEAR(view.z, -528 - 588, 3);
    const Int2 last(0, -46);
    ASSERT_TRUE(PlaceAt(last) && PlaceAt(last - Int2(0, 1)));
    EXPECT_TRUE(TileAt(last));
    EXPECT_FALSE(TileAt(last - Int2(0, 1)));
}

TEST_F(TileGame, AButtonShowsAndHidesTheVillage) {
    Load();
    const SceneObject* ground = Stage.Find("Village")->FindBelow("Ground");
    ASSERT_TRUE(
        Play("click \"Start building\"\ngone \"Start building\"\nclick \"Build the village\"\nsee \"Remove the village\""));
    EXPECT_TRUE(ground->IsActiveInHierarchy());
    Stage.UnloadAllScenesNow();
    Load();
    ground = Stage.Find("Village")->FindBelow("Ground");
    ASSERT_TRUE(Play("see \"Remove the village\"")) << "it is kept without a road, too";
    EXPECT_TRUE(ground->IsActiveInHierarchy());
    ASSERT_TRUE(Play("click \"Remove the village\"\nsee \"Build the village\""));
    EXPECT_FALSE(ground->IsActiveInHierarchy());
}

TEST_F(TileGame, TilesOfTheSceneLeaveNothingBehind) {
    Load();
    const int without = World::Default().Entities().Count();
    Stage.UnloadAllScenesNow();
    World::CreateDefault();

    Stage.OnSceneBuilding.Add([&](Scene&) {  // as if they stood in its file
        for (const float x : {0.0f, 24.0f}) {
            SceneObject& tile = Stage.Copy(*Assets::LoadTemplate("Tiles/Street/StreetCrossing"));
            tile.SetPosition({x, 0, 0});
        }
        Stage.FindFirst<TileGameManager>()->FindInitialObjects();
    });
    Load();
    EXPECT_EQ(World::Default().Entities().Count(), without);
    ASSERT_EQ(NameAt({0, 0}), "StreetCrossing");
    ASSERT_TRUE(Play("click \"Start building\"\ngone \"Start building\"\nclick \"Remove\""));
    ASSERT_TRUE(PlaceAt({0, 0}));
    EXPECT_EQ(NameAt({0, 0}), "nothing");
    EXPECT_EQ(TileAt({1, 0})->CurrentFlags(), Top | Right | Bottom);
}

// What belongs together in a piece of road is stored with its template.
TEST_F(TileGame, TilesKnowTheirPathsAndLights) {
    const auto* crossing = Assets::LoadTemplate("Tiles/Street/StreetCrossing")->Get<RuntimeSegment>();
    ASSERT_EQ(crossing->paths.size(), 12u);  // from each of four arms to the three others
    for (const Ref<Path>& path : crossing->paths) {
        EXPECT_EQ(crossing->GetNeighbourPaths(*path)->size(), 2u);
        EXPECT_TRUE(crossing->GetParallelPaths(*path)->empty());
    }
    ASSERT_EQ(crossing->crossroadData.size(), 1u);
    EXPECT_EQ(crossing->crossroadData.begin()->second.Lights.size(), 12u);
    EXPECT_EQ(crossing->pedestrianNodes.size(), 8u);
}

}  // namespace
}  // namespace city::tiles
