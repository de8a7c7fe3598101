/*
 * Runs small systems in a World and checks when their hooks are called, what time they see, how
 * errors are reported and how the default world is replaced. The systems append words to the
 * shared story, which the fixture's Frame clears before each frame and returns after it, so an
 * expectation reads as the events of one frame. The last part compares hash traces of a larger
 * simulation run on different numbers of threads.
 */
#include "engine/entities/World.h"

#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

std::string story;  // what the systems below did, in order

struct Food {};
struct Menu {
    int Dishes = 0;
};

struct EarlyGroup;
struct StepGroup;
GROUP(EarlyGroup).In<SimulationPhase>().First().Before<BeginSimulationPoint>();
GROUP(StepGroup).In<InitializationPhase>();

struct HooksSystem : System {
    // Required ties the system's running to this query: without any Food there is no start and no
    // update.
    Query<Food> food_{Required};

    void OnCreate() override { story += "create "; }
    void OnStartRunning() override { story += "start "; }
    void OnUpdate() override { story += "update "; }
    void OnStopRunning() override { story += "stop "; }
    void OnDestroy() override { story += "destroy "; }
};
SYSTEM(HooksSystem);

struct NeedsMenuSystem : System {
    // Holds OnUpdate back until a Menu exists, so Single has something to return there.
    void OnCreate() override { RequireSingleton<Menu>(); }
    void OnUpdate() override { story += fmt::format("{} ", Entities().Single<Menu>().Dishes); }
};
SYSTEM(NeedsMenuSystem);

struct LateComerSystem : System {
    void OnUpdate() override { story += "late comer "; }
};
SYSTEM(LateComerSystem);

struct HostSystem : System {
    void OnUpdate() override {
        story += "host ";
        // Asked again in each update; once the system exists, the call gives back the same one
        // instead of adding another.
        GetWorld().CreateSystem<LateComerSystem, EarlyGroup>();
    }
};
SYSTEM(HostSystem);

struct TimeSystem : System {
    void OnUpdate() override { story += fmt::format("{:.2f}+{:.2f} ", Time().Elapsed, Time().Delta); }
};
SYSTEM(TimeSystem);

struct FailingSystem : System {
    void OnUpdate() override { throw std::runtime_error("the disk is gone"); }
};
SYSTEM(FailingSystem);

// Declared but never passed to SYSTEM, which is what its test needs.
struct NobodyWroteThisSystem;

class Worlds : public ::testing::Test {
protected:
    void SetUp() override { story.clear(); }
    // Returns a copy, so a later frame does not wipe an earlier result. Words written between two
    // frames are lost to the clearing.
    std::string Frame(float seconds = 0.02f) {
        story.clear();
        world_.Frame(seconds);
        return story;
    }
    World world_;
};

TEST_F(Worlds, HooksFollowWhatASystemRequires) {
    EntityManager& entities = world_.Entities();
    world_.CreateSystem<HooksSystem, EarlyGroup>();
    EXPECT_EQ(story, "create ");
    EXPECT_EQ(Frame(), "");
    const Entity food = entities.Create(Food{});
    EXPECT_EQ(Frame(), "start update ");
    EXPECT_EQ(Frame(), "update ");
    // Switching only takes effect in the next frame: a "stop" written right here would be cleared
    // before Frame could return it.
    world_.SwitchSystem<EarlyGroup>(false);
    EXPECT_EQ(Frame(), "stop ");
    EXPECT_EQ(Frame(), "");
    world_.SwitchSystem<EarlyGroup>(true);
    EXPECT_EQ(Frame(), "start update ");
    entities.Destroy(food);
    EXPECT_EQ(Frame(), "stop ");
}

TEST_F(Worlds, RequiredSingletonsMayLieOnASystemsOwnEntity) {
    world_.CreateSystem<NeedsMenuSystem, EarlyGroup>();
    EXPECT_EQ(Frame(), "");
    // The late comer serves only as an owner for the Menu. It sits directly in SimulationPhase,
    // where EarlyGroup is marked First, so the 3 is written before its own words.
    auto* host = world_.CreateSystem<LateComerSystem, SimulationPhase>();
    world_.Entities().Add(host->Self(), Menu{3});
    EXPECT_EQ(Frame(), "3 late comer ");
}

TEST_F(Worlds, WhoComesInMidFrameRunsFromTheNextUpdateOfItsGroupOn) {
    world_.CreateSystem<HostSystem, EarlyGroup>();
    EXPECT_EQ(Frame(), "host ");
    EXPECT_EQ(Frame(), "host late comer ");
    auto* first = world_.FindSystem<LateComerSystem>();
    // Asking for another group does not move the system either: it still runs once a frame, after
    // the host.
    EXPECT_EQ((world_.CreateSystem<LateComerSystem, StepGroup>()), first);
    EXPECT_EQ(Frame(), "host late comer ");
}

TEST_F(Worlds, FixedStepsHaveTheirOwnTime) {
    world_.CreateSystem<TimeSystem, FixedStepPhase>();
    // 0.01 is less than one step of 0.02, so nothing runs, but the time is kept: 0.01 + 0.05 =
    // 0.06 makes three steps in the next frame. Elapsed is the time at the end of each step.
    EXPECT_EQ(Frame(0.01f), "");
    EXPECT_EQ(Frame(0.05f), "0.02+0.02 0.04+0.02 0.06+0.02 ");
}

