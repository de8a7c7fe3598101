/*
 * Plays out what injury and death bring: falls from vehicles, bodies on the ground, dropped money,
 * red at the screen's rim, cameras, ground where shots do no harm, and what a latecomer sees. A
 * test typically joins peers to a TestWorld, changes something inside a Do on the server or on one
 * peer, lets time pass with Run, and then asks a peer what it sees. Helpers like HealthOf, PlaceOf
 * and Devices take no peer, so the Do around them decides whose world they speak of. The Run in
 * between matters, since news has to travel and bodies need time to fall.
 */
#include "engine/animation/Animator.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/render/Skinning.h"
#include "engine/ui/OnScreen.h"
#include "game/combat/DeathScreen.h"
#include "game/combat/ManageTPController.h"
#include "game/world/Situation.h"
#include "tests/engine/ui/RedAtTheRim.h"
#include "tests/game/items/Fight.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Two players, with the deaths written down by the second, so that a line in news proves the word
// went beyond the one who fell.
struct Falling : testing::Test {
    TestWorld world;
    TestPeer &me = world.Join(1), &other = world.Join(2);
    std::vector<std::string> news;

    Falling() {
        other.Do([&] {
            Health::OnDeathConfirmed->Add([&](const auto& killer, const auto& killed, AttackType kind) {
                news.push_back(fmt::format("{} {} {}", killer, killed, static_cast<int>(kind)));
            });
        });
    }
    // The server seats the player at the given height and unseats him again, and then his own
    // client reports the fall. With wasSeated false the same report comes from one who had no
    // seat, which NobodyFallsOutOfNothing needs.
    void LeaveVehicle(int32_t type, float height, bool wasSeated = true) {
        world.Server.Do([&] {
            Put(1, {0, height, 0});
            PlayerNumber(1).Owner().Get<Situation>()->inCar = wasSeated;
        });
        // The seat must last a moment: set and cleared without time between, it would look much
        // like no seat at all.
        world.Run(0.1f);
        world.Server.Do([] { PlayerNumber(1).Owner().Get<Situation>()->inCar = false; });
        me.Do([&] { HealthOf(1).FallFromVehicle(type); });
    }
    // Measures on his own peer how far player 1 gets in half a second with W held. The keys are
    // released before the distance is taken, so a second call starts with none pressed.
    float Walk() {
        const Vec3 start = me.Do([] { return PlaceOf(1); });
        me.Do([] { Devices().Press(Key::W); });
        world.Run(0.5f);
        me.Do([] { Devices().ReleaseAll(); });
        return Length(Flat(me.Do([] { return PlaceOf(1); }) - start));
    }
};

// Checked twice because the ground kills, not the leap: at earth's gravity 1.5 s make about 11
// units of the 40, so he is still in the air, while 4.5 s would be enough for more than 90.
TEST_F(Falling, OutOfAnAeroplaneKillsAtTheGround) {
    LeaveVehicle(/*type=*/2, /*height=*/40);
    world.Run(1.5f);
    EXPECT_FALSE(me.Do([] { return *HealthOf(1).isDeath; }));
    EXPECT_TRUE(me.Do([] { return ui::IsOnScreen("Jump"); }));
    world.Run(3);
    EXPECT_TRUE(me.Do([] { return *HealthOf(1).isDeath; }));
    EXPECT_FALSE(me.Do([] { return ui::IsOnScreen("Jump"); })) << "the dead have no use for keys";
    // The whole list is compared, so a death announced twice fails as well as one not announced.
    EXPECT_EQ(news, std::vector<std::string>{"World P1 5"});
}

// One second after the fall the W key must not move him at all; after Walk's own half second and
// four more he walks again. He loses no health by it, and nobody hears of a death.
TEST_F(Falling, OutOfACarTumblesAndStandsUpAgain) {
    LeaveVehicle(/*type=*/1, /*height=*/0);
    world.Run(1);
    EXPECT_EQ(Walk(), 0);
    world.Run(4);
    EXPECT_GT(Walk(), 0.5f);
    EXPECT_TRUE(world.Server.Do([] { return HealthOf(1).currentHealth == 100; }) && news.empty());
}

