// In these stops a player looks where he drives, so his game runs inside the test.
#include "city/core/StartupCommands.h"
#include "city/core/Trackers.h"
#include "city/graph/PathGraph.h"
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
#include "tests/tour/Tour.h"

namespace city {

using tour::Tour;

namespace {

struct CityGame : GameRun {
    using GameRun::GameRun;

    EntityManager& Entities() const { return World::Default().Entities(); }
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

void Press(Key key, bool isDown) { isDown ? Input::Current().Press(key) : Input::Current().Release(key); }

// Goes to one that is near, until he is offered the wheel.
bool TakeACar(CityGame& game, int seconds) {
    for (int frame = 0; frame < 60 * seconds && !ui::IsOnScreen("Get into the car"); ++frame) {
        Vec3 way(1000);
        Query<On<CarTag>, Absent<TrafficFixedRouteTag>, const LocalToWorld>(game.Entities()).Each([&](const LocalToWorld& car) {
            const Vec3 toIt = car.Position - game.Place().Position;
            if (Length(toIt) < Length(way)) way = toIt;
        });
        const SceneObject& eye = SceneCamera::Main(game.Stage)->Owner();
        const float ahead = Dot(way, Normalized(Flat(eye.Forward()))), right = Dot(way, eye.Right());
        Press(Key::W, ahead > 0.5f);
        Press(Key::S, ahead < -0.5f);
        Press(Key::D, right > 0.5f);
        Press(Key::A, right < -0.5f);
        game.Frames(1);
    }
    for (const Key key : {Key::W, Key::A, Key::S, Key::D}) Press(key, false);
    return game.Play("press E\nsee \"Get out\"");
}

// Follows the lanes, and waits behind whoever stands there.
class Driver {
public:
    explicit Driver(CityGame& game) : game_(game) {}

    // The metres that were driven in time.
    float Drive(float metres, int seconds) {
        float driven = 0;
        Vec3 last = game_.Place().Position;
        for (int frame = 0; frame < 60 * seconds && driven < metres; ++frame) {
            Steer();
            game_.Frames(1);
            driven += Distance(last, game_.Place().Position);
            last = game_.Place().Position;
        }
        for (const Key key : {Key::W, Key::A, Key::S, Key::D}) Press(key, false);
        return driven;
    }

    bool HasMetATram = false;

private:
    const PathGraph& Graph() const { return game_.Entities().Single<PathGraph>(); }

    bool IsLane(int path) const {
        const PathData& data = Graph().GetPathData(path);
        return data.IsAvailable(TrafficGroupType::Default) && !data.HasOption(PathOptions::Rail) && data.BayLane < 0;
    }
    int NearestLane() const {
        int nearest = -1;
        float best = 1000;
        for (int path = 0; path < Graph().Count(); ++path) {
            const Vec3 way = Graph().GetEndPosition(path) - Graph().GetStartPosition(path), here = game_.Place().Position;
            const float distance = Distance(Graph().GetClosestPoint(path, here), here);
            if (!IsLane(path) || distance >= best || Dot(way, game_.Place().Forward()) < 0) continue;
            nearest = path;
            best = distance;
        }
        return nearest;
    }
    // On the lanes ahead.
    Vec3 PointAhead(float metres) {
        constexpr float Astray = 5;
        const Vec3 here = game_.Place().Position;
        if (path_ < 0 || Distance(Graph().GetClosestPoint(path_, here), here) > Astray) path_ = NearestLane();
        float left = Graph().GetDistanceToEnd(path_, here);
        if (left < 3) left = Graph().GetPathData(path_ = Next(path_)).PathLength;
        const int path = left < metres ? Next(path_) : path_;
        const float along = left < metres ? metres - left : Graph().GetPathData(path).PathLength - left + metres;
        return Graph().GetPositionOnRoad(path, along).Position;
    }
    // Straight on, if that goes.
    int Next(int path) const {
        const auto direction = [&](int other, bool atEnd) {
            const auto nodes = Graph().GetRouteNodes(other);
            return Normalized(atEnd ? nodes.back().Position - nodes[nodes.size() - 2].Position
                                    : nodes.back().Position - nodes.front().Position);
        };
        int next = path;
        float best = -1;
        for (const int other : Graph().GetConnectedPaths(path)) {
            const float straight = Dot(direction(path, true), direction(other, false));
            if (IsLane(other) && straight > best) next = other, best = straight;
        }
        return next;
    }
    bool IsBlocked() const {
        const LocalToWorld& own = game_.Place();
        bool isBlocked = false;
        Query<On<CarTag>, const LocalToWorld>(game_.Entities()).Each([&](const LocalToWorld& car) {
            const Vec3 way = own.ToLocal(car.Position);
            isBlocked |= way.z > 1 && way.z < 12 && std::abs(way.x) < 1.8f;
        });
        return isBlocked;
    }
    void Steer() {
        Query<On<TrainTag>, const LocalToWorld>(game_.Entities()).Each([&](const LocalToWorld& tram) {
            HasMetATram |= Distance(tram.Position, game_.Place().Position) < 50;
        });
        const Vec3 way = game_.Place().ToLocal(PointAhead(9));
        const float angle = std::atan2(way.x, way.z),
                    speed = game_.The<PlayerActorTracker>().Actor()->Get<PlayerActor>()->Speed();
        Press(Key::A, angle < -0.05f);
        Press(Key::D, angle > 0.05f);
        standing_ = speed < 0.5f ? standing_ + 1 : 0;
        if (standing_ > 300) backing_ = 90, standing_ = 0;  // it stands against something
        if (backing_ > 0) {
            --backing_;
            Press(Key::W, false);
            return Press(Key::S, true);
        }
        const float wish = IsBlocked() ? 0 : std::abs(angle) > 0.3f ? 4 : 10;
        Press(Key::W, speed < wish);
        Press(Key::S, speed > wish + 2);
    }

