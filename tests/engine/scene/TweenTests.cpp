/*
 * Drives tweens with fixed steps of a tenth of a second, so the value after a number of frames can
 * be worked out by hand. Count starts a linear tween from 10 to 20 that writes Value and counts
 * completions. The tests cover loops, stopping, pauses, exceptions and ready-made movements.
 */
#include "engine/scene/Tween.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

struct Lid : Component {};
COMPONENT(Lid) {}

namespace {

struct Tweens : testing::Test {
    Stage Game;
    SceneObject& Chest = Game.Create("Chest");
    // Outside the range of 10 to 20, so a tween that never ran can be told apart.
    float Value = -1;
    int Completed = 0;

    Tween Count(const Object& owner, TweenTiming timing) {
        timing.Easing = Ease::Linear;
        timing.OnComplete = [this] { ++Completed; };
        return StartTween(owner, 10.0f, 20.0f, timing, [this](float value) { Value = value; });
    }
    void Frames(int count) {
        for (int i = 0; i < count; ++i) Game.Frame(0.1f);
    }
};

TEST_F(Tweens, LoopAndEndExactly) {
    // Two loops take 20 frames. After 13 the second is at 0.3, giving 13; at the end the value
    // must be 20 and not the start of another loop.
    const Tween tween = Count(Chest, {.Seconds = 1, .Loops = 2});
    EXPECT_EQ(Value, 10);
    Frames(13);
    EXPECT_NEAR(Value, 13, 1e-4f);
    Frames(7);
    EXPECT_EQ(Value, 20);
    EXPECT_FALSE(tween.Running());
    Frames(3);
    EXPECT_EQ(Completed, 1);
}

TEST_F(Tweens, WithoutADurationActAtOnce) {
    Count(Chest, {.Seconds = 0, .Loops = TweenTiming::Forever});
    EXPECT_EQ(Value, 20);
    EXPECT_EQ(Completed, 1);
}

TEST_F(Tweens, StopWithoutCompleting) {
    Tween stopped = Count(Chest, {.Seconds = 1});
    SceneObject &other = Game.Create("Other"), &doomed = Game.Create("Doomed");
    // Owned by a component, yet StopTweens on its object must end it too.
    Count(other.Add<Lid>(), {.Seconds = 1});
    Count(doomed, {.Seconds = 1});
    Frames(5);
    stopped.Stop();
    StopTweens(other);
    DestroyNow(&doomed);
    Frames(10);
    EXPECT_NEAR(Value, 15, 1e-4f);
    EXPECT_EQ(Completed, 0);
}

TEST_F(Tweens, OnlyRealTimeGoesOnInAPause) {
    Game.Time.Scale = 0;
    CallLater(Chest, 0.2f, [] { FAIL(); });
    // Fires after two frames; the remaining four make 0.4 of 0.5 seconds, so Value reaches 18.
    CallLaterInRealTime(Chest, 0.2f, [this] { Count(Chest, {.Seconds = 0.5f, .RealTime = true}); });
    Frames(6);
    EXPECT_NEAR(Value, 18, 1e-4f);
}

TEST_F(Tweens, OneThatThrowsEndsAlone) {
    const LogCapture log;
    // The first call comes with t = 0 inside StartTween, so the throw waits for a frame. Ten
    // frames leave one error, as the tween ends there.
    StartTween(Chest, {.Seconds = 1}, [](float t) { t > 0 ? throw std::runtime_error("stuck") : void(); });
    Count(Chest, {.Seconds = 1});
    Frames(10);
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    EXPECT_EQ(Completed, 1);
}

TEST_F(Tweens, AChestJigglesAndComesToRest) {
    TweenJump(Chest, {4, 0, 0}, 2, {.Seconds = 1});
    PunchScale(Chest, Vec3(0.5f), {.Vibrato = 5, .Elasticity = 0.5f}, {.Seconds = 1, .Easing = Ease::OutElastic});
    ShakeRotation(Chest, 10, {.Vibrato = 5}, {.Seconds = 1, .Easing = Ease::OutElastic});
    Frames(2);
    EXPECT_NEAR(Chest.LocalScale().x, 1.5f, 0.01f);
    // The w of a unit quaternion is the cosine of half its angle.
    EXPECT_NEAR(2 * std::acos(Chest.Rotation().w) * RadiansToDegrees, 10, 0.5f);
    Frames(2);
    EXPECT_NEAR(Chest.LocalScale().x, 0.8f, 0.01f);
    Frames(1);
    // Halfway through, the jump is at its full height of 2.
    EXPECT_LT(Distance(Chest.Position(), {2, 2, 0}), 1e-4f);
    Frames(5);
    EXPECT_EQ(Chest.Position(), Vec3(4, 0, 0));
    EXPECT_EQ(Chest.LocalScale(), Vec3(1));
    EXPECT_EQ(Chest.Rotation(), Identity);
}

TEST_F(Tweens, ATurnGoesAllTheWayAndARotationTheShorterOne) {
    SceneObject& lid = Game.Create("Lid");
    TweenTurn(Chest, {0, 360, 0}, {.Seconds = 0.4f, .Easing = Ease::Linear, .Loops = TweenTiming::Forever});
    TweenLocalRotation(lid, FromEuler({0, 300, 0}), {.Seconds = 1, .Easing = Ease::Linear});
    Frames(5);
    // Half a second is one loop of 0.4 and a quarter of the next: 90 degrees. The lid goes the
    // short way, 60 degrees back, and is at -30, read as 330.
    EXPECT_NEAR(Chest.EulerAngles().y, 90, 0.01f);
    EXPECT_NEAR(lid.EulerAngles().y, 330, 0.01f);
}

}  // namespace
}  // namespace engine
