/*
 * Builds chains of jointed bodies, throws, loads, twists and copies them, and checks that anchors
 * stay together and angles stay within their limits. One helper makes a tree of bones with a joint
 * from each to its parent, another measures how far a joint is beyond its limits. Tests that throw
 * or hang something let it move for a while and then look at the pose, or keep the worst value met
 * on the way.
 */
#include "engine/base/Random.h"
#include "engine/physics/Joint.h"
#include "tests/engine/physics/TestYard.h"

#include <glm/common.hpp>

namespace engine {
namespace {

struct Joints : TestYard {
    // Upright, each below the one before in the tree, as bones are.
    std::vector<RigidBody*> Chain(const Vec3& foot) {
        // Each capsule reaches from 0.02 below its origin to 0.32 above it, so neighbours 0.3
        // apart overlap by 0.04 at the joint. Bones 0, 4 and 8 weigh 15, the others 4.
        std::vector<RigidBody*> bones;
        for (int i = 0; i < 11; ++i) {
            auto& capsule = Put<CapsuleCollider>(foot + Up * (0.3f * i), "bone");
            capsule.SetRadius(0.07f);
            capsule.SetHeight(0.34f);
            capsule.SetCenter(Up * 0.15f);
            RigidBody& bone = capsule.Owner().Add<RigidBody>();
            bone.SetMass(i % 4 ? 4 : 15);
            if (i > 0) {
                bone.Owner().SetParent(&bones.back()->Owner());
                Joint& joint = bone.Owner().Add<Joint>();
                joint.Connect(bones.back());
                // Odd joints are hinges that bend about x only, as equal limits lock an axis; even
                // ones turn about all three.
                if (i % 2) joint.SetLimits({-5, 0, 0}, {120, 0, 0});
                else joint.SetLimits({-40, -20, -60}, {70, 30, 25});
            }
            bones.push_back(&bone);
        }
        return bones;
    }
    static float Excess(const Joint& joint) {
        // Positive when beyond a limit: an angle of 121 with an upper limit of 120 gives 1. On a
        // locked axis it is the size of the angle itself.
        const Vec3 over = glm::max(joint.Angles() - joint.UpperLimits(), joint.LowerLimits() - joint.Angles());
        return std::max({over.x, over.y, over.z});
    }
};

TEST_F(Joints, AThrownChainHoldsTogetherAndComesToRest) {
    Ground();
    Block({0, 2, 6}, {20, 4, 0.2f});
    for (uint32_t seed = 1; seed <= 4; ++seed) {
        RandomGenerator random(seed);
        const std::vector<RigidBody*> bones = Chain({0, 0.5f, 0});
        // Each seed throws a quarter turn further, and the fourth goes towards the wall at z = 6.
        // The same impulse gives the light bones 12.5 m/s and the heavy ones 3.3, which tears at
        // the joints.
        const Vec3 push = FromEuler({random.NextFloat(-30, 30), 90.0f * seed, 0}) * Forward * 50.0f;
        for (RigidBody* bone : bones) bone->AddForce(push, ForceMode::Impulse);
        float opening = 0, excess = 0, lowest = 1;
        for (int step = 0; step < 200; ++step) {
            Steps(1);
            for (const Joint* joint : bones[0]->Owner().GetAllInChildren<Joint>()) {
                opening = std::max(opening, Distance(joint->AnchorInWorld(), joint->ConnectedAnchorInWorld()));
                excess = std::max(excess, Excess(*joint));
                // The lower cap of the capsule is centred 0.05 above the bone's origin, and its
                // radius of 0.07 leads down to the lowest point.
                lowest = std::min(lowest, joint->Owner().ToWorld(Up * 0.05f).y - 0.07f);
            }
        }
        EXPECT_LT(opening, 0.02f) << seed;
        EXPECT_LT(excess, 0.01f) << seed;
        EXPECT_GT(lowest, -0.02f) << seed;
        EXPECT_TRUE(bones[0]->IsSleeping()) << seed;
        // Takes the whole tree away, so that the next throw starts with an empty yard.
        DestroyNow(&bones[0]->Owner());
    }
}

TEST_F(Joints, CarryAHeavyLoadAndFollowWhatTheyHangOn) {
    RigidBody& hook = Ball(Zero, 0.1f);
    hook.SetKinematic(true);
    RigidBody* last = &hook;
    for (int i = 1; i <= 6; ++i) {
        RigidBody& link = Ball(Up * (-0.3f * i), 0.1f);
        link.SetMass(i < 6 ? 1 : 15);
        link.SetDrag(2);
        Joint& joint = link.Owner().Add<Joint>();
        // Connects to the link above and makes this one the last, in one go. Its anchor is halfway
        // between the two.
        joint.Connect(std::exchange(last, &link));
        joint.SetAnchor(Up * 0.15f);
        joint.SetFriction(0);
    }
    Run(2);
    EXPECT_THAT(last->Position(), IsNear(Up * -1.8f, 0.02f));
    ASSERT_TRUE(last->IsSleeping());
    // The load sleeps at this point, so moving the hook has to wake the chain.
    hook.SetPosition(Right * 3.0f);
    Run(10);
    EXPECT_THAT(last->Position(), IsNear(Vec3(3, -1.8f, 0), 0.03f));
}

TEST_F(Joints, TurnTheRightWayUpToTheLimitOfEachAxis) {
    for (int axis = 0; axis < 3; ++axis) {
        for (const float limit : {-20.0f, 50.0f}) {
            RigidBody& crate = Crate({0, 5, 0});
            // Never connected to a body, the joint holds the crate to its place in the world,
            // against gravity too.
            Joint& joint = crate.Owner().Add<Joint>();
            // Uneven limits, so that a swapped sign would stop at the wrong angle.
            joint.SetLimits(Vec3(-20), Vec3(50));
            Vec3 about = Zero;
            about[axis] = 1;
            for (int step = 0; step < 50; ++step) {
                crate.AddTorque(about * std::copysign(3.0f, limit));
                Steps(1);
            }
            EXPECT_THAT(joint.Angles(), IsNear(about * limit, 0.5f));
            // Opposite quaternions are the same turn, hence the absolute value; 0.9999 allows
            // about 1.6 degrees.
            EXPECT_GT(std::abs(Dot(crate.Rotation(), AngleAxis(limit, about))), 0.9999f);
            EXPECT_THAT(crate.Position(), IsNear(Vec3(0, 5, 0), 0.002f));
            DestroyNow(&crate.Owner());
        }
    }
}

TEST_F(Joints, OfACopyKeepTheLimitsOfTheTemplateWhateverItsPose) {
    SceneObject& original = stage.MakeTemplate(Chain(Zero)[0]->Owner());
    for (RigidBody* bone : original.GetAllInChildren<RigidBody>()) bone->SetKinematic(true);
    SceneObject& copy = stage.Copy(original);
    Joint& knee = *copy.Child(0)->Get<Joint>();
    // Bends the copy before the first step. The angle must still be measured from the straight
    // pose of the template and not from this one.
    knee.Owner().SetLocalRotation(AngleAxis(60, Right));
    Steps(2);
    EXPECT_THAT(knee.Angles(), IsNear(Vec3(60, 0, 0), 0.01f));

    // Switching off and on while bent must not make the bent pose the new zero either.
    copy.SetActive(false);
    copy.SetActive(true);
    for (RigidBody* bone : knee.Owner().GetAllInChildren<RigidBody>()) bone->SetKinematic(false);
    Run(3);
    EXPECT_LT(Excess(knee), 0.01f);
    EXPECT_GT(knee.Angles().x, 100) << "it hangs from the bone that stayed kinematic";
    EXPECT_THAT(knee.AnchorInWorld(), IsNear(Up * 0.3f, 0.01f));

    // Without the root's body nothing holds the knee any more, and the rest of the chain falls.
    DestroyNow(copy.Get<Collider>());
    DestroyNow(copy.Get<RigidBody>());
    Run(2);
    EXPECT_LT(knee.AnchorInWorld().y, -1);
}

}  // namespace
}  // namespace engine
