/*
 * Moves a walking capsule through small scenes and checks where it ends, whether it kept to the
 * ground and what speed it reports. Walker sets one up and presses it down, and Walk then
 * alternates a stage frame with one move, 60 times a second, with a steady downward speed added.
 * Where several walkers would take the same path, each is destroyed before the next one is made.
 */
#include "engine/base/Random.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/physics/WalkingCapsule.h"
#include "tests/engine/physics/TestYard.h"

namespace engine {
namespace {

struct Walking : TestYard {
    WalkingCapsule& Walker(const Vec3& feet, float radius = 0.3f) {
        auto& walker = Put<WalkingCapsule>(feet + Up * 0.01f);
        walker.SetRadius(radius);
        walker.SetHeight(1.8f);
        // Half of the height, so the object's position is at the feet, which is what the tests
        // compare.
        walker.SetCenter(Up * 0.9f);
        // Goes further down than the 0.01 it was lifted, so it stands on the ground before the
        // first frame, even for a walk without any fall.
        walker.Move(-Up * 0.1f);
        return walker;
    }
    // It rises along z from a point of the ground.
    void Ramp(const Vec3& foot, float degrees, float length) {
        BoxCollider& ramp = Block(foot, {4, 1, length}, "ramp");
        // Puts the near top edge at the object's origin. The turn then pivots about that edge, and
        // the slope begins exactly at the foot.
        ramp.SetCenter({0, -0.5f, length / 2});
        // A positive turn about Right would lower the far end.
        ramp.Owner().SetRotation(AngleAxis(-degrees, Right));
    }
    // False when it left the ground on the way.
    bool Walk(WalkingCapsule& walker, const Vec3& velocity, float seconds, float fall = 2) {
        bool grounded = true;
        for (int frame = 0; frame < std::lround(seconds * 60); ++frame) {
            stage.Frame(1 / 60.0f);
            walker.Move((velocity - Up * fall) / 60.0f);
            // One frame off the ground is enough to make the result false for good.
            grounded &= walker.IsGrounded();
        }
        return grounded;
    }
};

TEST_F(Walking, AlongAWallOverAStepAndUpARamp) {
    Ground();
    // Its face is at x = 1 - 0.5 = 0.5, so a walker pressed against it stays at 0.5 minus its
    // radius.
    Block({1, 5, 10}, {1, 10, 40}, "wall");
    Block({0, 0.1f, 4}, {4, 0.2f, 2});
    Ramp({0, 0, 8}, 30, 10);
    for (const float radius : {0.15f, 0.3f, 0.5f}) {
        // With a fall of 0 nothing in the moves pushes it down, and it still has to follow the
        // ramp and the step downwards.
        for (const float fall : {0.0f, 2.0f}) {
            SCOPED_TRACE(testing::Message() << "radius " << radius << ", falling " << fall);
            WalkingCapsule& walker = Walker({-0.5f, 0, 0}, radius);
            EXPECT_TRUE(Walk(walker, {1, 0, 2}, 2, fall));
            EXPECT_THAT(walker.Owner().Position(), IsNear(Vec3(0.5f - radius, 0.2f, 4), 0.05f));
            // The part of the speed that goes into the wall is gone, and the part along it is
            // whole.
            EXPECT_THAT(walker.Velocity(), IsNear(Vec3(0, 0, 2), 0.01f));
            EXPECT_THAT(walker.Touched(), testing::Contains(testing::Field(&Hit::Object, stage.Find("wall"))));
            EXPECT_TRUE(Walk(walker, {1, 0, 2}, 4, fall));
            // After 6 seconds z is 12, which is 4 beyond the foot of the ramp, so the height is 4
            // * tan 30 degrees = 2.31. The speed holds along the ground and not along the slope.
            EXPECT_THAT(walker.Owner().Position(), IsNear(Vec3(0.5f - radius, 4 * std::tan(Pi / 6), 12), 0.15f));
            EXPECT_TRUE(Walk(walker, {0, 0, -4}, 3, fall)) << "and down again";
            EXPECT_NEAR(walker.Owner().Position().y, 0, 0.01f);
            DestroyNow(&walker.Owner());
        }
    }
}

// The foot is round, so it gets over the edge of a wall that is a little too high, and comes down on that and not on the step.
TEST_F(Walking, OverAStepBesideALowWall) {
    Ground();
    BoxCollider& wall = Block({1, 0, 10}, {1, 1, 40});
    Block({0, 0.05f, 4}, {4, 0.1f, 2});
    for (const float top : {0.42f, 0.57f, 0.6f}) {
        // The wall is 1 high, so its middle goes half of that below the wanted top. Seen from the
        // step at 0.1, the three tops are 0.32, 0.47 and 0.5 high.
        wall.Owner().SetPosition({1, top - 0.5f, 10});
        WalkingCapsule& walker = Walker({0, 0, 0});
        EXPECT_TRUE(Walk(walker, {2, 0, 2}, 4)) << top;
        EXPECT_THAT(walker.Owner().Position(), IsNear(Vec3(0.2f, 0, 8), 0.05f)) << top;
        DestroyNow(&walker.Owner());
    }
}

TEST_F(Walking, RoundAPostAndTheEndOfAWallButNotOffALedge) {
    Block({0, -0.5f, 0}, {4, 1, 40}, "bridge");
    Block({0, 1, 4}, {0.1f, 2, 0.1f}, "post");
    // Reaches from x = -2, the edge of the bridge, to 0.1, so the only way past is on the right.
    Block({-0.95f, 1, 8}, {2.1f, 2, 0.1f}, "wall");
    for (const float x : {0.0f, 0.02f, 0.1f, 0.3f}) {
        WalkingCapsule& walker = Walker({x, 0, 0});
        EXPECT_TRUE(Walk(walker, Forward * 2.0f, 6)) << x;
        // A free path would end at 12. Up to 2 may be lost on the way round.
        EXPECT_GT(walker.Owner().Position().z, 10) << x;
        DestroyNow(&walker.Owner());
    }
    // Only 0.03 from the edge, it would fall if it slid round the wall on the left. It has to stop
    // in front instead.
    WalkingCapsule& before = Walker({-1.97f, 0, 6});
    EXPECT_TRUE(Walk(before, Forward * 2.0f, 3)) << "it fell off the bridge";
    EXPECT_LT(before.Owner().Position().z, 8);
}

TEST_F(Walking, StopsAtWhatIsTooHighOrTooSteep) {
    Ground();
    // This block and the steep ramp both begin at z = 2, where the walker must stop. Unhindered it
    // would get to z = 6.
    Block({0, 0.2f, 3}, {4, 0.4f, 2});
    Ramp({10, 0, 2}, 55, 10);
    for (const float x : {0.0f, 10.0f}) {
        WalkingCapsule& walker = Walker({x, 0, 0}, 0.5f);
        EXPECT_TRUE(Walk(walker, Forward * 3.0f, 2));
        EXPECT_LT(walker.Owner().Position().z, 2) << x;
        EXPECT_LT(walker.Owner().Position().y, 0.02f) << x;
        EXPECT_THAT(walker.Velocity(), IsNear(Zero, 0.01f)) << x;
    }
}

TEST_F(Walking, JumpsFallsAndIgnoresMovesWhileOff) {
    Put<MeshCollider>(Zero).SetMesh(FloorMesh(20, 10));
    WalkingCapsule& walker = Walker(Zero);
    EXPECT_TRUE(Walk(walker, {2, 0, 1}, 2));
    EXPECT_THAT(walker.Owner().Position(), IsNear(Vec3(4, 0, 2), 0.01f));
    walker.Move(Up);
    EXPECT_FALSE(walker.IsGrounded());
    // Half of the rise is left, and the ground must not pull it down the rest of the way as it
    // does in walking.
    walker.Move(-Up * 0.5f);
    EXPECT_FALSE(walker.IsGrounded());
    // A single long move has to end on the thin mesh and not beyond it. The position checked below
    // still has y = 0.
    walker.Move(-Up * 100.0f);
    EXPECT_TRUE(walker.IsGrounded());
    walker.SetEnabled(false);
    walker.Move(Right);
    EXPECT_THAT(walker.Owner().Position(), IsNear(Vec3(4, 0, 2), 0.01f));
    walker.SetEnabled(true);
    walker.Move(Right * 1e12f);  // a wild value takes no longer than others
    EXPECT_GT(walker.Owner().Position().x, 1e11f);
}

TEST_F(Walking, NeverGetsIntoTheWallsOfACorner) {
    Ground();
    RandomGenerator random(2);
    for (const float degrees : {20.0f, 60.0f, 90.0f, 140.0f}) {
        std::vector<Collider*> walls;
        for (const float side : {-1.0f, 1.0f}) {
            // The walls cross at the origin, so the walker at z = -4 stands in a wedge of this
            // many degrees that narrows as it goes forward.
            BoxCollider& wall = Block(Zero, {0.1f, 6, 60});
            wall.Owner().SetRotation(AngleAxis(side * degrees / 2, Up));
            walls.push_back(&wall);
        }
        WalkingCapsule& walker = Walker({0, 0, -4});
        for (int i = 0; i < 300; ++i) {
            // Each tenth move is 2 long, far more than the wall's thickness of 0.1, so it could
            // jump through if only its end were tested.
            walker.Move(AngleAxis(random.NextFloat(-70, 70), Up) * Forward * (i % 10 ? 0.1f : 2.0f) - Up * 0.03f);
            // A point on the capsule's inner line, which runs from 0.3 to 1.5 above the feet. Its
            // distance to an upright wall must therefore be at least the radius.
            const Vec3 middle = walker.Owner().Position() + Up;
            ASSERT_TRUE(walker.IsGrounded() && middle.z < 0) << degrees << " degrees, move " << i;
            for (const Collider* wall : walls)
                ASSERT_GE(Distance(wall->NearestPoint(middle), middle), 0.3f) << degrees << ", " << i;
        }
        for (Collider* wall : walls) DestroyNow(&wall->Owner());
        DestroyNow(&walker.Owner());
    }
}

TEST_F(Walking, KeepsItsSpeedFarFromTheOrigin) {
    // Floats are 1/256 apart here, and a move of 2 / 60 is 8.53 such steps. Rounded to 9 each
    // time, 120 moves would add up to 4.22 instead of 4.
    const Vec3 far(0, 0, 46'500);
    ScenePhysics::GiveOwnWorld(stage.ActiveScene(), far);
    Put<PlaneCollider>(far);
    Block(far + Vec3(0, 0.1f, 2), {4, 0.2f, 1});
    WalkingCapsule& walker = Walker(far);
    EXPECT_TRUE(Walk(walker, Forward * 2.0f, 2));
    EXPECT_THAT(walker.Owner().Position() - far, IsNear(Vec3(0, 0, 4), 0.03f));
}

}  // namespace
}  // namespace engine
