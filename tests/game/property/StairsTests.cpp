/*
 * Walks a capsule over stairs and floors made from the game's own building templates, and checks
 * where it ends and what the camera does meanwhile. The Stairs fixture builds two flights in a
 * bare Stage, where Walker sets somebody down and Walk moves him until he arrives, gets stuck or
 * falls. One test tries many lanes, slants and speeds, and another looks for jumps of the eye
 * behind him. The last repeats the way down with a real player in a TestWorld and measures how far
 * the camera tips.
 */
#include "engine/camera/VirtualCamera.h"
#include "engine/input/Input.h"
#include "engine/net/NetworkTransform.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/property/PlaceableSO.h"
#include "game/rig/ThirdPersonController.h"
#include "tests/game/world/TestWorld.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Two flights, one above the other, with floors before, behind and beside them. They fill the place around 0 0.
struct Stairs : testing::Test {
    Stage stage;

    Stairs() {
        constexpr float Next = PlaceableSO::ToNext;
        Put("Stairs", {0, 0, 0}).FindBelow("LandingRail")->SetActive(false);
        // Turned round, so that it climbs back over the first flight. Whoever comes up with
        // heading 0 goes on with heading 180.
        Put("UpperStairs", {0, PlaceableSO::Storey, 0}, 180);
        // The storey is both the height in storeys and the choice of the floor in line with the
        // flight: before the stairs at the bottom, behind them one storey up.
        for (const float storey : {0, 1}) {
            for (const Vec3& place : {Vec3(-Next, 0, 0), Vec3(Next, 0, 0), Vec3(0, 0, storey ? Next : -Next)})
                Put("WoodenFloor", place + Up * PlaceableSO::Storey * storey);
        }
        Put("WoodenFloor", {0, 2 * PlaceableSO::Storey, -Next});
    }
    SceneObject& Put(const std::string& name, const Vec3& place, float turn = 0) {
        SceneObject& thing = stage.Copy(*Assets::LoadTemplate("World/Buildings/" + name));
        thing.SetPositionAndRotation(place, AngleAxis(turn, Up));
        return thing;
    }
    WalkingCapsule& Walker(const Vec3& feet) {
        SceneObject& object = stage.Create("Walker");
        object.SetPosition(feet + Up * 0.1f);
        auto& walker = object.Add<WalkingCapsule>();
        walker.SetRadius(0.28f);
        walker.SetHeight(1.8f);
        // Half of the height of 1.8, so the object's position is where his feet are. The heights
        // in the tests rely on that.
        walker.SetCenter(Up * 0.9f);
        // Sets him on the ground from his 0.1 m above it. Walk presses him down by only 2/60 =
        // 0.033 m a frame, so without this he would count as falling in his first frame.
        walker.Move(-Up * 0.2f);
        return walker;
    }
    // Until he is so far along his way, or time is up. Gives where he is then.
    Vec3 Walk(WalkingCapsule& walker, float heading, float speed, float distance) {
        // He may take half as long again as the way needs. For 3.6 m at 2 m/s that is 2.7 s
        // instead of 1.8. Somebody stuck is then returned where he stands, and the caller's check
        // of the height fails.
        constexpr float Frame = 1 / 60.0f, Patience = 1.5f;
        // The way is level, so neither climbing nor being pushed aside counts as progress.
        const Vec3 way = AngleAxis(heading, Up) * Forward, start = walker.Owner().Position();
        for (float time = 0; time < Patience * distance / speed; time += Frame) {
            if (Dot(walker.Owner().Position() - start, way) > distance) break;
            stage.Frame(Frame);
            walker.Move((way * speed - Up * 2.0f) * Frame);
            // A point 100 m too low fails whatever height the caller expects, even if he left the
            // ground close to his goal.
            if (!walker.IsGrounded()) return walker.Owner().Position() - Up * 100.0f;  // he falls
        }
        return walker.Owner().Position();
    }
};

TEST_F(Stairs, AreClimbedAndLeftInEveryLane) {
    constexpr float Walking = 2, Running = 5.335f, Storey = PlaceableSO::Storey;  // m/s; m
    for (const float speed : {Walking, Running}) {
        for (const float x : {0.25f, 0.45f, 0.95f, 1.45f, 1.6f}) {
            for (const float slant : {-8, -3, 0, 3, 8}) {
                SCOPED_TRACE(testing::Message() << speed << " m/s, at " << x << ", slanted by " << slant);
                // The floors' surface lies 0.08 above their storey. From z -1.6, 3.6 m lead to
                // about 2.0 upstairs, and from 2.2, 4.2 m lead back to about -2.0. On the way up a
                // slant of 8 degrees pulls him about 0.5 m aside, so he also meets the edges of
                // the stairs.
                const Vec3 foot(x, 0.08f, -1.6f), top(x, Storey + 0.08f, 2.2f);
                WalkingCapsule& walker = Walker(foot);
                EXPECT_NEAR(Walk(walker, slant, speed, 3.6f).y, Storey + 0.08f, 0.05f) << "up";
                // Starts the way down from a fixed spot, whatever became of the way up.
                walker.Owner().SetPosition(top);
                EXPECT_NEAR(Walk(walker, 180 + slant, speed, 4.2f).y, 0.08f, 0.05f) << "down";
                DestroyNow(&walker.Owner());
            }
            // Up to the landing, and off it at once: onto the floor beside it, or up the next flight.
            for (const float side : {-90, 90}) {
                // Keeps him off the edges here: 0.25 becomes 0.45 and 1.6 becomes 1.45.
                WalkingCapsule& walker = Walker({std::clamp(x, 0.45f, 1.45f), 0.08f, -1.6f});
                Walk(walker, 0, speed, 3.1f);
                // To the left he goes as far as his own x plus 0.95, so from every lane he ends
                // near x = -0.95, in front of the upper flight. To the right, 2 m bring him onto
                // the floor beside.
                const Vec3 end = Walk(walker, side, speed, side < 0 ? walker.Owner().Position().x + 0.95f : 2);
                EXPECT_NEAR(end.y, Storey + 0.08f, 0.05f) << speed << " m/s, at " << x << ", turning to " << side;
                if (side < 0) {
                    EXPECT_NEAR(Walk(walker, 180, speed, 3.6f).y, 2 * Storey + 0.08f, 0.05f) << speed << " m/s, at " << x;
                }
                DestroyNow(&walker.Owner());
            }
        }
    }
}

