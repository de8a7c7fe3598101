/*
 * A generated city is loaded into a playing stage and taken away again, and the tests compare what
 * is left, what is drawn and which settings it used. The fixture changes the shared plan before
 * Load, which makes a new default world, loads the scene and plays two frames. Unload removes only
 * the scene, so the world stays until it is disposed of or replaced. Draw gathers the meshes of
 * one picture from above without a window, which makes a count enough to tell what is visible.
 */
#include "city/core/CitySettingsInitializer.h"
#include "city/core/CullConfig.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "city/ground/Components.h"
#include "city/run/CityRun.h"
#include "city/vehicles/Components.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Scenes.h"

#include <gtest/gtest.h>
#include <malloc.h>

namespace city {
namespace {

// A playing stage on which the city comes and goes, as from a menu.
struct CityScene : testing::Test {
    CityScene() {
        Plan.Roads = {.Columns = 3, .Rows = 3};
        Plan.Cars = 30;
        Plan.People = 30;
    }
    ~CityScene() override { World::DisposeDefault(); }

    void Run(int frames) {
        for (int frame = 0; frame < frames; ++frame) Loop.Frame();
    }
    void Load() {
        World::CreateDefault();
        // The assertion only leaves this helper, not the test that called it.
        ASSERT_TRUE(Scenes::Load("City"));
        Run(2);
    }
    void Unload() {
        Scenes::Unload("City");
        Run(2);
    }
    static EntityManager& Entities() { return World::Default().Entities(); }
    // The meshes in a picture of the whole city.
    size_t Draw() {
        // The camera looks straight down from 2000 m, and a far plane of 5000 m keeps the ground
        // within its reach.
        const Camera above{.Position = {0, 2000, 0}, .Rotation = AngleAxis(90, Right), .Far = 5000};
        View.Fill(List, {above}, DrawnScene::Of(Stage));
        return List.Count(MeshList::Eye);
    }

    engine::Stage Stage;
    FrameLoop Loop{Stage};
    CityPlan& Plan = *Assets::Load<CityPlan>("City/Plan");
    SceneView View;
    MeshList List;
};

TEST_F(CityScene, RepeatsInEachNewWorldAndLeavesNothingBehind) {
    constexpr int Loads = 20;
    // The pool is shared with other tests, so its old count is put back at the end.
    const int threads = Workers::Shared().Count();
    Workers::Shared().SetCount(1);
    std::vector<uint64_t> hashes(Loads);
    std::vector<size_t> bytes(Loads);
    for (int load = 0; load < Loads; ++load) {
        Load();
        // Only odd loads are drawn, yet all hashes must agree, so drawing may not change the
        // simulation.
        if (load % 2 == 1) Draw();
        Run(600);
        ASSERT_GT(Query<On<CarTag>>(Entities()).Count(), 20);
        hashes[load] = WorldHash::Of(Entities()).Total;
        Unload();
        EXPECT_EQ(Draw(), 0u);
        // Between 0 and 19 empty frames pass before the next load, so a city that depended on the
        // age of the stage would get another hash.
        Run(load);
        World::DisposeDefault();  // the heap pads its large blocks by up to 2 MB, as it happens
        bytes[load] = mallinfo2().uordblks + mallinfo2().hblkhd;
    }
    Workers::Shared().SetCount(threads);
    EXPECT_EQ(std::ranges::count(hashes, hashes[0]), Loads);
    // Load 19 is compared with load 9, when caches have filled. Both are odd, so both were drawn.
    // More than 50,000 bytes over these ten loads counts as a leak.
    EXPECT_LT(bytes[Loads - 1], bytes[Loads / 2 - 1] + 50'000);
}

TEST_F(CityScene, TheNextLoadFollowsThePlan) {
    const auto countBlocks = [] {
        const CityLayout& layout = *Entities().Single<CityLayoutReference>().Layout;
        // Squares are blocks with an entity too, but they are left out of the number returned.
        EXPECT_EQ(Query<const CityBlockComponent>(Entities()).Count(), std::ssize(layout.Blocks));
        return std::ranges::count_if(layout.Blocks, [](const BlockLayout& block) { return block.Kind != BlockKind::Square; });
    };
    Plan.LivingDistance = 50;
    Load();
    // Three by three roads enclose 2 x 2 = 4 blocks; five columns below give 4 x 2 = 8.
    EXPECT_EQ(countBlocks(), 4);
    const size_t small = Draw();

    Plan.Roads.Columns = 5;
    Plan.LivingDistance.IsOn = false;
    // This load follows without an Unload, so the new world has to replace the first city.
    Load();
    EXPECT_EQ(countBlocks(), 8);
    EXPECT_GT(Draw(), small);
    EXPECT_EQ(Stage.FindFirst<CityBuilder>()->Culling().maxDistance, Plan.culling->maxDistance);
    EXPECT_GT(Plan.culling->maxDistance, 50) << "the first load changed an asset";
}

TEST_F(CityScene, OnlyLoadedBlocksAreDrawnOnAPlaneThatStays) {
    Plan.Cars = 0;
    Load();
    const size_t all = Draw();
    const std::vector<Entity> blocks = Query<const CityBlockComponent>(Entities()).Snapshot();
    Entities().Destroy(blocks.front());
    EXPECT_EQ(Draw(), all - 2) << "its houses and its trees";
    Entities().Destroy(std::span(blocks).subspan(1));
    const size_t withoutBlocks = Draw();
    Entities().Destroy(Entities().SingleEntity<CityLayoutReference>());
    EXPECT_LT(Draw(), withoutBlocks) << "the plane goes only with the layout";
}

TEST_F(CityScene, UsesWhatItsSceneHas) {
    auto& settings = Assets::Create<GeneralSettingDataSimulation>("Own");
    settings.physicsSimulationType = PhysicsSimulationType::NoPhysics;
    // The objects are added while the scene is being built, so the city has to find them there
    // instead of making its own.
    Stage.OnSceneBuilding.Add([&](Scene&) {
        SceneObject& own = Stage.Create("Own");
        own.Add<SimulationBootstrap>();
        own.Add<SceneCamera>();
        own.Add<CitySettingsSimulationInitializer>().settings = settings;
        own.Add<RoadStreamingConfigAuthoring>().distanceForStreamingIn = 777;
    });
    Load();
    Run(200);
    EXPECT_EQ(Stage.FindAll<CityBootstrapBase>().size(), 1u);
    EXPECT_EQ(Stage.FindFirst<CityBootstrapBase>()->Progress(), 1);
    EXPECT_EQ(Stage.FindAll<SceneCamera>().size(), 1u);
    EXPECT_EQ(&Stage.FindFirst<CityBuilder>()->Settings(), &settings);
    ASSERT_EQ(Stage.FindAll<RoadStreamingConfigAuthoring>().size(), 1u);
    EXPECT_EQ(Stage.FindFirst<RoadStreamingConfigAuthoring>()->distanceForStreamingIn, 777);
}

}  // namespace
}  // namespace city
