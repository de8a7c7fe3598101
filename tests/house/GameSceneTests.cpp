/*
 * Plays the game's scene on a real stage, frame by frame, and counts the cars that come of it.
 * Town makes the default world, edits the city plan in place and takes the world down again at the
 * end. Its steps have an order: AddToScene only hooks into the building of a scene, so it comes
 * before Load, and RunStartup looks for a bootstrap, so it comes after. Run then lets the traffic
 * drive.
 */
#include "city/core/CullConfig.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

#include <gtest/gtest.h>

namespace city {

// Copies a car in the player's hook.
struct PlayerBootstrap : SimulationBootstrap {
    // The routine never waits, so the car is there as soon as Execute has run through.
    struct SpawnCar : IBootstrapCommand {
        explicit SpawnCar(Entity& car) : Car(car) {}
        std::string_view Name() const override { return "SpawnCar"; }
        Routine Execute() override {
            Car = TrafficSpawnUtils::Spawn(World::Default().Entities(), 0, {});
            co_return;
        }
        // A reference to the bootstrap's own field, so the spawned entity can still be read from
        // the component after the command has run.
        Entity& Car;
    };
    // Only queues the command. Until it is executed, Car is a default entity.
    void RegisterPlayerSpawn() override { commands.push_back(std::make_unique<SpawnCar>(Car)); }
    Entity Car;
};
COMPONENT(PlayerBootstrap) { field.Base<SimulationBootstrap>(); }

namespace {

using Cars = Query<const SpeedComponent, On<TrafficTag>>;

// A playing stage with a world, into which a small city is loaded.
struct Town {
    explicit Town(int cars) {
        World::CreateDefault();
        // The loaded asset itself is changed, not a copy, so this has to happen before Load().
        CityPlan& plan = *Assets::Load<CityPlan>("City/Plan");
        plan.Roads = {.Columns = 3, .Rows = 3};
        plan.Cars = cars;
    }
    // The body of a destructor runs before the members go, so the world is disposed while Stage
    // and Loop still exist.
    ~Town() { World::DisposeDefault(); }

    // As if the scene's file had an object with this component.
    template <typename T>
    void AddToScene() {
        // Each call adds one more handler, so calling this twice with the same T puts two such
        // objects into the scene. The handler holds this Town's address and fires for every scene
        // built on the stage.
        Stage.OnSceneBuilding.Add([this](Scene&) { Stage.Create("Own").Add<T>(); });
    }
    Scene& Load() { return *Stage.LoadScene(CityRun::DefaultScene); }
    EntityManager& Entities() const { return World::Default().Entities(); }
    void Run(double seconds) {
        // Counts 60 frames to the second: Run(5) is 300 frames, Run(0.1) is 6.
        for (int frame = 0; frame < seconds * 60; ++frame) Loop.Frame();
    }
    // The number of cars at the moment of completion; -1 when that never comes.
    int RunStartup() {
        // Starts at -1 so that a completion with no cars, which gives 0, also ends the loop. The
        // wait is limited to 600 frames, ten seconds as Run counts them.
        int cars = -1;
        Stage.FindFirst<SimulationBootstrap>()->OnComplete.Add([&] { cars = Cars(Entities()).Count(); });
        for (int frame = 0; frame < 600 && cars < 0; ++frame) Loop.Frame();
        return cars;
    }
    int CountDriving() {
        int driving = 0;
        // The comparison adds 1 for each car faster than 1 and 0 for the others.
        Cars(Entities()).Each([&](const SpeedComponent& speed) { driving += speed.Value > 1; });
        return driving;
    }

    engine::Stage Stage;
    // Built from Stage, so it must stay declared after it.
    FrameLoop Loop{Stage};
};

TEST(GameScene, ACarCopiedInThePlayersHookDrives) {
    // No cars are planned, so the single one counted below must be the one the hook has spawned.
    Town town(0);
    town.AddToScene<PlayerBootstrap>();
    town.Load();
    const auto& bootstrap = *town.Stage.FindFirst<PlayerBootstrap>();
    ASSERT_EQ(town.RunStartup(), 1);

    EntityManager& entities = town.Entities();
    // The start of the first path. The car was spawned without a place of its own, so it is set up
    // here before it can drive.
    const auto start = TrafficSpawnUtils::OnPath(entities.Single<PathGraph>(), entities.Single<RuntimePathDataRef>(), 0, 0);
    TrafficSpawnUtils::SetUp(entities, bootstrap.Car, start);
    town.Run(5);
    EXPECT_GT(Distance(entities.Get<LocalTransform>(bootstrap.Car).Position, start.Position), 5);
}

TEST(GameScene, IsUnloadedAndLoadedAgainInTheSameWorld) {
    LogCapture log;
    Town town(30);
    // Templates are counted too, so one left behind by a load would also show. The count is taken
    // before the first load and both rounds are held to it.
    const Query<IncludeTemplates> all(town.Entities());
    const int before = all.Count();
    for (const int load : {0, 1}) {
        Scene& scene = town.Load();
        ASSERT_EQ(town.RunStartup(), 30) << "load " << load;
        town.Run(5);
        EXPECT_GT(town.CountDriving(), 15);
        town.Stage.UnloadScene(scene);
        // Six frames for whatever is still to be cleaned up after the unloading.
        town.Run(0.1);
        EXPECT_EQ(all.Count(), before) << "entities outlive their scene";
    }
    for (const LogLine& line : log.Lines()) EXPECT_LE(line.Level, LogLevel::Information) << line.Text;
}

TEST(GameScene, GoesOnWithTwoCullPointsAfterOneLine) {
    LogCapture log;
    Town town(30);
    town.AddToScene<CullPointEntityAuthoring>();
    town.AddToScene<CullPointEntityAuthoring>();
    town.Load();
    EXPECT_EQ(town.RunStartup(), 30);
    town.Run(5);
    EXPECT_GT(town.CountDriving(), 15);
    // Exactly one line for both points, however many frames have run, while the cars go on
    // driving.
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    EXPECT_TRUE(log.Contains("more than one cull point"));
}

}  // namespace
}  // namespace city
