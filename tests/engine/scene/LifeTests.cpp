/*
 * Records hook calls in a static list and compares their order while objects are created,
 * switched, reparented, turned into templates and destroyed. Recorder can also run a test's own
 * code inside a hook, so the tests can destroy, create or throw in the middle of a stage's work.
 * Destroy waits for the end of the frame and DestroyNow does not, and many checks rest on that
 * difference. Calls() hands over the list and empties it, so a check sees just what happened since
 * the one before.
 */
#include "Recorder.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

#include <gmock/gmock.h>

#include <csignal>
#include <unordered_set>

namespace engine {

// Registered in this source file and not in the header, although RoutineTests.cpp uses Recorder
// too.
COMPONENT(Recorder) {
    field("Friend", &Recorder::Friend);
    field("Place", &Recorder::Place);
    field("Number", &Recorder::Number);
}
COMPONENT(EarlyRecorder) {
    field.Base<Recorder>();
    // A lower order runs first: further down, the hooks of Early come before those of its parent
    // and grandparent, although its component was added last.
    field.Order(-10);
}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Life : testing::Test {
    // The list is static and outlives each test, so calls left by an earlier stage would otherwise
    // show up in the next test.
    void SetUp() override { Recorder::Calls.clear(); }
    static auto Calls() { return Recorder::TakeCalls(); }
};

struct Follower : Component {
    Ref<SceneObject> Leader;
    // Following a reference whose object is gone throws; the stage catches that, logs it with the
    // object and hook, and goes on.
    void OnFrame() override { Owner().SetPosition(Leader->Position()); }
};
COMPONENT(Follower) {}

TEST(References, FollowingOneThatIsGoneCostsOnlyThatHook) {
    Stage stage;
    SceneObject& leader = stage.Create("Leader");
    stage.Create("Dog").Add<Follower>().Leader = leader;
    DestroyNow(&leader);
    const LogCapture log;
    stage.Frame();
    EXPECT_TRUE(log.Contains("Dog: Follower.OnFrame failed: a reference to a SceneObject"));
}

TEST(References, AreNoneAfterVeryManyObjectsHaveGone) {
    Stage stage;
    std::vector<Ref<SceneObject>> old;
    std::unordered_set<int> ids;
    // The second round makes as many objects again, so ids or storage may be used anew. The
    // 150,000 old references must still be none and not point to the newcomers.
    for (const bool again : {false, true}) {
        SceneObject& all = stage.Create("All");
        ids = {all.InstanceId()};
        for (int i = 0; i < 150'000; ++i) {
            SceneObject& one = stage.Create("One", &all);
            ids.insert(one.InstanceId());
            if (!again) old.push_back(one);
        }
        // The parent's id and 150,000 children: a duplicate among living objects would make the
        // set smaller.
        EXPECT_EQ(ids.size(), 150'001);
        EXPECT_EQ(std::ranges::count(old, nullptr), again ? 150'000 : 0);
        DestroyNow(&all);
        stage.Frame();
    }
}

TEST_F(Life, ACrashNamesTheComponent) {
    // This style runs the test again in a fresh process instead of just forking, which matters
    // when other threads may exist.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    Stage stage;
    stage.Create("Car").Add<Recorder>().InFrame = [](Recorder&) { std::abort(); };
    EXPECT_EXIT(stage.Frame(), testing::KilledBySignal(SIGABRT), "Peer: main. System: Recorder. The stack:");
}

TEST_F(Life, HooksRunInTheirPlacesOfAFrame) {
    Stage stage;
    SceneObject& car = stage.Create("Car");
    car.Add<Recorder>();
    EXPECT_THAT(Calls(), ElementsAre("create Car", "enable Car"));
    stage.Frame(0.02f);
    // OnStep follows the time that has passed and not the count of frames: these 0.02 s bring one
    // step, the 0.01 s after them none.
    EXPECT_THAT(Calls(), ElementsAre("start Car", "step Car", "frame Car", "late Car"));
    stage.Frame(0.01f);
    EXPECT_THAT(Calls(), ElementsAre("frame Car", "late Car"));
    car.SetActive(false);
    EXPECT_THAT(Calls(), ElementsAre("disable Car"));
    stage.Frame();
    EXPECT_THAT(Calls(), IsEmpty());
    car.SetActive(true);
    stage.Frame(0.001f);
    // Switching on again brings enable, but neither create nor start, which come once in a
    // component's life.
    EXPECT_THAT(Calls(), ElementsAre("enable Car", "frame Car", "late Car"));
    Destroy(&car);
    EXPECT_THAT(Calls(), IsEmpty());
    stage.Frame(0.001f);
    // The car was marked before this frame and still takes part in it; it goes at the end.
    EXPECT_THAT(Calls(), ElementsAre("frame Car", "late Car", "disable Car", "destroy Car"));
}

TEST_F(Life, InactiveObjectsAreCreatedWhenTheyFirstBecomeActive) {
    Stage stage;
    SceneObject& root = stage.Create("Root");
    root.SetActive(false);
    SceneObject& child = stage.Create("Child", &root);
    child.Add<Recorder>();
    root.Add<Recorder>();
    stage.Create("Early", &child).Add<EarlyRecorder>();
    EXPECT_THAT(Calls(), IsEmpty());
    root.SetActive(true);
    // Order decides first, so Early leads. Among equal orders the parent comes before the child,
    // even though Child got its recorder before Root. Each component is created and enabled before
    // the next one's turn.
    EXPECT_THAT(Calls(),
                ElementsAre("create Early", "enable Early", "create Root", "enable Root", "create Child", "enable Child"));
    child.SetActive(false);
    root.SetActive(false);
    EXPECT_THAT(Calls(), ElementsAre("disable Early", "disable Child", "disable Root"));
    DestroyNow(&root);
    // The components are already disabled, so no second disable comes before destroy.
    EXPECT_THAT(Calls(), ElementsAre("destroy Early", "destroy Root", "destroy Child"));
}

TEST_F(Life, StartSeesWhatTheCreatorSetAfterCreating) {
    Stage stage;
    int seen = 0;
    stage.Create("Maker").Add<Recorder>().InFrame = [&](Recorder& maker) {
        // In the second frame the pool's start comes before this hook and has set seen to 5, so no
        // second pool is made.
        if (seen) return;
        Recorder& pool = maker.GetStage().Create("Pool").Add<Recorder>();
        pool.InStart = [&](Recorder& self) { seen = self.Number; };
        // Set after Add has already run create and enable; start still sees it because it waits
        // for the next frame.
        pool.Number = 5;
    };
    stage.Frame(0.001f);
    EXPECT_EQ(seen, 0);
    EXPECT_THAT(Calls(), ElementsAre("create Maker", "enable Maker", "start Maker", "frame Maker", "create Pool", "enable Pool",
                                     "late Maker"));
    stage.Frame(0.001f);
    EXPECT_EQ(seen, 5);
}

// Each hook destroys its own component or object, at once or later; everything else must go on.
TEST_F(Life, HooksMayDestroyTheirOwnObject) {
    using Hook = std::function<void(Recorder&)> Recorder::*;
    const Hook hooks[] = {&Recorder::InCreate, &Recorder::InEnable,  &Recorder::InStart,
                          &Recorder::InFrame,  &Recorder::InDisable, &Recorder::InDestroy};
    const std::function<void(Recorder&)> ways[] = {
        [](Recorder& self) { DestroyNow(&self); },
        [](Recorder& self) { DestroyNow(&self.Owner()); },
        [](Recorder& self) { DestroyNow(self.Owner().Parent()); },
        [](Recorder& self) { Destroy(&self); },
        [](Recorder& self) { Destroy(&self.Owner()); },
    };
    // Six hooks times five ways make 30 rounds, each with a stage of its own.
    for (const Hook hook : hooks) {
        for (const auto& way : ways) {
            Stage stage;
            SceneObject& parent = stage.Create("Parent");
            SceneObject& object = stage.Create("Object", &parent);
            // Kept inactive during the setup, or create and enable would have run before the test
            // could put its action into them.
            object.SetActive(false);
            Recorder& first = object.Add<Recorder>();
            // This second recorder and the one on the child give the stage more to visit after the
            // first has destroyed itself, its object or the parent.
            object.Add<Recorder>();
            stage.Create("Child", &object).Add<Recorder>();
            // From the activation on, first may be gone, so the check below asks this reference
            // instead.
            const Ref<Recorder> reference = first;
            first.*hook = way;
            Recorder& witness = stage.Create("Witness").Add<Recorder>();
            object.SetActive(true);
            stage.Frame();
            // Frames alone do not bring about disable or destroy, so these two hooks need a push
            // of their own.
            if (hook == &Recorder::InDisable) object.SetActive(false);
            if (hook == &Recorder::InDestroy) Destroy(&object);
            stage.Frame();
            EXPECT_FALSE(reference);
            // Empties the list, so that the witness has to show it still gets frames after the
            // destruction.
            Calls();
            stage.Frame(0.001f);
            EXPECT_THAT(Calls(), testing::Contains("frame Witness"));
            EXPECT_TRUE(witness.IsActiveAndEnabled());
        }
    }
}

TEST_F(Life, ActivatedSwitchedOffAndDestroyedInOneFrame) {
    Stage stage;
    SceneObject& object = stage.Create("Object");
    object.SetActive(false);
    object.Add<Recorder>();
    object.SetActive(true);
    object.SetActive(false);
    object.SetActive(true);
    Destroy(&object);
    // Marking an object twice must still give a single destroy.
    Destroy(&object);
    // Of the two activations just the first brings create.
    EXPECT_THAT(Calls(), ElementsAre("create Object", "enable Object", "disable Object", "enable Object"));
    // Ends the frame without running one: the waiting destruction is carried out, and neither
    // start nor frame appears in the list.
    stage.EndFrame();
    EXPECT_THAT(Calls(), ElementsAre("disable Object", "destroy Object"));
    stage.Frame();
    EXPECT_THAT(Calls(), IsEmpty());
}

TEST_F(Life, AFailingHookIsLoggedAndStopsNothingElse) {
    Stage stage;
    stage.Create("Bad").Add<Recorder>().InStart = [](Recorder&) { throw std::runtime_error("no template"); };
    stage.Create("Good").Add<Recorder>();
    LogCapture log;
    stage.Frame(0.001f);
    // The log line names the object, the component, the hook and the text of the exception.
    EXPECT_TRUE(log.Contains("Bad: Recorder.OnStart failed: no template"));
    EXPECT_THAT(Calls(), testing::Contains("frame Good"));
}

TEST_F(Life, NothingRunsInTemplatesAndWhileEditing) {
    {
        Stage stage(StageMode::Editing);
        SceneObject& object = stage.Create("Object");
        object.Add<Recorder>().SetEnabled(false);
        object.SetActive(false);
        stage.Frame();
        DestroyNow(&object);
    }
    // Not even destroy is noted, since a component that was never created has nothing to undo.
    EXPECT_THAT(Calls(), IsEmpty());
    Stage stage;
    SceneObject& scene = stage.Create("Object");
    SceneObject& root = stage.CreateTemplate("Template");
    root.Add<Recorder>();
    root.SetActive(false);
    root.SetActive(true);
    stage.Frame();
    EXPECT_TRUE(root.IsTemplate());
    EXPECT_EQ(stage.FindFirst<Recorder>(), nullptr);
    EXPECT_THAT(Calls(), IsEmpty());
    // Under an ordinary object the template becomes part of the scene, and its hooks catch up at
    // once.
    root.SetParent(&scene);
    EXPECT_THAT(Calls(), ElementsAre("create Template", "enable Template"));
    stage.MakeTemplate(root);
    stage.Frame();
    // Turning it back disables the component but does not destroy it, and the frame in between
    // passes it by.
    EXPECT_THAT(Calls(), ElementsAre("disable Template"));
}

TEST_F(Life, ALoadedSceneIsCompleteBeforeItsFirstHook) {
    Stage stage;
    Scene& scene = stage.CreateScene("Loaded");
    SceneObject& first = stage.CreateTemplate("First");
    SceneObject& second = stage.CreateTemplate("Second");
    Recorder& recorder = first.Add<Recorder>();
    recorder.Friend = second.Add<Recorder>();
    recorder.InCreate = [&](Recorder& self) {
        // Templates are not found by a search, so a count of two shows that both objects had
        // joined the scene before the first create hook.
        EXPECT_EQ(stage.FindAll<Recorder>().size(), 2u);
        EXPECT_EQ(self.Friend->Owner().GetScene(), &scene);
    };
    stage.OnSceneBuilt.Add([](Scene& built) { Recorder::Calls.push_back("built " + built.Name()); });
    SceneObject* const roots[] = {&first, &second};
    stage.Wake(scene, roots);
    // OnSceneBuilt comes between the joining of the objects and their first hook.
    EXPECT_THAT(Calls(), ElementsAre("built Loaded", "create First", "enable First", "create Second", "enable Second"));
}

TEST_F(Life, ScenesGoWithTheirObjects) {
    Stage stage;
    Scene& first = stage.CreateScene("First");
    SceneObject& kept = stage.Create("Kept");
    stage.Create("Gone").Add<Recorder>();
    kept.Add<Recorder>();
    // Both objects were made while First was the active scene; Keep lets this one outlive it.
    stage.Keep(kept);
    Scene& second = stage.CreateScene("Second");
    stage.UnloadScene(first);
    // Asking twice is harmless: Gone still gets one disable and one destroy.
    stage.UnloadScene(first);
    EXPECT_NE(stage.Find("Gone"), nullptr);
    Calls();
    stage.EndFrame();
    EXPECT_THAT(Calls(), ElementsAre("disable Gone", "destroy Gone"));
    EXPECT_EQ(stage.Find("Gone"), nullptr);
    EXPECT_EQ(stage.Find("Kept"), &kept);
    EXPECT_EQ(&stage.ActiveScene(), &second);
    stage.UnloadScene(second);
    EXPECT_NE(&stage.ActiveScene(), &second);  // new objects must not go with it
}

TEST_F(Life, AHookSavesAnObjectFromItsDyingParent) {
    for (const auto hook : {&Recorder::InDisable, &Recorder::InDestroy}) {
        // The stage of the round before ended after its last check and may have noted "destroy
        // Smoke", which would fail this round.
        Calls();
        Stage stage;
        SceneObject& car = stage.Create("Car");
        SceneObject& smoke = stage.Create("Smoke", &car);
        smoke.Add<Recorder>();
        // The car is already going when its hook moves the child to the top level. The child must
        // then neither be destroyed with it nor lose its later frames.
        car.Add<Recorder>().*hook = [&](Recorder&) { smoke.SetParent(nullptr); };
        Destroy(&car);
        stage.EndFrame();
        EXPECT_EQ(stage.Find("Smoke"), &smoke);
        EXPECT_THAT(Calls(), testing::Not(testing::Contains("destroy Smoke")));
        stage.Frame();
        EXPECT_THAT(Calls(), testing::Contains("frame Smoke"));
    }
}

TEST_F(Life, AStageEndsThoughHooksKeepMakingObjects) {
    {
        Stage stage;
        // Static for two reasons: the lambda can name it without a capture, and it outlives the
        // stage, whose end is what runs these hooks. A local declared after the stage would be
        // gone by then.
        static std::function<void(Recorder&)> again;
        again = [](Recorder& self) { self.GetStage().Create("Again").Add<Recorder>().InDestroy = again; };
        stage.Create("First").Add<Recorder>().InDestroy = again;
    }
    // Each destroyed recorder makes another, so the stage must stop at some point and still leave
    // none alive.
    EXPECT_TRUE(TypeInfo::Of<Recorder>().Living->empty());
}

// Moves its object; neighbours come and go.
struct Mover : Component {
    int Frames = 0;
    void OnFrame() override {
        ++Frames;
        Owner().SetLocalPosition(Owner().LocalPosition() + Vec3(0, 0, 0.1f));
    }
};
struct Marker : Component {
    Ref<Mover> Neighbour;
};

}  // namespace

COMPONENT(Mover) {}
COMPONENT(Marker) { field("Neighbour", &Marker::Neighbour); }

TEST_F(Life, ACrowdLivesAThousandFramesAndLeavesNothing) {
    Stage stage;
    Scene& scene = stage.CreateScene("Crowd");
    Mover* last = nullptr;
    for (int i = 0; i < 10'000; ++i) {
        SceneObject& object = stage.Create("Object");
        // Each object refers to the mover of the one before, and the first to none, so the whole
        // crowd forms a chain of references that unloading has to take apart.
        object.Add<Marker>().Neighbour = last;
        last = &object.Add<Mover>();
        object.Add<Marker>();
    }
    for (int i = 0; i < 1'000; ++i) stage.Frame();
    EXPECT_EQ(last->Frames, 1'000);
    stage.UnloadScene(scene);
    // Unloading is carried out at the end of this frame; afterwards the lists of living components
    // must be empty.
    stage.Frame();
    EXPECT_TRUE(TypeInfo::Of<Mover>().Living->empty());
    EXPECT_TRUE(TypeInfo::Of<Marker>().Living->empty());
}

}  // namespace engine
