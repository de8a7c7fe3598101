// In these stops a player looks where he drives, so his game runs inside the test.
#include "city/core/StartupCommands.h"
#include "city/core/Trackers.h"
#include "city/npc/ChaserController.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "city/player/PlayerActor.h"
#include "city/start/SceneService.h"
#include "city/start/loading/LoadingScreen.h"
#include "city/traffic/Components.h"
#include "city/vehicles/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/input/Input.h"
#include "engine/play/Viewer.h"
#include "engine/render/SceneCamera.h"
#include "engine/ui/OnScreen.h"
#include "tests/city/start/StartedGame.h"
#include "tests/tour/Driver.h"
#include "tests/tour/Tour.h"

namespace city {

using tour::Tour;

namespace {

// Adds to a game run what the stops below ask about its city. The answers are counted anew at each
// call, so a test has to keep an earlier one itself to compare.
struct CityGame : GameRun {
    using GameRun::GameRun;

    EntityManager& Entities() const { return World::Default().Entities(); }
    // Needs a scene with a player in it, since it goes through the tracker to his entity.
    const LocalToWorld& Place() const { return Entities().Get<LocalToWorld>(The<PlayerActorTracker>().PlayerEntity()); }
    void Picture(std::string_view name) {
        if (const std::optional<std::string> file = Tour::PictureFile(name)) Viewer().SavePicture(*file);
    }
    static size_t CountComponents() {  // templates' too
        size_t count = 0;
        for (const TypeInfo* type : TypeInfo::All()) count += type->Living->size();
        return count;
    }
    size_t CountRunning() const {
        size_t count = 0;
        Query<const PedestrianMovementSettings>(Entities()).Each([&](const PedestrianMovementSettings& person) {
            // Faster than 2 counts as running. A shot is judged by how this number rises.
            count += person.CurrentMovementSpeed > 2;
        });
        return count;
    }
    bool HasCompany() const {
        bool isNear = false;
        Query<const LocalToWorld, On<PedestrianMovementSettings>>(Entities()).Each([&](const LocalToWorld& person) {
            isNear |= Distance(person.Position, Place().Position) < 10;
        });
        return isNear;
    }
};

// Goes to one that is near, until he is offered the wheel.
bool TakeACar(CityGame& game, int seconds) {
    for (int frame = 0; frame < 60 * seconds && !ui::IsOnScreen("Get into the car"); ++frame) {
        // A start value that is farther than any near car, so the first such car replaces it. The
        // nearest is chosen anew in each frame, so he follows a car that moves on and turns to
        // another that comes closer.
        Vec3 way(1000);
        Query<On<CarTag>, Absent<TrafficFixedRouteTag>, const LocalToWorld>(game.Entities()).Each([&](const LocalToWorld& car) {
            const Vec3 toIt = car.Position - game.Place().Position;
            if (Length(toIt) < Length(way)) way = toIt;
        });
        const SceneObject& eye = SceneCamera::Main(game.Stage)->Owner();
        // Splits the way into a part along the view and one across it. The view is flattened
        // first, so looking down doesn't shorten the part ahead. A car 3 ahead and 2 to the left
        // gives W and A; within 0.5 on an axis neither of its keys is held, so he doesn't step to
        // and fro.
        const float ahead = Dot(way, Normalized(Flat(eye.Forward()))), right = Dot(way, eye.Right());
        Press(Key::W, ahead > 0.5f);
        Press(Key::S, ahead < -0.5f);
        Press(Key::D, right > 0.5f);
        Press(Key::A, right < -0.5f);
        game.Frames(1);
    }
    // A key stays down until it is released, so the last keys of the loop have to go before the
    // script takes over.
    for (const Key key : {Key::W, Key::A, Key::S, Key::D}) Press(key, false);
    // The loop may also end because time ran out. The result rests on the offer to get out, which
    // shows only once he sits in a car.
    return game.Play("press E\nsee \"Get out\"");
}

}  // namespace

// One game goes through a shot on foot, a taken car, a long drive, the pause menu and a second
// scene. Each part starts from the state in which the one before left the game, so a stop that
// can't go on is an ASSERT and a mere finding is an EXPECT.
TEST_F(Tour, ThroughTrafficAndIntoAChase) {
    CityGame game(Folder() + "/content");
    game.Open("StartMenu");
    ASSERT_TRUE(game.Play(R"(
        click "City on foot"
        click "City plan"
        type "Cars" "30"
        type "People" "300"
        type "Crossings, west to east" "4"
        type "Crossings, south to north" "4"
        click "Load"
        see "Loading"
        gone "Loading"
        wait 1)"));
    constexpr std::string_view Shoot = "press 3\nwait 0.5\nmouse 60% 60%\nmouse down\nwait 0.3\nmouse up\nwait 0.5";
    // Waits up to a minute of game time for somebody within 10 metres, since a shot that nobody is
    // near to hear would prove nothing.
    for (int frame = 0; frame < 60 * 60 && !game.HasCompany(); ++frame) game.Frames(1);
    // Some may be running already, so only the rise after the shot counts.
    const size_t before = game.CountRunning();
    ASSERT_TRUE(game.Play(Shoot));
    EXPECT_GT(game.CountRunning(), before) << "a shot: nobody flees";

    ASSERT_TRUE(TakeACar(game, /*seconds=*/60)) << "no car can be taken";
    Driver driver(game);
    // Drive returns what was driven when time ran out, so a car that is stuck falls short. 2000
    // metres in 400 seconds are 5 m/s on average, waiting at red included.
    EXPECT_GE(driver.Drive(/*metres=*/2000, /*seconds=*/400), 2000) << "traffic: one gets stuck";
    EXPECT_TRUE(driver.HasMetATram);
    EXPECT_EQ(driver.Crashes, 0) << "traffic: somebody runs into a car that keeps to the rules";
    game.Picture("city");

    ASSERT_TRUE(game.Play(R"(
        press Escape
        see "The city stands still"
        press E
        click "Play on"
        see "Get out"
        press Escape
        click "Leave"
        see "A living city"
        click "Police chase"
        press Return
        see "Loading"
        gone "Loading")"));
    // Two seconds without a shot have to pass quietly, or the three cars found later could have
    // come without a cause.
    game.Frames(120);
    EXPECT_TRUE(game.The<ChaserController>().Cars().empty()) << "the police come before the first shot";
    ASSERT_TRUE(game.Play(Shoot));
    game.Frames(600);
    EXPECT_EQ(game.The<ChaserController>().Cars().size(), 3);
}

// For whoever wants to look at them: two kilometres through the city of the menu, with TOUR_PICTURES a picture every 4 seconds.
TEST_F(Tour, DISABLED_AnHonestDriveThroughTheCity) {
    CityGame game(Folder() + "/content");
    game.Open("StartMenu");
    ASSERT_TRUE(game.Play("click \"City on foot\"\nclick \"Load\"\nsee \"Loading\"\ngone \"Loading\""));
    ASSERT_TRUE(TakeACar(game, /*seconds=*/60));
    Driver driver(game);
    int second = 0;
    EXPECT_GE(driver.Drive(/*metres=*/2000, /*seconds=*/600,
                           [&] {
                               // The number is raised before the name is made, so the pictures are
                               // called drive-001, drive-005, drive-009 and so on.
                               if (second++ % 4 == 0) game.Picture(fmt::format("drive-{:03}", second));
                           }),
              2000);
    EXPECT_EQ(driver.Crashes, 0);
}

// After each step of the start-up, behind the commands of all rooms.
static std::vector<std::string> whoIsThere;
static void LookAround(Component&) {
    EntityManager& entities = World::Default().Entities();
    // Each call adds exactly one entry and only lengthens it afterwards, so the list has one text
    // for each step, with people named before cars.
    whoIsThere.push_back(entities.HasSingle<PlayerTag>() ? "the player" : "nobody");
    if (!Query<On<PedestrianMovementSettings>>(entities).IsEmpty()) whoIsThere.back() += ", people";
    if (!Query<On<CarTag>>(entities).IsEmpty()) whoIsThere.back() += ", cars";
}
// A deque leaves its elements where they are when it grows at the end, so each command keeps its
// address; a vector would move them.
static const std::deque<StartupCommand> looks = [] {
    std::deque<StartupCommand> each;
    // The last step is included. The name "~" comes after all letters in ASCII.
    for (int step = 0; step <= static_cast<int>(StartupStep::PostSpawnPedestrian); ++step)
        each.emplace_back("~", static_cast<StartupStep>(step), LookAround);
    return each;
}();

TEST_F(Tour, ACityIsFullBeforeItIsSeen) {
    CityGame game(Folder() + "/content");
    game.Open("StartMenu");
    ASSERT_TRUE(game.Play("click \"City on foot\"\nclick \"Load\"\nsee \"Loading\""));
    for (const char* way : {"from the menu", "through a door"}) {
        // Drops what earlier start-ups noted. It has to happen before the loop below, which runs
        // the frames in which this city starts.
        whoIsThere.clear();
        std::vector<float> bar;
        // Notes the bar in each frame until the loading screen is gone. The check for order lets
        // the bar stand still but not fall back.
        for (; LoadingScreen::Instance(); game.Frames(1)) bar.push_back(LoadingScreen::Instance()->sliderImage->fill);
        EXPECT_TRUE(std::ranges::is_sorted(bar)) << way;
        // Fifteen entries in all. resize fills only the new places: two steps with nobody, the
        // third to the ninth with the player alone, the tenth with people too, and the last five
        // with cars as well.
        std::vector<std::string> expected{"nobody", "nobody"};
        expected.resize(9, "the player");
        expected.resize(10, "the player, people");
        expected.resize(15, "the player, people, cars");
        EXPECT_EQ(whoIsThere, expected) << way;
        game.Stage.Create("Door").Add<SceneService>().LoadScene("CityOnFoot");
        // Gives the loading screen time to appear. Without one the loop above would end at once
        // and nothing would be noted.
        game.Frames(2);
    }
}

TEST_F(Tour, TwentyChangesOfSceneLeaveNothingBehind) {
    CityGame game(Folder() + "/content");
    game.Open("StartMenu");
    ASSERT_TRUE(game.Play(R"(
        click "City by car"
        click "City plan"
        type "Cars" "10"
        type "People" "50"
        type "Crossings, west to east" "2"
        type "Crossings, south to north" "2")"));
    std::pair<size_t, size_t> left;  // components and entities, in the menu
    // Ten visits make twenty changes, one into the city and one back to the menu each. W is still
    // held while he leaves and is let go only in the menu.
    for (int visit = 0; visit < 10; ++visit) {
        ASSERT_TRUE(game.Play(R"(
            click "Load"
            see "Loading"
            gone "Loading"
            keys down W
            wait 2
            press Escape
            click "Leave"
            see "A living city"
            keys up W)"));
        // Stores the new counts and gets back those of the visit before, so each visit is compared
        // with the last one. The first only sets the base, since what is loaded once may stay.
        const auto before = std::exchange(left, {game.CountComponents(), game.Entities().Count()});
        EXPECT_TRUE(visit == 0 || left == before) << "visit " << visit << ": " << left.first << ", " << left.second;
    }
}

}  // namespace city