// Each screen lets the body fall by itself.
TEST_F(Falling, LooksAlikeToAllAndToWhoComesLater) {
    world.Server.Do([] { HealthOf(1).TakeDamage(100, AttackType::Gun, "P2"); });
    world.Run(1);
    // Joins a second after the death, so it did not see the hit and must lay the body down from
    // what it is told on joining.
    TestPeer& late = world.Join(3);
    world.Run(2);
    // Measured from the player's own object on the same peer, so that the results can be compared
    // between peers.
    const auto headOf = [](TestPeer& peer) {
        return peer.Do([] {
            return PlayerNumber(1).Owner().Get<Person>()->BoneObject(Bone::Head).Position() -
                   PlayerNumber(1).Owner().Position();
        });
    };
    // A head this low belongs to somebody lying. The peers may differ by up to 0.7, because the
    // fall is not the same on each screen.
    EXPECT_LT(headOf(me).y, 0.4f);
    for (TestPeer* peer : {&other, &late}) EXPECT_LT(Distance(headOf(*peer), headOf(me)), 0.7f);
}

// The same report as from the aeroplane, but without a seat before it, must kill nobody.
TEST_F(Falling, NobodyFallsOutOfNothing) {
    LeaveVehicle(/*type=*/2, /*height=*/0, /*wasSeated=*/false);
    world.Run(1);
    EXPECT_TRUE(news.empty());
}

TEST(Bots, LieWhereTheyFellAndAreGoneAfterAWhile) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    const Ref<Health> bot = world.Server.Do([] {
        // A bot here is a second copy of the player prefab, set 5 units ahead of player 1 and
        // spawned so that the client sees it too.
        SceneObject& made = PlayerNumber(1).Make(*Manager().playerPrefab, PlayerNumber(1).Owner().Position() + Forward * 5.0f);
        made.SetName("Bot");
        NetworkServer::Spawn(made);
        return Ref(made.Get<Health>());
    });
    world.Run(0.2f);
    int hurt = 0, died = 0;
    world.Server.Do([&] {
        bot->OnHurt.Add([&] { ++hurt; });
        bot->OnDied.Add([&] { ++died; });
        // 99 leaves 1 health and counts as a hurt, the next 1 kills and counts as a death but not
        // as a hurt, and 50 on the dead counts as neither.
        for (const int amount : {99, 1, 50}) bot->TakeDamage(amount, AttackType::Gun, "P1");
    });
    EXPECT_TRUE(hurt == 1 && died == 1);
    const auto count = [] { return Stage::Current().FindAll<Health>().size(); };
    // The client counts two healths, the player's and the bot's, 28 s after the death, and one
    // after 31 s, so the body has to go between the two.
    world.Run(28);
    EXPECT_EQ(me.Do(count), 2u);
    world.Run(3);
    EXPECT_EQ(me.Do(count), 1u);
}

// A host is the first to move whoever gets up.
TEST(Bodies, StayWhereTheyFellForAHostAndItsGuest) {
    TestWorld world(TestNetwork::Over::Loopback, /*hostAccount=*/1);
    TestPeer& guest = world.Join(2);
    for (const int dies : {1, 2}) {
        // The one who did not die looks on: the guest when the host's player 1 falls, and the host
        // itself when player 2 does.
        TestPeer& onlooker = dies == 1 ? guest : world.Server;
        // Gives z 7 for the first and 10 for the second, too far apart for one body to pass for
        // the other within the 1.5 allowed below.
        const Vec3 place{0, 0, 4 + 3 * dies};
        world.Server.Do([&] {
            Put(dies, place);
            Put(3 - dies, {0, 0, 0});
        });
        world.Run(0.5f);
        world.Server.Do([&] { HealthOf(dies).TakeDamage(100, AttackType::Gun, "X"); });
        // Long enough for the dead to be up and open to harm again, while the body still lies
        // where he fell.
        world.Run(9);
        onlooker.Do([&] {
            EXPECT_TRUE(HealthOf(dies).CanBeHarmed());
            // The body is an object of its own with its own Person, apart from the living player,
            // so the whole place is searched. Hips are taken from the place's origin, as Put
            // counts from there too.
            const std::vector<Person*> people = PlayerNumber(dies).Place()->FindAll<Person>();
            EXPECT_TRUE(std::ranges::any_of(people, [&](const Person* each) {
                const Vec3 hips = each->BoneObject(Bone::Hips).Position() - PlayerNumber(dies).Place()->Origin();
                return each->Owner().Name().starts_with("Body of") && Distance(hips, place) < 1.5f;
            })) << dies;
        });
    }
}