    CityGame& game_;
    int path_ = -1;
    int standing_ = 0, backing_ = 0;  // frames
};

}  // namespace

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
    for (int frame = 0; frame < 60 * 60 && !game.HasCompany(); ++frame) game.Frames(1);
    const size_t before = game.CountRunning();
    ASSERT_TRUE(game.Play(Shoot));
    EXPECT_GT(game.CountRunning(), before) << "a shot: nobody flees";

    ASSERT_TRUE(TakeACar(game, /*seconds=*/60)) << "no car can be taken";
    Driver driver(game);
    EXPECT_GE(driver.Drive(/*metres=*/2000, /*seconds=*/400), 2000) << "traffic: one gets stuck";
    EXPECT_TRUE(driver.HasMetATram);
    game.Picture("city");

    ASSERT_TRUE(game.Play(R"(
        press Escape
        see "It stands still while you decide"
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
    game.Frames(120);
    EXPECT_TRUE(game.The<ChaserController>().Cars().empty()) << "the police come before the first shot";
    ASSERT_TRUE(game.Play(Shoot));
    game.Frames(600);
    EXPECT_EQ(game.The<ChaserController>().Cars().size(), 3);
}

// After each step of the start-up, behind the commands of all rooms.
static std::vector<std::string> whoIsThere;
static void LookAround(Component&) {
    EntityManager& entities = World::Default().Entities();
    whoIsThere.push_back(entities.HasSingle<PlayerTag>() ? "the player" : "nobody");
    if (!Query<On<PedestrianMovementSettings>>(entities).IsEmpty()) whoIsThere.back() += ", people";
    if (!Query<On<CarTag>>(entities).IsEmpty()) whoIsThere.back() += ", cars";
}
static const std::deque<StartupCommand> looks = [] {
    std::deque<StartupCommand> each;
    for (int step = 0; step <= static_cast<int>(StartupStep::PostSpawnPedestrian); ++step)
        each.emplace_back("~", static_cast<StartupStep>(step), LookAround);
    return each;
}();

TEST_F(Tour, ACityIsFullBeforeItIsSeen) {
    CityGame game(Folder() + "/content");
    game.Open("StartMenu");
    ASSERT_TRUE(game.Play("click \"City on foot\"\nclick \"Load\"\nsee \"Loading\""));
    for (const char* way : {"from the menu", "through a door"}) {
        whoIsThere.clear();
        std::vector<float> bar;
        for (; LoadingScreen::Instance(); game.Frames(1)) bar.push_back(LoadingScreen::Instance()->sliderImage->fill);
        EXPECT_TRUE(std::ranges::is_sorted(bar)) << way;
        std::vector<std::string> expected{"nobody", "nobody"};
        expected.resize(9, "the player");
        expected.resize(10, "the player, people");
        expected.resize(14, "the player, people, cars");
        EXPECT_EQ(whoIsThere, expected) << way;
        game.Stage.Create("Door").Add<SceneService>().LoadScene("CityOnFoot");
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
        const auto before = std::exchange(left, {game.CountComponents(), game.Entities().Count()});
        EXPECT_TRUE(visit == 0 || left == before) << "visit " << visit << ": " << left.first << ", " << left.second;
    }
}

}  // namespace city
