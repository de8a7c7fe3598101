/*
 * Drops, pushes and shoots bodies at one another and checks which contact and trigger hooks reach
 * which object, how often and in what order. A diary component turns the hooks of its object into
 * a string of letters, which each test compares after stepping the physics. Stays come once per
 * step, so the expected counts follow from speed, distance and a step of 0.02 s. Several tests
 * also switch, ignore or destroy things between steps or from inside a hook, where an exit may be
 * left out.
 */
#include "engine/physics/ScenePhysics.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/physics/WheelCollider.h"
#include "engine/scene/Describe.h"
#include "tests/engine/physics/TestYard.h"

namespace engine {

// Writes a letter for each hook: E, S and X for contacts, e, s and x for triggers.
struct TouchDiary : Component {
    std::string Letters;
    // First is overwritten at each enter, so it holds the latest one, and Last the latest stay.
    Contact First, Last;
    Vec3 Normal{0, 0, 0};
    std::function<void()> OnEnter;

    void OnContactEnter(const Contact& contact) override {
        Letters += 'E';
        First = contact;
        Normal = contact.Points[0].Normal;
        // Called last, so that the callback can already read First for the contact being told.
        if (OnEnter) OnEnter();
    }
    void OnContactStay(const Contact& contact) override {
        Letters += 'S';
        Last = contact;
    }
    void OnContactExit(const Contact&) override { Letters += 'X'; }
    void OnTriggerEnter(Collider&) override { Letters += 'e'; }
    void OnTriggerStay(Collider&) override { Letters += 's'; }
    void OnTriggerExit(Collider&) override { Letters += 'x'; }
};
COMPONENT(TouchDiary) {}

namespace {

using testing::MatchesRegex;

struct TouchHooks : TestYard {
    Collider& Trigger(const Vec3& position, const Vec3& size) {
        Collider& trigger = Block(position, size, "trigger");
        trigger.SetTrigger(true);
        return trigger;
    }
    static TouchDiary& Diary(const Component& on) { return on.Owner().Add<TouchDiary>(); }
};

// The box falls 2 m, which takes about 32 of the 150 steps and ends near 6.26 m/s. Some 118 steps
// remain for stays, so they must go on while the body sleeps. The box is a child of the body, and
// both are told the same.
TEST_F(TouchHooks, ACrateTellsHowItLandsAndRests) {
    Collider& ground = Ground();
    RigidBody& body = Put<RigidBody>({0, 2.5f, 0});
    body.SetMass(1500);
    BoxCollider& box = Block({0, 2.5f, 0}, Vec3(1));
    box.Owner().SetParent(&body.Owner());
    TouchDiary &ofBody = Diary(body), &ofBox = Diary(box), &ofGround = Diary(ground);
    Run(3);
    EXPECT_TRUE(body.IsSleeping());
    // The impulse that carries the weight for one step: 1500 * 9.81 * 0.02 is about 294.
    EXPECT_NEAR(ofBody.Last.Impulse, 294, 294 * 0.05f);
    body.SetVelocity(Up * 5.0f);
    Steps(5);

    EXPECT_THAT(ofBody.Letters, MatchesRegex("ES{115,125}X"));
    EXPECT_EQ(ofBox.Letters, ofBody.Letters);
    EXPECT_EQ(ofGround.Letters, ofBody.Letters);
    EXPECT_EQ(ofBody.First.Other, &ground);
    EXPECT_THAT(ofBody.Normal, IsNear(Up, 1e-3f));
    EXPECT_THAT(ofBody.First.RelativeVelocity, IsNear(Up * 6.2f, 0.2f));
    // Other is the very collider that touched, while Object is the owner of the body it belongs
    // to.
    EXPECT_EQ(ofGround.First.Other, &box);
    EXPECT_EQ(ofGround.First.Object, &body.Owner());
    EXPECT_THAT(ofGround.Normal, IsNear(-Up, 1e-3f));
}

TEST_F(TouchHooks, KinematicBodiesTouchOnlyWhatForcesMove) {
    Ground();
    // Centred at 0.4, the pusher is sunk 0.1 m into the ground, yet its first enter has to be the
    // crate's.
    RigidBody& pusher = Crate({0, 0.4f, 0});
    pusher.SetKinematic(true);
    TouchDiary& diary = Diary(pusher);
    RigidBody& crate = Crate({2, 0.5f, 0});
    for (int i = 0; i < 100; ++i) {
        pusher.MovePosition(pusher.Position() + Right * 0.02f);
        Steps(1);
    }
    EXPECT_THAT(diary.Letters, MatchesRegex("ES+"));
    EXPECT_EQ(diary.First.OtherBody, &crate);
    // 100 steps of 0.02 m take the pusher's front face from 0.5 to 2.5, and the crate's centre is
    // half a metre further.
    EXPECT_NEAR(crate.Position().x, 3, 0.02f);
}

TEST_F(TouchHooks, ABulletMayIgnoreOrDestroyWhatItHits) {
    Collider &shooter = Block({0, 0, 2}, Vec3(1)), &target = Block({0, 0, 30}, Vec3(1));
    RigidBody& bullet = Ball(Zero, 0.02f);
    bullet.SetUsesGravity(false);
    bullet.SetVelocity(Forward * 200.0f);
    TouchDiary &diary = Diary(bullet), &ofTarget = Diary(target);
    // The first enter is the shooter's: ignoring it ends that contact with an X, and the velocity
    // is set again because the hit has changed it. The second is the target's: there the bullet
    // switches off its own collider, after which neither side gets an exit.
    diary.OnEnter = [&] {
        if (diary.First.Other == &target) return bullet.Owner().Get<Collider>()->SetEnabled(false);
        diary.First.Own->Ignore(shooter);
        bullet.SetVelocity(Forward * 200.0f);
    };
    Steps(20);
    EXPECT_EQ(diary.Letters, "EXE");
    EXPECT_EQ(ofTarget.Letters, "E");

    Ground();
    RigidBody& crate = Crate({5, 0.5f, 0});
    // The crate destroys itself while its own hook is running, and the steps after that have to
    // cope.
    Diary(crate).OnEnter = [&] { DestroyNow(&crate.Owner()); };
    Steps(3);
    EXPECT_FALSE(stage.Find("crate"));
}

TEST_F(TouchHooks, ATriggerNoticesABodyThatCrossesIt) {
    ScenePhysics::SetGravity(Zero);
    TouchDiary& ofTrigger = Diary(Trigger(Zero, Vec3(1)));
    Block(Up * 0.9f, {1, 0.9f, 1});  // what stands in it is not noticed
    // At 0.1 m per step the ball touches the trigger from x = -0.75 to 0.75. It gets to both ends
    // exactly on a step, the third and the eighteenth, so rounding decides between 14 and 15
    // stays.
    RigidBody& ball = Ball({-1.05f, 0, 0}, 0.25f);
    ball.SetVelocity(Right * 5.0f);
    TouchDiary& ofBall = Diary(ball);
    Run(1);
    EXPECT_THAT(ofTrigger.Letters, MatchesRegex("es{15}x|es{14}x"));
    EXPECT_EQ(ofBall.Letters, ofTrigger.Letters);
    EXPECT_EQ(ball.Velocity(), Right * 5.0f);
}

TEST_F(TouchHooks, NoBodyIsTooFastForATrigger) {
    // The bullet flies 4 m per step, so its third step, from 8 to 12, spans both triggers and the
    // wall. The near trigger gets enter and exit without a stay between them, and the far one must
    // not be told of a path that the wall cut short.
    TouchDiary &before = Diary(Trigger({0, 0, 9}, {4, 4, 0.1f})), &behind = Diary(Trigger({0, 0, 10.5f}, {4, 4, 0.1f}));
    Block({0, 0, 10}, {4, 4, 0.1f});
    Ball(Zero, 0.02f).SetVelocity(Forward * 200.0f);
    Steps(8);
    EXPECT_EQ(before.Letters, "ex");
    EXPECT_EQ(behind.Letters, "") << "the wall stops it first";
}

TEST_F(TouchHooks, AWheelTellsOnlyItsOwnObjectWhatItStandsOn) {
    Collider &ground = Ground(), &litter = Block(Zero, {1, 0.2f, 1});
    RigidBody& car = Crate(Up, Vec3(0.5f));
    // Leaves the car only its vertical movement, so that the wheel stays above the litter.
    car.Freeze(Axes::XZ, Axes::All);
    auto& wheel = Put<WheelCollider>(Up * 0.5f);
    wheel.Owner().SetParent(&car.Owner());
    wheel.SetSuspension(0.3f, 80, 8);
    TouchDiary &ofWheel = Diary(wheel), &ofCar = Diary(car);
    Steps(5);
    EXPECT_EQ(ofWheel.Last.Other, &litter);
    EXPECT_THAT(ofWheel.Normal, IsNear(Up, 1e-3f));
    // Ignoring the litter ends that contact with an X, and the wheel sinks to the ground for a new
    // E. Destroying the ground later adds no second X.
    ofWheel.Last.Own->Ignore(litter);
    Run(1);
    EXPECT_EQ(ofWheel.Last.Other, &ground);
    DestroyNow(&ground.Owner());
    Steps(2);
    EXPECT_THAT(ofWheel.Letters, MatchesRegex("ES+XES+"));
    EXPECT_EQ(ofCar.Letters, "");
}

TEST_F(TouchHooks, CollidersMayIgnoreEachOtherBeforeTheyWereEverSwitchedOn) {
    SceneObject& shelf = stage.Create("shelf");
    shelf.SetActive(false);
    std::vector<Collider*> balls;
    for (int i = 0; i < 3; ++i) {
        SceneObject& ball = stage.Create("ball");
        ball.SetParent(&shelf);
        ball.SetPosition(Right * (0.1f * i));
        ball.Add<RigidBody>();
        balls.push_back(&ball.Add<SphereCollider>());
    }
    // Only the pair of balls 0 and 2 is left to touch. Ball 1 is the argument both times, so its
    // empty diary shows that ignoring works in both directions.
    balls[0]->Ignore(*balls[1]);
    balls[2]->Ignore(*balls[1]);
    TouchDiary &ofFirst = Diary(*balls[0]), &ofSecond = Diary(*balls[1]);
    shelf.SetActive(true);
    Steps(1);
    EXPECT_EQ(ofFirst.Letters, "E");
    EXPECT_EQ(ofSecond.Letters, "");
}

TEST_F(TouchHooks, ATriggerThatIsSwitchedRaisesEnterButNoExit) {
    Ground();
    RigidBody& crate = Crate({0, 0.5f, 0});
    auto& walker = Put<WalkingCapsule>({2, 1.01f, 0});
    Run(1);
    ASSERT_TRUE(crate.IsSleeping());
    TouchDiary &ofCrate = Diary(Block({0, 0.5f, 0}, Vec3(0.1f))), &ofWalker = Diary(walker);
    ofCrate.Owner().SetParent(&crate.Owner());
    Run(1);

    // Reaches from x = -1 to 3 and so holds both the crate at 0 and the walker at 2.
    Collider& trigger = Trigger({1, 1, 0}, {4, 2, 4});
    Steps(2);
    trigger.SetEnabled(false);
    Steps(2);
    trigger.SetEnabled(true);
    Steps(3);
    // Takes the walker out to x = 7, the only way of leaving here that raises an exit. The crate
    // gets one more stay in that step, and destroying the trigger tells nobody.
    walker.Move(Right * 5.0f);
    Steps(1);
    DestroyNow(&trigger.Owner());
    Steps(2);
    EXPECT_EQ(ofCrate.Letters, "esesss");
    EXPECT_EQ(ofWalker.Letters, "esessx");
}

TEST_F(TouchHooks, ATriggerCanBeOffUntilSomebodyStandsInIt) {
    Collider& trigger = Trigger(Zero, Vec3(3));
    trigger.SetEnabled(false);
    TouchDiary& ofWalker = Diary(Put<WalkingCapsule>(Zero));
    Steps(2);
    // The walker has not moved, so the enter must come from the switching alone.
    trigger.SetEnabled(true);
    Steps(1);
    EXPECT_EQ(ofWalker.Letters, "e");
}

}  // namespace
}  // namespace engine