// Who dies in a jump, before a wall, leaves money that one can get at.
TEST(Money, LiesOnTheGroundAndOnThisSideOfAWall) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    world.Server.Do([] {
        // The wall is 0.2 thick and stands 1.5 ahead, so its near side is at 1.4, which is the
        // limit for the money below.
        PlayerNumber(1)
            .Place()
            ->Copy(Stage::Current().CreateTemplate("Wall"), PlayerNumber(1).Owner().Position() + Forward * 1.5f)
            .Add<BoxCollider>()
            .SetSize({20, 6, 0.2f});
    });
    world.Run(0.5f);
    me.Do([] { Devices().Press(Key::Space); });
    world.Run(0.4f);
    world.Server.Do([] {
        EXPECT_GT(PlaceOf(1).y, 0.5f);
        HealthOf(1).TakeDamage(100, AttackType::Gun, "P2");
        const Vec3 money = PlayerNumber(1).Place()->Find("DroppedMoney")->Position() - PlayerNumber(1).Owner().Position();
        // The money is measured from the player, so his own height is added back: if he is 0.9 up,
        // it must lie 0.9 below him to come out at 0.
        EXPECT_NEAR(money.y + PlaceOf(1).y, 0, 0.02f);
        EXPECT_TRUE(money.z > 0.5f && money.z < 1.4f) << money.z;
    });
}

// The red shows within 0.2 s, on the screen of the one who was hit and not on the other's, and has
// faded 2.7 s after the hit.
TEST(Hits, AreSeenByWhomTheyHurt) {
    TestWorld world;
    TestPeer &me = world.Join(1), &other = world.Join(2);
    EXPECT_EQ(RedAtTheRim(me), 0);
    world.Server.Do([] { HealthOf(1).TakeDamage(20, AttackType::Gun, "P2"); });
    world.Run(0.2f);
    EXPECT_GT(RedAtTheRim(me), 0);
    EXPECT_EQ(RedAtTheRim(other), 0);
    world.Run(2.5f);
    EXPECT_EQ(RedAtTheRim(me), 0);
}

// The client stops 0.2 s after the screen came up, so it must go because the player goes and not
// because he gets up again.
TEST(DeathScreens, GoWithThePlayer) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    const auto count = [] { return Stage::Current().FindAll<DeathScreen>().size(); };
    world.Server.Do([] { HealthOf(1).TakeDamage(100, AttackType::Gun, "P2"); });
    world.Run(0.2f);
    EXPECT_EQ(me.Do(count), 1u);
    me.Do([] { Manager().StopClient(); });
    world.Run(0.2f);
    EXPECT_EQ(me.Do(count), 0u);
}

// Everything happens in one Do with no frame between, so the cameras must change over at once,
// with one of the two enabled at a time.
TEST(Cameras, FollowWhoDrivesAndWhoWalks) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    me.Do([&] {
        ManageTPController& manager = *Me().Owner().Get<ManageTPController>();
        SceneObject& car = Stage::Current().Create("Car");
        manager.StickCameraToVehicle(car);
        EXPECT_TRUE(ManageTPController::GetVehicleCamera()->Enabled() && !ManageTPController::GetPlayerCamera()->Enabled());
        EXPECT_EQ(ManageTPController::GetVehicleCamera()->follow, &car);
        manager.StickCameraToPlayer();
        EXPECT_TRUE(!ManageTPController::GetVehicleCamera()->Enabled() && ManageTPController::GetPlayerCamera()->Enabled());
    });
}

TEST(Cameras, DontLookOutOfTheFiguresHead) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    const auto isDrawn = [&] { return me.Do([] { return Me().Owner().Get<Person>()->Renderer().Enabled(); }); };
    const auto addWall = [&](const Vec3& way, const Vec3& size) {
        return me.Do([&] {
            SceneObject& made = Me().Place()->Copy(Stage::Current().CreateTemplate("Wall"), Me().Owner().Position() + way);
            made.Add<BoxCollider>().SetSize(size);
            return Ref(made);
        });
    };
    // Close behind his back, so the camera cannot keep its distance, but it still finds room
    // beside the shoulder.
    addWall(Forward * -0.6f, {20, 6, 0.2f});
    world.Run(0.5f);
    EXPECT_TRUE(isDrawn()) << "from beside the shoulder";

    // The inner sides are 0.4 from his middle, so the camera has no room to either side and the
    // figure must be hidden.
    const Ref<SceneObject> left = addWall(Right * -0.5f, {0.2f, 6, 20}), right = addWall(Right * 0.5f, {0.2f, 6, 20});
    world.Run(0.5f);
    EXPECT_FALSE(isDrawn()) << "where there is no room beside it";
    me.Do([&] {
        Destroy(left.Get());
        Destroy(right.Get());
    });
    // The wall behind still stands; free sides are enough to have the figure drawn again.
    world.Run(3);
    EXPECT_TRUE(isDrawn());
}

