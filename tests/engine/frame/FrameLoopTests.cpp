/*
 * Checks how FrameLoop interleaves scene objects, entity systems and functions hooked to frame
 * points, and how scenes turn into entities and go away again. Components, systems and hooks add
 * words to one shared trace, which shows their order within a frame. A baker gives the traced
 * component an entity counterpart, and the systems run only while one exists. The last test puts a
 * large town through loading, a thousand frames and unloading.
 */
#include "engine/baking/Baking.h"
#include "engine/base/FramePoints.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/DebugDraw.h"
#include "engine/scene/Describe.h"
#include "tests/engine/scene/TestContent.h"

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
    // Started on enabling and not repeated, so "end" appears only in the first frame of an object
    // that stays enabled.
    void OnEnable() override { StartRoutine(AtEnd()); }
};
COMPONENT(TracingThing) {}

struct TraceEntity {};
BAKER(TracingThing) { baker.Add<TraceEntity>(baker.Self()); }

// One body for three systems; the number only picks the word. Each instance is a type of its own
// and can so be registered in a phase of its own.
template <int Phase>
struct TracingSystem : System {
    Query<On<TraceEntity>> things_{Required};
    void OnUpdate() override { trace += Phase == 0 ? "initialization " : Phase == 1 ? "simulation " : "presentation "; }
};
using InitializationTrace = TracingSystem<0>;
using SimulationTrace = TracingSystem<1>;
using PresentationTrace = TracingSystem<2>;
// The tests never create these systems themselves; WithWorld has them come with the world.
SYSTEM(InitializationTrace).In<InitializationPhase>().Last().WithWorld();
SYSTEM(SimulationTrace).In<SimulationPhase>().WithWorld();
SYSTEM(PresentationTrace).In<PresentationPhase>().WithWorld();

void Poll() { trace += "poll "; }
void Deliver() { trace += "deliver "; }
void Listen() { trace += "listen "; }
void LayOut() { trace += "layout "; }
void Send() { trace += "send "; }
// The number decides, not the order of registration: Poll with 1 runs before Deliver with 2,
// though it is written below it.
AT_FRAME_POINT(Begin, 2, Deliver);
AT_FRAME_POINT(Begin, 1, Poll);
AT_FRAME_POINT(AfterLateHooks, 0, Listen);
AT_FRAME_POINT(BeforeDrawing, 0, LayOut);
AT_FRAME_POINT(End, 0, Send);

TEST(FrameLoop, ObjectsAndEntitiesTakeTurns) {
    trace.clear();
    World::CreateDefault();
    {
        // The inner block ends the stage and the loop before the world is disposed of.
        Stage stage;
        FrameLoop loop(stage);
        SceneObject& thing = stage.CreateTemplate("thing");
        thing.Add<TracingThing>();
        SceneObject* roots[] = {&thing};
        stage.Wake(stage.ActiveScene(), roots);
        loop.Frame(0.02f);
        EXPECT_EQ(trace,
                  "create poll deliver initialization start step frame simulation late listen presentation layout end send ");

        // The new world has its systems but no TraceEntity, so their words are missing. The object
        // was not woken again, hence no "create", "start" or "end" either.
        World::DisposeDefault();
        World::CreateDefault();
        trace.clear();
        loop.Frame(0.02f);
        EXPECT_EQ(trace, "poll deliver step frame late listen layout send ") << "scene objects live on without their entities";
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
        // The children went into entities without OnCreate ever running on them as objects, and
        // none is left under the sub scene.
        EXPECT_EQ(trace.find("create"), std::string::npos);
        EXPECT_EQ(sub.ChildCount(), 0);
        Query<On<TraceEntity>> things(world.Entities());
        EXPECT_EQ(things.Count(), 3);
        stage.UnloadScene(scene);
        // The entities are expected to be gone once a frame has followed the unloading.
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
    // The line lasts 0.05 seconds: it is still there after 0.02 and 0.04, and gone after 0.06.
    for (const size_t left : {1, 1, 0}) {
        loop.Frame(0.02f);
        EXPECT_EQ(viewer.Lines().size(), left);
    }
}

struct TownHouse : Component {
    Ref<TownHouse> neighbour;
};
struct TownWalker : Component {
    int Frames = 0;
    void OnFrame() override { ++Frames; }
};
struct TownSign : Component {
    std::string text;
    std::vector<Vec3> points;
};
COMPONENT(TownHouse) { field("neighbour", &TownHouse::neighbour); }
COMPONENT(TownWalker) {}
COMPONENT(TownSign) {
    field("text", &TownSign::text);
    field("points", &TownSign::points);
}
struct House {
    Entity Neighbour;
};
// A reference between objects becomes one between entities: Of gives the entity that belongs to
// the neighbour.
BAKER(TownHouse) { baker.Add(baker.Self(), House{baker.Of(authoring.neighbour)}); }

TEST_F(TestContent, ATownLivesAThousandFramesAndLeavesNothing) {
    constexpr int houses = 10'000;
    std::string town;
    // House 1 names #10000 and house 10000 names #1, so half of the references point to objects
    // further down in the file. The count is even, so no house is its own neighbour.
    for (int i = 0; i < houses; ++i) {
        town += fmt::format("object \"House {0}\" #{0}\n  TownHouse\n    neighbour #{1}\n  TownWalker\n  TownSign\n", i + 1,
                            houses - i);
        town += "    text \"To let\"\n    points\n      - 0 0 0\n      - 0 2 0\n";
    }
    Write("Town.scene", town);
    World& world = World::CreateDefault();
    // Needed before the assignment, which would otherwise build the second stage while the first
    // still lives.
    stage.reset();
    stage = std::make_unique<Stage>();
    {
        FrameLoop loop(*stage);
        Scene* scene = stage->LoadScene("Town");
        ASSERT_TRUE(scene);
        for (int frame = 0; frame < 1000; ++frame) loop.Frame();
        // The frame right after loading counts too, so a walker misses none of the thousand.
        EXPECT_EQ(stage->FindFirst<TownWalker>()->Frames, 1000);
        const Query<On<House>> all(world.Entities());
        EXPECT_EQ(all.Count(), houses);
        stage->UnloadScene(*scene);
        loop.Frame();
        EXPECT_EQ(all.Count(), 0);
    }
    // Goes through every registered type, not just those of the town, while the stage itself is
    // still alive. The paired neighbours must not have kept each other living.
    for (const TypeInfo* type : TypeInfo::All()) EXPECT_TRUE(type->Living->empty()) << type->Name;
    World::DisposeDefault();
}

}  // namespace engine
