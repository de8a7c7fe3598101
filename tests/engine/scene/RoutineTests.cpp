/*
 * Runs coroutines on a stage and compares the steps they write down, with "|" marking the end of
 * each frame. They cover the kinds of wait, routines that await others, exceptions, and the ways a
 * routine can be stopped by its handle, its component, its object or its scene. A routine runs at
 * once up to its first wait, so steps can appear before any frame.
 */
#include "Recorder.h"

#include "engine/base/Log.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using testing::ElementsAre;

struct Routines : testing::Test {
    // Declared before the stage and so destroyed after it: a routine that ends with the stage can
    // still write its last step here.
    std::vector<std::string> Steps;
    Stage TheStage;
    Recorder& Owner = TheStage.Create("Owner").Add<Recorder>();

    void Run(int frames, float seconds = 0.1f) {
        for (int i = 0; i < frames; ++i) {
            TheStage.Frame(seconds);
            Steps.push_back("|");
        }
    }
    auto Taken() { return std::exchange(Steps, {}); }
};

// Tells when its frame is thrown away.
struct Guard {
    std::vector<std::string>& Steps;
    ~Guard() { Steps.push_back("gone"); }
};

TEST_F(Routines, WaitForTheirMoment) {
    bool open = false;
    // What the routine needs comes in as parameters, which are kept in its own frame. Captures
    // would live in the lambda and be lost if that went first.
    const auto work = [](Routines& test, const bool& open) -> Routine {
        test.Steps.push_back("started");
        co_await NextFrame();
        test.Steps.push_back("next frame");
        co_await Seconds(0.3f);
        test.Steps.push_back("later");
        co_await EndOfFrame();
        test.Steps.push_back("end of frame");
        co_await Until([&] { return open; });
        test.Steps.push_back("open");
    };
    const RoutineHandle handle = Owner.StartRoutine(work(*this, open));
    EXPECT_THAT(Taken(), ElementsAre("started"));
    Run(5);
    // With frames of 0.1 s the wait of 0.3 s starts in frame 1 and ends in frame 4, whose end then
    // brings the next step. Frame 5 passes in vain, because open is still false.
    EXPECT_THAT(Taken(), ElementsAre("next frame", "|", "|", "|", "later", "end of frame", "|", "|"));
    open = true;
    EXPECT_TRUE(handle.Running());
    Run(1);
    EXPECT_THAT(Taken(), ElementsAre("open", "|"));
    EXPECT_FALSE(handle.Running());
}

TEST_F(Routines, NextFrameIsNeverTheSameFrame) {
    Owner.InFrame = [this](Recorder& self) {
        // This lambda is gone when the hook returns, while its routine still waits, so it must not
        // capture the test.
        const auto work = [](Routines& test) -> Routine {
            test.Steps.push_back("first");
            co_await NextFrame();
            test.Steps.push_back("second");
        };
        self.StartRoutine(work(*this));
        // Without this the hook would start another routine in the second frame.
        self.InFrame = {};
    };
    Run(2);
    EXPECT_THAT(Taken(), ElementsAre("first", "|", "second", "|"));
}

TEST_F(Routines, AwaitEachOtherAndPassExceptionsOn) {
    struct Work {
        static Routine Inner(Routines& test, bool fail) {
            test.Steps.push_back("in");
            co_await NextFrame();
            if (fail) throw std::runtime_error("no way");
            test.Steps.push_back("out");
        }
        static Routine Outer(Routines& test) {
            co_await Inner(test, false);
            try {
                co_await Inner(test, true);
            } catch (const std::runtime_error& error) {
                test.Steps.push_back(error.what());
            }
            co_await Inner(test, true);
            test.Steps.push_back("never");
        }
        static Routine Watch(Routines& test, RoutineHandle other) {
            // The watcher wakes even though the other routine ends by an exception, and does not
            // receive that exception.
            co_await other;
            test.Steps.push_back("other ended");
        }
    };
    const RoutineHandle other = Owner.StartRoutine(Work::Outer(*this));
    TheStage.Create("Watcher").Add<Recorder>().StartRoutine(Work::Watch(*this, other));
    LogCapture log;
    Run(3);
    // One "in" comes at the start. Frame 1 finishes the first Inner and begins the second, frame 2
    // catches its exception and begins the third, and in frame 3 nobody catches, so Outer ends and
    // the watcher goes on.
    EXPECT_THAT(Taken(), ElementsAre("in", "out", "in", "|", "no way", "in", "|", "other ended", "|"));
    EXPECT_TRUE(log.Contains("Owner: a routine of Recorder failed: no way"));
    EXPECT_FALSE(other.Running());
}