TEST(Cameras, AreThereAtOnceInASecondLife) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    world.Join(2);
    world.Server.Do([] { HealthOf(1).TakeDamage(100, AttackType::Gun, "P2"); });
    const auto isDead = [] { return *HealthOf(1).isDeath; };
    // Goes on frame by frame after the first second to catch the moment he lives again. A longer
    // Run would hide a camera that takes a while to arrive.
    for (world.Run(1); me.Do(isDead);) world.Frame();
    world.Frame();
    me.Do([] {
        const SceneObject &camera = SceneCamera::Main(Stage::Current())->Owner(), &player = Me().Owner();
        EXPECT_LT(Distance(camera.Position(), player.Position()), 5);
        // A dot product above 0.99 means that the camera looks within about 8 degrees of the way
        // the player faces.
        EXPECT_GT(Dot(camera.Forward(), player.Forward()), 0.99f);
    });
}

TEST(BuildingGround, KeepsWeaponsDownAndSaysSo) {
    TestWorld world;
    TestPeer& a = world.Join(1);
    a.Do([] {
        PlayerNumber(1).Owner().Get<Situation>()->inPropertyArea = true;
        Devices().Press(MouseButton::Right);
    });
    world.Run(0.5f);
    a.Do([] {
        EXPECT_FALSE(PlayerNumber(1).Owner().Get<Aim>()->IsAiming());
        EXPECT_TRUE(ui::IsOnScreen("Weapons stay down"));
    });
}

TEST(BuildingGround, ShieldsFromShotsWhoStandsThere) {
    TestWorld world;
    world.Join(1);
    // Each call takes its 10 from what the last one left: 100 and 100 for shot and explosion while
    // he is shielded, 90 for the car, and 80 for a shot once he has left the ground.
    const auto healthAfter = [&](AttackType kind) {
        return world.Server.Do([&] {
            HealthOf(1).TakeDamage(10, kind, "P2");
            return *HealthOf(1).currentHealth;
        });
    };
    // The return type is written out because a deduced one would be a copy, not the Situation that
    // the server goes by.
    Situation& now = world.Server.Do([]() -> Situation& { return *PlayerNumber(1).Owner().Get<Situation>(); });
    now.inPropertyArea = true;
    EXPECT_EQ(healthAfter(AttackType::Gun), 100);
    EXPECT_EQ(healthAfter(AttackType::Exploded), 100);
    EXPECT_EQ(healthAfter(AttackType::Car), 90);
    now.inPropertyArea = false;
    EXPECT_EQ(healthAfter(AttackType::Gun), 80);
}

// Whoever comes later finds him as he is.
TEST(Latecomers, SeeWhoAimsAndWhoLiesThere) {
    TestWorld world;
    TestPeer& a = world.Join(1);
    world.Join(2);
    a.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(0.5f);
    world.Server.Do([] { HealthOf(2).TakeDamage(100, AttackType::Gun, "P1"); });
    // Joins when the aiming and the death are already past events, so both must reach it as state.
    TestPeer& late = world.Join(3);
    late.Do([] {
        EXPECT_TRUE(PlayerNumber(1).Owner().Get<Aim>()->IsAiming());
        EXPECT_TRUE(PlayerNumber(2).IsDead() && !PlayerNumber(2).Owner().Get<Animator>()->Enabled());
    });
    a.Do([] { Devices().ReleaseAll(); });
    // Time enough for player 2 to get up, with his Animator running again, and for the end of the
    // aiming to arrive.
    world.Run(8);
    late.Do([] {
        EXPECT_FALSE(PlayerNumber(1).Owner().Get<Aim>()->IsAiming());
        EXPECT_TRUE(!PlayerNumber(2).IsDead() && PlayerNumber(2).Owner().Get<Animator>()->Enabled());
    });
}

TEST(Dead, LieOnTheGroundInsteadOfStandingOnTheirHeads) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    for (int id = 2; id < 10; ++id) world.Join(id), world.Run(0.4f);
    const auto heightOf = [](int id, Bone bone) {
        const SceneObject& player = PlayerNumber(id).Owner();
        return player.Get<Person>()->BoneObject(bone).Position().y - player.Position().y;
    };
    // Goes round twice, because a body that has got up once must fall properly the second time
    // too.
    for (int round = 0; round < 2; ++round) {
        for (int id = 2; id < 10; ++id) {
            world.Server.Do([&] { HealthOf(id).TakeDamage(100, AttackType::Gun, "P1"); });
            world.Run(0.1f);
        }
        world.Run(5);
        me.Do([&] {
            // Takes the higher of hips and neck: one who stands on his head has a low neck but
            // high hips, and checking the neck alone would let him pass.
            for (int id = 2; id < 10; ++id) EXPECT_LT(std::max(heightOf(id, Bone::Hips), heightOf(id, Bone::Neck)), 0.4f) << id;
        });
        // Lets them get up again, or the second round would shoot at the dead.
        world.Run(5);
    }
}

}  // namespace
}  // namespace game