// Going down, one comes under the floor on which the eye would stand.
TEST_F(Stairs, TheEyeGlidesDownBehindWhoeverTakesThem) {
    constexpr float Frame = 1 / 60.0f, Storey = PlaceableSO::Storey, Way = 9;  // s; m
    SceneObject& eye = stage.Create("Eye");
    eye.Add<CameraDirector>();
    for (const float speed : {2.0f, 5.335f}) {
        WalkingCapsule& walker = Walker({0.95f, Storey + 0.08f, 4.5f});
        SceneObject& head = stage.Create("Head", &walker.Owner());
        head.SetPositionAndRotation(walker.Owner().Position() + Up * 1.55f, AngleAxis(180, Up));
        VirtualCamera& camera = stage.Create("Camera").Add<VirtualCamera>();
        camera.follow = head;
        camera.offset = {0.7f, 0, -4};
        camera.turnsWithTarget = true;
        camera.damping = 0.25f;
        camera.obstacleLayers = Layers::All;
        // One second for the camera to settle behind him, so that its first approach isn't taken
        // for a jump.
        for (int i = 0; i < 60; ++i) stage.Frame(Frame);
        for (float time = 0; time < Way / speed; time += Frame) {
            // Measured from the head, so that the eye may travel along with him. His own step
            // within a frame is at most 5.335 / 60 = 0.09 m, so most of the 0.45 m allowed is left
            // for the eye.
            const Vec3 before = eye.Position() - head.Position();
            stage.Frame(Frame);
            walker.Move((-Forward * speed - Up * 2.0f) * Frame);
            EXPECT_LT(Distance(eye.Position() - head.Position(), before), 0.45f) << speed << " m/s, after " << time << " s";
        }
        // The camera goes first, because it follows a head that is destroyed with the walker.
        DestroyNow(&camera.Owner());
        DestroyNow(&walker.Owner());
    }
}

// From level, the steps behind him would push the eye up to his neck.
TEST(StairsOfAPlayer, AreSeenFromAboveOnTheWayDown) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    constexpr float Next = PlaceableSO::ToNext, Storey = PlaceableSO::Storey;
    const Vec3 house(0, 0, 600);
    // The stairs are put up on the player's own peer, and before the server teleports him, so that
    // he finds a floor under him when he arrives.
    me.Do([&] {
        const auto put = [&](const char* name, const Vec3& place) {
            const SceneObject& thing = *Assets::LoadTemplate(std::string("World/Buildings/") + name);
            Me().Place()->Copy(thing, Me().Place()->Origin() + house + place, Identity);
        };
        put("Stairs", Zero);
        put("WoodenFloor", {0, Storey, Next});
    });
    world.Server.Do([&] {
        const Vec3 top = PlayerNumber(1).Place()->Origin() + house + Vec3(0.95f, Storey + 0.1f, 4);
        PlayerNumber(1).Owner().Get<NetworkTransform>()->Teleport(top, AngleAxis(180, Up));
    });
    world.Run(0.5f);
    me.Do([] {
        Ref(Me().Owner().Get<ThirdPersonController>())->LookAhead();
        Input::Current().Press(Key::W);
    });
    // Degrees below level: 0 looks straight ahead, and a forward y of -0.5 gives 30.
    const auto pitch = [] { return std::asin(-Stage::Current().Find("MainCamera")->Forward().y) * RadiansToDegrees; };
    float steepest = 0;
    for (int frame = 0; frame < 6 * 60; ++frame) {
        world.Frame();
        steepest = std::max(steepest, me.Do(pitch));
    }
    // W is held for all 6 s. This shows that he really came down, else the level view at the end
    // would prove nothing.
    EXPECT_LT(me.Do([] { return PlaceOf(1).y; }), 1) << "he is down";
    // The view must tip by more than 20 degrees on the stairs and be almost level again once he
    // walks on flat ground.
    EXPECT_GT(steepest, 20);
    EXPECT_LT(me.Do(pitch), 3);
}

}  // namespace
}  // namespace game