// However a routine comes to its end, what it holds is let go at once, and it never goes on.
TEST_F(Routines, EndInEveryWay) {
    struct Work {
        static Routine Endless(Routines& test) {
            Guard guard{test.Steps};
            while (true) co_await NextFrame();
        }
        // The guard sits in the inner routine, so "gone" shows that stopping the outer one also
        // lets go of what it awaits.
        static Routine Nested(Routines& test) { co_await Endless(test); }
        static Routine Stops(Routines& test, std::function<void()> stop) {
            Guard guard{test.Steps};
            co_await NextFrame();
            stop();
            // A running routine cannot be thrown away under its own feet, so a stop from inside
            // takes effect at its next wait.
            test.Steps.push_back("goes on to its next wait");
            co_await Endless(test);
            test.Steps.push_back("never");
        }
    };
    RoutineHandle handle = Owner.StartRoutine(Work::Nested(*this));
    Run(1);
    handle.Stop();
    handle.Stop();
    EXPECT_THAT(Taken(), ElementsAre("|", "gone"));

    SceneObject& object = TheStage.Create("Object");
    Recorder* other = &object.Add<Recorder>();
    other->StartRoutine(Work::Nested(*this));
    other->SetEnabled(false);
    Run(1);
    EXPECT_THAT(Taken(), ElementsAre("|"));  // goes on while only its component is off
    object.SetActive(false);
    // Switching the object off ends its routines at once, without waiting for a frame.
    EXPECT_THAT(Taken(), ElementsAre("gone"));
    LogCapture log;
    // On an inactive object a routine is refused with an error, and its handle does not run.
    EXPECT_FALSE(other->StartRoutine(Work::Nested(*this)).Running());
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    object.SetActive(true);

    // Destroying the component has to come last, since the ways before it still need it.
    const std::function<void()> ways[] = {
        [&] { handle.Stop(); },
        [&] { other->StopRoutines(); },
        [&] { object.SetActive(false), object.SetActive(true); },
        [&] { DestroyNow(other); },
    };
    for (const auto& way : ways) {
        handle = other->StartRoutine(Work::Stops(*this, way));
        Run(2);
        // A single "gone" comes from the guard in Stops. A second would mean that Endless had
        // begun after the stop.
        EXPECT_THAT(Taken(), ElementsAre("goes on to its next wait", "gone", "|", "|"));
        EXPECT_FALSE(handle.Running());
    }
}

TEST_F(Routines, GoOnWhileAnotherSceneIsLoaded) {
    struct Work {
        static Routine Load(Routines& test) {
            Scene& scene = test.TheStage.CreateScene("Next");
            SceneObject* root = &test.TheStage.CreateTemplate("Root");
            root->Add<Recorder>().InCreate = [&test](Recorder& self) { self.StartRoutine(Count(test, "next")); };
            test.TheStage.Wake(scene, {&root, 1});
            co_await NextFrame();
            // The scene goes at the end of this frame, and this routine with it, because its owner
            // lives there. The wait below therefore never returns.
            test.TheStage.UnloadScene(*test.Owner.Owner().GetScene());
            co_await NextFrame();
            test.Steps.push_back("never");
        }
        static Routine Count(Routines& test, std::string name) {
            for (int i = 0; i < 3; ++i) {
                test.Steps.push_back(name);
                co_await NextFrame();
            }
        }
    };
    Owner.StartRoutine(Work::Count(*this, "first"));
    Owner.StartRoutine(Work::Load(*this));
    Run(3);
    // The first counter gets two of its three steps, one at the start and one in frame 1. The
    // counter in the new scene gets its third in frame 2, and frame 3 is empty.
    EXPECT_THAT(Taken(), ElementsAre("first", "next", "first", "next", "|", "next", "|", "|"));
}

}  // namespace
}  // namespace engine