TEST_F(Worlds, AGroupCanKeepAStepOfItsOwnFromAnyMomentOn) {
    // Ten seconds pass before the group gets its step. It must not catch up on the 200 steps of
    // 0.05 that would fit in there, but begin at 10 and take two for the next 0.1.
    for (int i = 0; i < 100; ++i) world_.Frame(0.1f);
    world_.CreateSystem<TimeSystem, StepGroup>();
    world_.SetFixedStep<StepGroup>(0.05f);
    EXPECT_EQ(Frame(0.1f), "10.05+0.05 10.10+0.05 ");
}

TEST_F(Worlds, ErrorsOfTheSurroundingsAreToldOnceAndTheRestRuns) {
    LogCapture log;
    world_.CreateSystem<FailingSystem, EarlyGroup>();
    world_.CreateSystem<LateComerSystem, EarlyGroup>();
    // The late comer was created after the failing system and still runs in both frames, while the
    // error is logged only in one.
    EXPECT_EQ(Frame() + Frame(), "late comer late comer ");
    ASSERT_EQ(log.Count(LogLevel::Error), 1);
    EXPECT_TRUE(log.Contains("FailingSystem: the disk is gone"));
}

TEST_F(Worlds, ASystemThatNobodyWroteIsNamed) {
    LogCapture log;
    EXPECT_EQ((world_.CreateSystem<NobodyWroteThisSystem, EarlyGroup>()), nullptr);
    EXPECT_TRUE(log.Contains("NobodyWroteThisSystem is not registered by any .cpp file"));
}

TEST(DefaultWorld, IsMadeAnewFromNothing) {
    story.clear();
    World& old = World::CreateDefault();
    old.CreateSystem<HooksSystem, EarlyGroup>();
    const Entity before = old.Entities().Create(Food{});
    old.Frame();
    // Recorded for a point that the old world does not reach again, so this Food must turn up in
    // neither world.
    old.FindSystem<HooksSystem>()->Commands(CommandPoint::BeginInitialization).Create(Food{});

    // The old world's systems are stopped and destroyed in this call; the reference old must not
    // be used from here on.
    World& fresh = World::CreateDefault();
    EXPECT_EQ(story, "create start update stop destroy ");
    EXPECT_EQ(&World::Default(), &fresh);
    EXPECT_EQ(fresh.FindSystem<HooksSystem>(), nullptr);
    fresh.Frame();
    EXPECT_EQ(fresh.Entities().Count(), 0);
    const Entity after = fresh.Entities().Create(Food{});
    EXPECT_FALSE(fresh.Entities().Exists(before));
    // The index is given out again, yet the old handle does not exist in the fresh world. An index
    // alone therefore does not identify an entity.
    EXPECT_EQ(after.Index, before.Index);

    World::DisposeDefault();
    EXPECT_EQ(World::FindDefault(), nullptr);
    EXPECT_THROW(World::Default(), std::logic_error);
}

// ---- The same run on any number of threads

struct Car {
    float Speed = 0;
    uint32_t Turns = 0;
};
struct Honked {
    int Times = 0;
};

struct DriveSystem : System {
    Query<Car> cars_{Required};
    void OnUpdate() override {
        // Cars are created and destroyed at EndSimulation rather than inside the parallel loop.
        // The sort key of each step gives the commands an order that does not depend on which
        // thread recorded them.
        ParallelCommands later = Commands(CommandPoint::EndSimulation).Parallel();
        cars_.Parallel([&](Step at, Car& car) {
            car.Speed += 0.1f * static_cast<float>(at.Index % 7) * Time().Delta;
            // Unsigned, so it wraps around on overflow instead of being undefined. Turns starts at
            // 0 and thus equals the entity's index after the first update: 64 honks, 1001 is
            // destroyed. No car does both at once, as multiples of 64 are even and the other
            // numbers odd.
            car.Turns = car.Turns * 1664525u + static_cast<uint32_t>(at.Self.Index);
            if (car.Turns % 64 == 0) later.At(at.SortKey).Create(Honked{at.Self.Index});
            if (car.Turns % 1000 == 1) later.At(at.SortKey).Destroy(at.Self);
        });
    }
};
SYSTEM(DriveSystem);

// Leaves the shared workers at the given count; the caller has to restore it.
HashTrace RunCity(int threads, float firstSpeed = 0) {
    Workers::Shared().SetCount(threads);
    World world;
    HashTrace trace;
    world.TraceTo(&trace);
    for (int i = 0; i < 20000; ++i) world.Entities().Create(Car{});
    world.CreateSystem<DriveSystem, SimulationPhase>();
    for (int frame = 0; frame < 10; ++frame) {
        // Every run creates this car, so two runs with different speeds differ in a value and not
        // in the number of entities. Counting from 0, this is the sixth frame.
        if (frame == 5) world.Entities().Create(Car{firstSpeed});
        world.Frame();
    }
    return trace;
}

TEST(World, RunsTheSameOnAnyNumberOfThreads) {
    const int usual = Workers::Shared().Count();
    const HashTrace one = RunCity(1);
    // More than one line for each of the ten frames, so that the comparisons below have something
    // to compare.
    EXPECT_GT(one.Lines().size(), 10u);
    EXPECT_EQ(one.FirstDifference(RunCity(3)), "");
    EXPECT_EQ(one.FirstDifference(RunCity(8)), "");
    EXPECT_THAT(one.FirstDifference(RunCity(1, 5)), ::testing::StartsWith("frame 6 BeginInitializationPoint: Entity "));
    Workers::Shared().SetCount(usual);
}

}  // namespace
}  // namespace engine
