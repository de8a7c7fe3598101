/*
 * Runs animators on small clips and controllers that the tests write as text files, and reads the
 * result from the moved objects. The fixture builds a body with an arm and a leg, an Animator and
 * a listener for events. A test writes a controller, lets frames pass and compares positions,
 * turns, states or events with values worked out by hand. Since most clips hold an object still at
 * x = 1, 2 or 3, the arm's x tells which clips are mixed and how strongly.
 */
#include "engine/animation/Animator.h"
#include "engine/render/Effects.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "tests/engine/scene/TestContent.h"

namespace engine {

// Notes the weight of each event and then runs Then, while the animator is still handing out
// events. That lets a test change the scene at this delicate moment.
struct EventEar : Component, AnimationListener {
    std::vector<float> Weights;
    std::function<void()> Then;
    void OnAnimationEvent(const AnimationEvent& event) override {
        // Must come before Then, which may destroy this component along with its object.
        Weights.push_back(event.Weight);
        if (Then) Then();
    }
};
COMPONENT(EventEar) {}

namespace {

// An object with an "Arm" and a "Leg". The clip "At3" holds both at x = 3; "Slide" moves them from 0 to 1 in 0.5 s.
struct Animating : TestContent {
    Animating() : TestContent(StageMode::Playing) {
        for (const int x : {1, 2, 3}) {
            Write(fmt::format("At{}.asset", x),
                  fmt::format("KeyedClip\n  keys\n    - place\n        - Arm = {0} 0 0\n        - Leg = {0} 0 0\n", x));
        }
        WriteSlide("Slide", "loop true", 0.25f);
        WriteSlide("Once", "loop false", 0.5f);
    }
    // The clip is not eased, so the arm's x is twice the time: 0.5 after 0.25 s. Only Arm has keys
    // here.
    static void WriteSlide(std::string_view name, std::string_view line, float eventTime) {
        Write(fmt::format("{}.asset", name), fmt::format(R"(KeyedClip
  seconds 0.5
  eased false
  {}
  events
    - name Step
      time {}
  keys
    - place
        - Arm = 0 0 0
    - time 0.5
      place
        - Arm = 1 0 0
)",
                                                         line, eventTime));
    }
    void Start(std::string_view controller) {
        // Each controller gets a file of its own, so one test can load several in turn.
        const std::string name = fmt::format("Controller{}", ++controllers);
        Write(name + ".asset", fmt::format("AnimatorController\n{}", controller));
        animator.controller = Assets::Load<AnimatorController>(name);
    }
    void StartWith(std::string_view clip) {
        Start(fmt::format("  layers\n    - states\n        - name Only\n          clip @{}.asset\n", clip));
    }
    void Pass(float seconds, int rate = 100) {
        // Rounds to whole frames: 0.1 s at the usual rate is 10 frames of 0.01 s.
        for (int frame = 0; frame < std::lround(seconds * rate); ++frame) stage->Frame(1.0f / rate);
    }

    SceneObject& body = stage->Create("Body");
    SceneObject &arm = stage->Create("Arm", &body), &leg = stage->Create("Leg", &body);
    Animator& animator = body.Add<Animator>();
    EventEar& ear = body.Add<EventEar>();
    int controllers = 0;
};

// The event sits at the start, inside and at the very end of the clip, as the two ends are where
// one could be lost or come twice. Passes follow each other by looping or by a transition from the
// state to itself.
TEST_F(Animating, AnEventComesOnceForEachPassAtAnyFrameRate) {
    for (const float time : {0.0f, 0.2f, 0.5f}) {
        // Times ten, the time gives plain names such as Loop2 for 0.2 s.
        const std::string loop = fmt::format("Loop{}", time * 10), once = fmt::format("Once{}", time * 10);
        WriteSlide(loop, "loop true", time);
        WriteSlide(once, "loop false", time);
        for (const int rate : {5, 60, 144}) {
            for (const bool byTransition : {false, true}) {
                StartWith(loop);
                if (byTransition) {
                    Start(
                        fmt::format("  layers\n    - states\n        - name A\n          clip @{}.asset\n"
                                    "      transitions\n        - from A\n          to A\n",
                                    once));
                }
                ear.Weights.clear();
                Pass(10, rate);
                // 10 s hold 20 passes of 0.5 s. At 5 frames a second a frame lasts 0.2 s, so the
                // end of a pass often falls inside one.
                EXPECT_EQ(ear.Weights.size(), 20u) << time << " s, at " << rate << (byTransition ? ", by transition" : "");
            }
        }
    }
}

TEST_F(Animating, AStateThatIsPlayedAgainGoesOnUnlessATimeIsGiven) {
    StartWith("Slide");
    for (int frame = 0; frame < 70; ++frame) {
        EXPECT_TRUE(animator.Play("Only"));
        stage->Frame(0.0125f);
    }
    // 70 frames of 0.0125 s are 0.875 s, or 1.75 passes of 0.5 s. The whole pass stays in the
    // count, while the arm shows only the 0.75. Had each Play() begun anew, it would never get
    // beyond one frame.
    EXPECT_NEAR(animator.CurrentState().NormalizedTime, 1.75f, 1e-4f);
    EXPECT_NEAR(arm.Position().x, 0.75f, 1e-3f);
    EXPECT_EQ(animator.CurrentState().Name, "Only");
    EXPECT_EQ(animator.CurrentState().Length, 0.5f);

    animator.Play(AnimationHash("Only"), {.NormalizedTime = 0.25f});
    // Applies the new time to the arm without letting any pass.
    animator.Advance(0);
    EXPECT_NEAR(arm.Position().x, 0.25f, 1e-3f);
    EXPECT_FALSE(animator.Play("Unknown"));
    EXPECT_FALSE(animator.Play("Only", {.Layer = 3}));
}

// The second layer starts in a state without a clip, so the arm shows the base until Raised comes
// in. Raised needs both Go and Ready; its way back has no condition and waits for the clip to end.
constexpr std::string_view Layered = R"(  bools
    - Ready = false
  triggers Go
  layers
    - states
        - name Base
          clip @At1.asset
    - bones Arm
      states
        - name Empty
        - name Raised
          clip @At3.asset
      transitions
        - from *
          to Raised
          when Go Ready
          fade 0.2
        - from Raised
          to Empty
          fade 0
)";

