#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/DebugDraw.h"
#include "engine/scene/Describe.h"

#include <gtest/gtest.h>

#include <sstream>

namespace engine {

std::string trace;

struct TracingThing : Component {
    void OnCreate() override { trace += "create "; }
    void OnStart() override { trace += "start "; }
    void OnStep() override { trace += "step "; }
    void OnFrame() override { trace += "frame "; }
    void OnLateFrame() override { trace += "late "; }
    Routine AtEnd() {
        co_await EndOfFrame();
        trace += "end ";
    }
    void OnEnable() override { StartRoutine(AtEnd()); }
};
COMPONENT(TracingThing) {}

struct TraceEntity {};
BAKER(TracingThing) { baker.Add<TraceEntity>(baker.Self()); }

template <int Phase>
struct TracingSystem : System {
    Query<On<TraceEntity>> things_{Required};
    void OnUpdate() override { trace += Phase == 0 ? "initialization " : Phase == 1 ? "simulation " : "presentation "; }
};
using InitializationTrace = TracingSystem<0>;
using SimulationTrace = TracingSystem<1>;
using PresentationTrace = TracingSystem<2>;
SYSTEM(InitializationTrace).In<InitializationPhase>().Last().WithWorld();
SYSTEM(SimulationTrace).In<SimulationPhase>().WithWorld();
SYSTEM(PresentationTrace).In<PresentationPhase>().WithWorld();

TEST(FrameLoop, ObjectsAndEntitiesTakeTurns) {
    trace.clear();
    World::CreateDefault();
    {
        Stage stage;
        FrameLoop loop(stage);
        SceneObject& thing = stage.CreateTemplate("thing");
        thing.Add<TracingThing>();
        SceneObject* roots[] = {&thing};
        stage.Wake(stage.ActiveScene(), roots);
        loop.Frame(0.02f);
        EXPECT_EQ(trace, "create initialization start step frame simulation late presentation end ");

        World::DisposeDefault();
        World::CreateDefault();
        trace.clear();
        loop.Frame(0.02f);
        EXPECT_EQ(trace, "step frame late ") << "scene objects live on without their entities";
    }
    World::DisposeDefault();
}

TEST(FrameLoop, SubScenesBecomeEntitiesOnlyAndLeaveWithTheirScene) {
    World& world = World::CreateDefault();
    {
        Stage stage;
        FrameLoop loop(stage);
        Scene& scene = stage.CreateScene("city");
        SceneObject& sub = stage.CreateTemplate("EntitySubScene");
        sub.Add<SubScene>();
        for (int i = 0; i < 3; ++i) stage.Create("thing", &sub).Add<TracingThing>();
        SceneObject* roots[] = {&sub};
        trace.clear();
        stage.Wake(scene, roots);
        loop.Frame();
        EXPECT_EQ(trace.find("create"), std::string::npos);
        EXPECT_EQ(sub.ChildCount(), 0);
        Query<On<TraceEntity>> things(world.Entities());
        EXPECT_EQ(things.Count(), 3);
        stage.UnloadScene(scene);
        loop.Frame();
        EXPECT_EQ(things.Count(), 0);
    }
    World::DisposeDefault();
}

TEST(FrameLoop, DebugLinesGoWithGameTime) {
    Stage stage;
    FrameLoop loop(stage);
    const DebugDraw::Viewer viewer;
    DebugDraw::Line(Zero, Up, Rgb(0xFF0000), 0.05f);
    for (const size_t left : {1, 1, 0}) {
        loop.Frame(0.02f);
        EXPECT_EQ(viewer.Lines().size(), left);
    }
}

}  // namespace engine
