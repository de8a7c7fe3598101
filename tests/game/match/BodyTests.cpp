/*
 * Checks that characters, a moving platform and a crate are in the same place for two clients of a
 * room, and that fall damage and the angle helpers give the right numbers. The room tests step a
 * HillRoom and compare the owner's position with the copy on the other client. Objects that both
 * clients build themselves are matched by the id of their RoomView. When the first client is
 * killed, the other one must carry on with the platform or the crate.
 */
#include "engine/animation/Animator.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/MovingPlatform.h"
#include "game/character/NetworkInfo.h"
#include "game/match/MP3DUtility.h"
#include "game/match/MPCharacterHealth.h"
#include "game/match/MPRigidbody.h"
#include "game/match/MathUtility.h"
#include "tests/game/match/TestCharacters.h"

#include <gtest/gtest.h>

namespace game {

namespace {

constexpr LinkConditions PoorLine{.Delay = 0.1f, .Loss = 0.05f};

// Works on the character that the peer itself plays, so it has to be called with the owner. The
// input is a state and holds until the next call; {0, 0} stops him. The distances in the tests are
// reckoned with the speed of 5 m/s.
void Steer(TestPeer& peer, Vec2 way) {
    peer.Do([&] {
        InputHandler& input = *CharacterLocomotion::Local()->Owner().Get<InputHandler>();
        input.moveInput = way;
        input.sprintInput = true;
        CharacterLocomotion::Local()->Owner().Get<ThirdPersonController>()->SprintSpeed = 5;
    });
}

// Looks in the room of the peer that is running, so it belongs inside Do.
SceneObject& Ferry() { return RoomClient::FindView(901)->Owner(); }

}  // namespace

TEST(Copies, RunOverHillsWithTheirOwner) {
    HillRoom room;
    TestPeer &ann = room.Join("Ann", PoorLine), &ben = room.Join("Ben", PoorLine);
    HillRoom::AddCharacter(1, {0, HillRoom::HeightAt(0, -30) + 0.1f, -30}, {&ann, &ben});
    room.Run(1);
    const auto place = [](TestPeer& peer) { return peer.Do([] { return HillRoom::Character(1).Position(); }); };

    Steer(ann, {0, 1});
    float furthest = 0, deepest = 0;
    // Ten seconds at 5 m/s make 50 m, from z = -30 to about 20, so the 18 asked for below leaves
    // some room for the start. The copy may trail by 2.5 m, which is half a second of running.
    for (int frame = 0; frame < 60 * 10; ++frame) {
        room.Frame();
        const Vec3 copy = place(ben);
        furthest = std::max(furthest, Distance(copy, place(ann)));
        // The ray starts 2 m above the copy, so it still finds the ground when the copy has sunk
        // in a little. The difference is positive for a sunken copy, and deepest keeps the worst
        // one.
        const float ground = ben.Do([&] { return CastRay(copy + Up * 2.0f, -Up, 10, {.Layers = 1})->Point.y; });
        deepest = std::max(deepest, ground - copy.y);
    }
    EXPECT_GT(place(ann).z, 18) << "the owner ran";
    EXPECT_LT(furthest, 2.5f);
    EXPECT_LT(deepest, 0.01f);
    Steer(ann, {0, 0});
    room.Run(5);
    EXPECT_LT(Distance(place(ann), place(ben)), 0.1f);
}

TEST(Copies, AreWalkedRound) {
    HillRoom room;
    TestPeer &ann = room.Join("Ann"), &ben = room.Join("Ben");
    for (const int32_t owner : {1, 2}) {
        const float z = owner == 1 ? -30 : -26;
        HillRoom::AddCharacter(owner, {0, HillRoom::HeightAt(0, z) + 0.1f, z}, {&ann, &ben});
    }
    room.Run(1);
    // Ben stands 4 m ahead, and without him Ann would come to about z = -15 in three seconds.
    // Staying over 0.45 m away shows that she didn't pass through him, under 0.8 m that she did
    // meet him, and z over -24 that she got past.
    Steer(ann, {0, 1});
    float nearest = INFINITY;
    for (int frame = 0; frame < 60 * 3; ++frame) {
        room.Frame();
        ann.Do([&] {
            const Vec3 way = HillRoom::Character(1).Position() - HillRoom::Character(2).Position();
            nearest = std::min(nearest, Length(Flat(way)));
        });
    }
    EXPECT_TRUE(nearest > 0.45f && nearest < 0.8f) << nearest;
    EXPECT_GT(ann.Do([] { return HillRoom::Character(1).Position().z; }), -24);
}

TEST(Copies, StandWhereTheirOwnerStandsOnAMovingPlatform) {
    HillRoom room;
    TestPeer &ann = room.Join("Ann", PoorLine), &ben = room.Join("Ben", PoorLine);
    for (TestPeer* peer : {&ann, &ben}) {
        peer->Do([] {
            SceneObject& ferry = Stage::Current().Create("Ferry");
            ferry.SetPosition({0, 5, 0});
            ferry.Add<BoxCollider>().SetSize({4, 0.5f, 4});
            ferry.Add<RigidBody>().SetKinematic(true);
            ferry.Get<RigidBody>()->SetInterpolates(true);
            ferry.Add<NetworkInfo>();
            ferry.Add<RoomView>().SetId(901);
            ferry.Add<MPRigidbodyAdvanced>();
            ferry.Add<MovingPlatform>().stops = {{20, 0, 10}};
        });
    }
    // The platform's top is at 5 + 0.5 / 2 = 5.25, so the characters start 1 cm above it. They
    // settle 0.255 above its centre, which is the height that slid expects.
    HillRoom::AddCharacter(1, {1, 5.26f, 0.5f}, {&ann, &ben});
    HillRoom::AddCharacter(2, {-1, 5.26f, 0.5f}, {&ann, &ben});
    room.Run(2);
    // Measures in the platform's own coordinates, so the result stays near 0 while the character
    // is carried along. The loop asks both peers about both characters, the owned one and the
    // copy.
    const auto slid = [&](TestPeer& peer, int32_t player, float x) {
        return peer.Do([&] { return Distance(Ferry().ToLocal(HillRoom::Character(player).Position()), {x, 0.255f, 0.5f}); });
    };
    for (int frame = 0; frame < 60 * 12; ++frame) {
        room.Frame();
        for (TestPeer* peer : {&ann, &ben}) ASSERT_LT(std::max(slid(*peer, 1, 1), slid(*peer, 2, -1)), 0.02f);
    }
    EXPECT_EQ(ben.Do([] { return HillRoom::Character(1).Get<Animator>()->GetFloat("Speed"); }), 0) << "it stands";

    // The next master client goes on with it.
    room.Kill(ann);
    const auto place = [&] { return ben.Do([] { return Ferry().Position(); }); };
    // way adds up the steps and shows that the platform still travels, while longest catches a
    // single leap, as could happen when the master client changes. At 60 frames a second, 0.1 m a
    // frame is 6 m/s.
    float way = 0, longest = 0;
    Vec3 before = place();
    for (int frame = 0; frame < 60 * 25; ++frame) {
        room.Frame();
        const float step = Distance(before, place());
        before = place();
        way += step;
        longest = std::max(longest, step);
    }
    EXPECT_GT(way, 20);
    EXPECT_LT(longest, 0.1f) << "it never jumps";
    EXPECT_LT(slid(ben, 2, -1), 0.02f);
}

TEST(Crates, LieWhereTheMasterClientHasThemAndFallForTheNextOneToo) {
    HillRoom room;
    TestPeer &ann = room.Join("Ann", PoorLine), &ben = room.Join("Ben", PoorLine);
    const auto crate = [] { return RoomClient::FindView(903)->Owner().Get<RigidBody>(); };
    for (TestPeer* peer : {&ann, &ben}) {
        peer->Do([] {
            SceneObject& object = Stage::Current().Create("Crate");
            object.SetPosition({3, 4, 3});
            object.Add<BoxCollider>();
            object.Add<RigidBody>();
            object.Add<RoomView>().SetId(903);
            object.Add<MPRigidbodyAdvanced>();
        });
    }
    room.Run(6);
    const auto place = [&](TestPeer& peer) { return peer.Do([&] { return crate()->Owner().Position(); }); };
    EXPECT_LT(place(ann).y, 3);
    EXPECT_LT(Distance(place(ann), place(ben)), 0.1f);
    // A kinematic body isn't moved by Ben's own physics, so the crate lies where the master client
    // has it and the two simulations can't drift apart.
    EXPECT_TRUE(ben.Do([&] { return crate()->IsKinematic(); }));

    room.Kill(ann);
    room.Run(8);
    const float before = place(ben).y;
    // VelocityChange ignores the mass. At 6 m/s the crate rises about 1.8 - 0.4 = 1.4 m in 0.3 s
    // under normal gravity, enough for the 1 m below, provided that Ben's body has stopped being
    // kinematic.
    ben.Do([&] { crate()->AddForce({0, 6, 0}, ForceMode::VelocityChange); });
    room.Run(0.3f);
    EXPECT_GT(place(ben).y, before + 1);
    room.Run(3);
    EXPECT_LT(place(ben).y, before + 0.5f);
}

TEST(Falls, HurtByTheirHeight) {
    Stage stage;
    MPCharacterHealth& health = stage.Create("Ann").Add<MPCharacterHealth>();
    EXPECT_EQ(health.FallDamage(10), 0);
    health.applyFallDamage = true;
    struct Case {
        float Height, Damage;
    };
    // Below 3 m nothing happens, and from 20 m on the damage is infinite and so kills at any
    // health. 11.5 m is halfway between the two, and 25.5 is halfway between 1 and 50.
    for (const Case& each : {Case{2.9f, 0}, Case{3, 1}, Case{11.5f, 25.5f}, Case{20, INFINITY}, Case{500, INFINITY}})
        EXPECT_FLOAT_EQ(health.FallDamage(each.Height), each.Damage) << each.Height;
}

TEST(MatchMaths, RoundsAndTurns) {
    // Halves go to the even neighbour: 2.5 becomes 2 and -3.5 becomes -4.
    EXPECT_EQ(MathUtility::ReduceDecimals(2.5f, 1), 2);
    EXPECT_EQ(MathUtility::ReduceDecimals(-3.5f, 1), -4);
    EXPECT_EQ(MathUtility::SetSeed(Vec3{1, 2, 3}), 1044);
    EXPECT_FLOAT_EQ(MP3DUtility::LookAtAngle(Zero, Forward, {1, 0, 0}), 90);
    EXPECT_FLOAT_EQ(MP3DUtility::LookAtAngle(Zero, Forward, {-1, 0, 0}), -90);
    // Without any direction to look in the angle must be 0, not NaN.
    EXPECT_EQ(MP3DUtility::LookAtAngle(Zero, Forward, Zero), 0);
    // The parts along the axis don't count: without the heights 3 and -2 this is the turn from {0,
    // 0, 1} to {1, 0, 0}.
    EXPECT_FLOAT_EQ(MP3DUtility::AngleAroundAxis({0, 3, 1}, {1, -2, 0}, Up), 90);
    // {1, 0, 1} is a turn of 45 degrees, and an Amount of 0.5 takes half of it.
    const Quat look = MP3DUtility::GetBoneLookRotationInWorldSpace({.WorldDirection = {1, 0, 1}, .Amount = 0.5f});
    EXPECT_NEAR(ToEuler(look).y, 22.5f, 0.01f);
}

}  // namespace game