TEST_F(Animating, ATriggerWaitsForItsTransitionAndALayerCoversOnlyItsBones) {
    Start(Layered);
    animator.SetTrigger("Go");
    animator.SetFloat("Unknown", 3);
    Pass(0.1f);
    // Ready is still false, so the trigger must stay set and not be used up.
    EXPECT_TRUE(animator.GetBool("Go"));
    EXPECT_EQ(animator.GetFloat("Unknown"), 0);
    EXPECT_EQ(arm.Position().x, 1);

    animator.SetBool("Ready", true);
    Pass(0.1f);
    EXPECT_FALSE(animator.GetBool("Go"));
    EXPECT_NEAR(arm.Position().x, 2, 1e-3f);  // half of the fade
    Pass(0.5f);
    EXPECT_EQ(arm.Position().x, 3);
    EXPECT_EQ(leg.Position().x, 1);
    animator.SetLayerWeight(1, 0.25f);
    Pass(0.1f);
    // A quarter of the way from the base to the raised arm: 1 + 0.25 * (3 - 1).
    EXPECT_EQ(arm.Position().x, 1.5f);
    Pass(0.4f);
    EXPECT_TRUE(animator.CurrentState(1).IsName("Empty"));
    EXPECT_EQ(arm.Position().x, 1);
}

TEST_F(Animating, SwitchedOffItKeepsItsStateAndOutOfAPoolItStartsOver) {
    Start(Layered);
    // No layer is named, yet the state is found in the second one.
    animator.Play("Raised");
    animator.SetEnabled(false);
    arm.SetPosition({7, 0, 0});
    Pass(2);
    EXPECT_EQ(arm.Position().x, 7);
    animator.SetEnabled(true);
    Pass(0.1f);
    // Raised would have ended within the 2 s, had its time run on while the animator was off.
    EXPECT_EQ(arm.Position().x, 3);
    body.SetActive(false);
    body.SetActive(true);
    EXPECT_TRUE(animator.CurrentState(1).IsName("Empty"));
}

TEST_F(Animating, BlendsByTwoFloatsAndScalesItsSpeedByAThird) {
    Start(R"(  floats
    - x = 0
    - y = 0
    - Pace = 2
  layers
    - states
        - name Move
          speedBy Pace
          blendBy x y
          blend
            - clip @At1.asset
              at 0 0
            - clip @At2.asset
              at 1 0
            - clip @At3.asset
              at 0 1
)");
    // x and y are the two floats, z is the expected place of the arm. Halfway between two clips
    // gives their mean, (1 + 3) / 2 = 2 in the third row; points beyond the clips, as in the last
    // two, take the nearest one.
    for (const Vec3 row : {Vec3(0, 0, 1), {0.5f, 0, 1.5f}, {0, 0.5f, 2}, {0, 9, 3}, {-4, -4, 1}}) {
        animator.SetFloat("x", row.x);
        animator.SetFloat("y", row.y);
        Pass(0.1f);
        EXPECT_NEAR(arm.Position().x, row.z, 1e-4f);
    }
    // Five rows of 0.1 s at pace 2 make one second of the clip.
    EXPECT_NEAR(animator.CurrentState().NormalizedTime, 1, 1e-4f);
}

TEST_F(Animating, ABlendThatSettlesFollowsAJumpAtAnyFrameRate) {
    for (const int rate : {10, 100}) {
        Start(R"(  floats
    - x = 0
  layers
    - states
        - name Move
          blendBy x
          settle 0.1
          blend
            - clip @At1.asset
              at 0
            - clip @At3.asset
              at 1
)");
        // Lets the blend come to rest at 0 before the jump.
        Pass(0.1f, rate);
        animator.SetFloat("x", 1);
        Pass(0.1f, rate);
        // After one settling time, 1/e of the way from 1 to 3 is left, whether it took one frame
        // or ten.
        EXPECT_NEAR(arm.Position().x, 3 - 2 / std::numbers::e, 1e-3f);
        Pass(1, rate);
        // By decay alone 2 / e^11, about 0.00003, would still be missing, which a float near 3 can
        // show. The blend has to arrive.
        EXPECT_EQ(arm.Position().x, 3);
    }
}

TEST_F(Animating, ALayerThatAddsPutsChangesOnTopAndSparesItsExceptions) {
    Write("Nod.asset", R"(KeyedClip
  eased false
  keys
    - place
        - Arm = 5 0 0
        - Leg = 5 0 0
      turn
        - Arm = 0 70 0
    - time 1
      place
        - Arm = 6 0 0
        - Leg = 6 0 0
      turn
        - Arm = 0 110 0
)");
    Start(R"(  layers
    - states
        - name Base
          clip @At3.asset
    - adds true
      except Leg
      states
        - name Nod
          clip @Nod.asset
)");
    Pass(0.5f);
    // A layer that adds counts from its clip's first key: the arm went from 5 to 5.5, so 0.5 comes
    // on top of 3. Likewise the turn from 70 to 90 degrees adds 20.
    EXPECT_NEAR(arm.Position().x, 3.5f, 1e-3f);
    EXPECT_NEAR(arm.EulerAngles().y, 20, 0.1f);
    EXPECT_EQ(leg.Position().x, 3);
    animator.SetLayerWeight(1, 0.5f);
    Pass(0.5f);
    // The clip is at its end now and has turned by 40 degrees, of which the weight lets half
    // through.
    EXPECT_NEAR(arm.EulerAngles().y, 20, 0.5f);
}

TEST_F(Animating, AClipDrivesTurnScaleActivityAndFields) {
    auto& lamp = arm.Add<PointLamp>();
    Write("Door.asset", R"(KeyedClip
  keys
    - turn
        - Arm = 0 0 0
      active
        - Leg = true
    - time 1
      turn
        - Arm = 0 90 0
      scale
        - Arm = 2 2 2
      active
        - Leg = false
      fields
        - Arm:PointLamp.intensity = 7
)");
    StartWith("Door");
    Pass(0.5f);
    EXPECT_NEAR(arm.EulerAngles().y, 45, 0.1f);
    // Activity cannot be blended: the leg stays on until the key at 1 s.
    EXPECT_TRUE(leg.IsActive());
    Pass(1);
    EXPECT_EQ(arm.EulerAngles().y, 90);
    EXPECT_EQ(arm.LocalScale().x, 2);
    EXPECT_FALSE(leg.IsActive());
    EXPECT_EQ(lamp.intensity, 7);
}

TEST_F(Animating, CanRestWhileNoCameraSeesIt) {
    StartWith("Slide");
    animator.restsUnseen = true;
    SceneObject& camera = stage->Create("Camera").Add<SceneCamera>().Owner();
    camera.SetTag("MainCamera");
    camera.SetPosition({0, 0, 10});
    Pass(0.2f);
    // The camera looks along +z from z = 10, so the body is behind it and no time may pass.
    EXPECT_EQ(animator.CurrentState().NormalizedTime, 0);
    camera.SetPosition({0, 0, -10});
    Pass(0.2f);
    EXPECT_NEAR(animator.CurrentState().NormalizedTime, 0.4f, 1e-4f);
}

TEST_F(Animating, AListenerMayDestroyTheAnimatedObject) {
    StartWith("Slide");
    const Ref<SceneObject> watched = body;
    ear.Then = [&] { DestroyNow(&body); };
    // A frame of 1 s spans two passes and so two events, at 0.25 and 0.75 s. The first destroys
    // the body while the second is still due.
    Pass(2, /*rate=*/1);
    EXPECT_FALSE(watched);
}

TEST_F(Animating, AWrongLineCostsOnlyItself) {
    LogCapture log;
    Write("Odd.asset", "KeyedClip\n  secnds 2\n  keys\n    - place\n        - Tail = 1 0 0\n        - Arm = 5 0 0\n");
    Start(R"(  layers
    - states
        - name A
          clip @Odd.asset
          speedBy Haste
        - name B
          clip @Missing.asset
      transitions
        - from A
          to Nowhere
        - from A
          to B
          when "Mood > 1"
)");
    Pass(3);
    EXPECT_EQ(arm.Position().x, 5);
    for (const char* named : {"secnds", "Tail", "Haste", "Missing", "Nowhere", "Mood", ".asset:4, layer 0: speedBy",
                              ".asset:12, layer 0: a transition to 'B'"})
        EXPECT_TRUE(log.Contains(named)) << named;
}

}  // namespace
}  // namespace engine
