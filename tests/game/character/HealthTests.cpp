/*
 * Checks damage, healing, death and respawn, along with the states, explosions, items, attributes
 * and events around them. Target gives a body health and a shield and records the events it
 * raises, so a test can compare the values left with what listeners were told. One test instead
 * joins two peers to a room to see which of them may change health. The remaining tests build a
 * bare Stage with just the components they need.
 */
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "game/character/CharacterInventory.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/character/NetworkInfo.h"
#include "game/character/Respawner.h"
#include "game/character/TrajectoryObject.h"
#include "tests/engine/relay/TestRooms.h"

#include <gtest/gtest.h>

namespace game {

namespace {

// Somebody with health and a shield, and what the others heard of it.
class Target {
public:
    Stage TheStage;
    SceneObject& Body = TheStage.Create("Target");
    std::vector<float> Hits, Heals;
    int Deaths = 0;

    // The attributes are in place before Health() is first called, because that call adds the
    // MPHealth that works on them. The listeners hold this, so a Target must stay where it was
    // built.
    explicit Target(float health = 100, float shield = 0) {
        Body.Add<AttributeManager>().attributes = {Attribute("Health", health), Attribute("Shield", shield)};
        Health().shieldAttributeName = "Shield";
        EventBus::ListenOn(Body, Health(), "OnHealthDamage",
                           [this](float amount, Vec3, Vec3, SceneObject*, Collider*) { Hits.push_back(amount); });
        EventBus::ListenOn(Body, Health(), "OnHealthHeal", [this](float amount) { Heals.push_back(amount); });
        EventBus::ListenOn(Body, Health(), "OnDeath", [this](Vec3, Vec3, SceneObject*) { ++Deaths; });
    }

    MPHealth& Health() {
        MPHealth* health = Body.Get<MPHealth>();
        return health ? *health : Body.Add<MPHealth>();
    }
};

struct Visitor : Component, RoomCallbacks {
    void OnEnable() override { ListenToRooms(*this); }
    void OnDisable() override { StopListening(); }
    // Both peers ask for the same room, so the first to arrive creates it and the second joins.
    void OnConnectedToMaster() override { RoomClient::JoinOrCreateRoom("Yard", {}); }
};
COMPONENT(Visitor) {}

}  // namespace

TEST(Health, TakesWhatTheShieldLeaves) {
    struct Case {
        float Health, Shield, Hit, HealthAfter, ShieldAfter;
        std::vector<float> Told;
    };
    // With 100 health and 30 shield, a hit of 50 loses 30 to the shield, and listeners are told
    // the 20 that reach health. A hit the shield absorbs whole is still told, as 0, while one
    // beyond the remaining health is told in full, 500 and not 10. Hits of zero or NaN and hits on
    // the dead change nothing and are not told.
    for (const Case& each : {Case{100, 0, 30, 70, 0, {30}}, Case{100, 30, 50, 80, 0, {20}}, Case{100, 30, 10, 100, 20, {0}},
                             Case{10, 0, 500, 0, 0, {500}}, Case{100, 0, 0, 100, 0, {}}, Case{0, 0, 10, 0, 0, {}},
                             Case{100, 50, INFINITY, 0, 0, {INFINITY}}, Case{100, 0, NAN, 100, 0, {}}}) {
        Target target(each.Health, each.Shield);
        target.Health().Damage(each.Hit);
        EXPECT_EQ(target.Health().HealthValue(), each.HealthAfter) << each.Hit;
        EXPECT_EQ(target.Health().ShieldValue(), each.ShieldAfter) << each.Hit;
        EXPECT_EQ(target.Hits, each.Told);
        // Death is told once, on the step from above zero to zero, and not for a target that began
        // dead.
        EXPECT_EQ(target.Deaths, each.Health > 0 && each.HealthAfter == 0 ? 1 : 0);
    }
}

TEST(Health, IsHealedBeforeTheShieldAndNeverInTheDead) {
    struct Case {
        float Health, Shield, Amount, Healed;
    };
    // With health 90 and shield 50, healing 40 puts 10 into health and 30 into the shield, as both
    // end at 100. From 100 and 90 just 10 of the 40 fit, and that is the amount told. Heal returns
    // false when nothing was added, as for the dead or a negative amount.
    for (const Case& each :
         {Case{90, 50, 40, 40}, Case{100, 100, 40, 0}, Case{100, 90, 40, 10}, Case{0, 0, 40, 0}, Case{50, 0, -5, 0}}) {
        Target target;
        target.Health().HealthAttribute()->SetValue(each.Health);
        target.Health().ShieldAttribute()->SetValue(each.Shield);
        EXPECT_EQ(target.Health().Heal(each.Amount), each.Healed > 0);
        EXPECT_EQ(target.Health().Value(), each.Health + each.Shield + each.Healed);
        EXPECT_EQ(target.Heals, each.Healed > 0 ? std::vector{each.Healed} : std::vector<float>());
    }
}

TEST(Health, CountsAHitOnTheHeadWithinTheBody) {
    struct Case {
        float Height;
        float Radius;  // of an explosion
        float Left;
    };
    // The head spans heights 1.53 to 1.77, so a hit at 1.7 counts four times: 100 - 4 * 10 = 60.
    // HitCollider is the body in each case, so the head has to be found from position and
    // direction. An explosion, with its radius above 0, is not multiplied.
    for (const Case& each : {Case{1, 0, 90}, Case{1.7f, 0, 60}, Case{1.7f, 3, 90}}) {
        Target target;
        CapsuleCollider& body = target.Body.Add<CapsuleCollider>();
        body.SetCenter({0, 0.9f, 0});
        body.SetHeight(1.8f);
        SphereCollider& head = target.TheStage.Create("Head", &target.Body).Add<SphereCollider>();
        head.SetCenter({0, 1.65f, 0});
        head.SetRadius(0.12f);
        target.Health().hitboxes = {{head, 4}};
        target.Health().Damage({.Amount = 10,
                                .Position = {0, each.Height, -0.3f},
                                .Direction = Forward,
                                .Radius = each.Radius,
                                .HitCollider = body});
        EXPECT_EQ(target.Health().HealthValue(), each.Left) << each.Height;
    }
}

TEST(Health, IsSafeForAWhileAfterARespawn) {
    Target target;
    target.Health().timeInvincibleAfterSpawn = 1;
    Respawner& respawner = target.Body.Add<Respawner>();
    const auto run = [&](float seconds) {
        for (float left = seconds; left > 0; left -= 0.1f) target.TheStage.Frame(0.1f);
    };
    // Outlasts the 1 s of protection after the first spawn, so that the next hit tests the
    // invincible flag alone.
    run(1.2f);
    target.Health().deactivateOnDeath = true;
    target.Health().deactivateOnDeathDelay = 4;
    target.Health().invincible = true;
    target.Health().Damage(10);
    EXPECT_TRUE(target.Health().IsAlive() && target.Hits.empty());
    // Immediate death goes through the invincible flag, but not through the protection after a
    // respawn, as the second call below shows.
    target.Health().ImmediateDeath();
    EXPECT_FALSE(target.Health().IsAlive());
    target.Health().invincible = false;

    run(respawner.respawnDelay + 0.2f);
    EXPECT_EQ(target.Health().HealthValue(), 100);
    target.Health().ImmediateDeath();
    EXPECT_TRUE(target.Health().IsAlive());
    // Ends that protection, so the last hit counts again. About respawnDelay + 1.4 s have now
    // passed since the death that was to deactivate the body.
    run(1.2f);
    EXPECT_TRUE(target.Body.IsActive()) << "the corpse was to go, not who came back";
    target.Health().Damage(10);
    EXPECT_EQ(target.Health().HealthValue(), 90);
}

TEST(Health, IsChangedByTheMasterClientAlone) {
    TestRooms room;
    room.Serve();
    std::vector<std::string> heard;
    const auto join = [&](const std::string& name) -> TestPeer& {
        TestPeer& peer = room.AddPlayer(name);
        peer.Do([&] {
            SceneObject& crate = Stage::Current().Create("Crate");
            crate.Add<Visitor>();
            // The same id on both peers makes the two crates one networked object.
            crate.Add<RoomView>().SetId(7);
            crate.Add<NetworkInfo>();
            crate.Add<AttributeManager>().attributes = {Attribute("Health")};
            MPHealth& health = crate.Add<MPHealth>();
            // The handlers outlive this lambda, so they take copies of note, and note takes a copy
            // of name. heard stays a reference, shared by both peers.
            const auto note = [&, name](const std::string& what) { heard.push_back(name + " " + what); };
            EventBus::ListenOn(crate, health, "OnHealthDamage",
                               [=](float, Vec3, Vec3, SceneObject*, Collider*) { note("sees a hit"); });
            EventBus::ListenOn(crate, health, "OnDeath", [=](Vec3, Vec3, SceneObject*) { note("sees it break"); });
            EventBus::Listen(health, "TransmitDamage", [=](SceneObject*, const DamageData*) { note("tells of a hit"); });
            RoomClient::Connect(Assets::Create<RoomServiceSettings>("Rooms"));
        });
        room.Run(0.5f);
        return peer;
    };
    // The braces are evaluated from left to right and join runs the room for 0.5 s, so Ann is in
    // first and is the master client. Both have joined before the loop body starts.
    for (TestPeer* peer : {&join("Ann"), &join("Ben")}) {
        peer->Do([] {
            MPHealth& health = *Stage::Current().FindFirst<MPHealth>();
            health.Damage(30);
            EXPECT_EQ(health.HealthValue(), RoomClient::IsMasterClient() ? 70 : 100);
            health.Damage(100);
        });
    }
    // Ben's own hits are seen on his side, but his health stays at 100, so he neither tells of
    // them nor sees the crate break. The room does not run between the two turns.
    EXPECT_EQ(heard, (std::vector<std::string>{"Ann sees a hit", "Ann tells of a hit", "Ann sees a hit", "Ann tells of a hit",
                                               "Ann sees it break", "Ben sees a hit", "Ben sees a hit"}));
}

TEST(States, LendAComponentOtherValues) {
    Target target;
    target.Health().states = {{"Ghost", {{"invincible", "true"}, {"timeInvincibleAfterSpawn", "5"}}},
                              {"Frail", {{"invincible", "false"}}}};
    const auto set = [&](std::string_view state, bool holds) {
        StateBehaviour::SetState(target.Body, state, holds);
        return std::pair(target.Health().invincible, target.Health().timeInvincibleAfterSpawn);
    };
    EXPECT_EQ(set("Ghost", true), std::pair(true, 5.0f));
    // Frail says nothing about the time, so Ghost's 5 remains. Once a state ends, its values give
    // way to those of the states still held, or to the original ones.
    EXPECT_EQ(set("Frail", true), std::pair(false, 5.0f)) << "the later preset counts";
    EXPECT_EQ(set("Ghost", false), std::pair(false, 0.0f));
    EXPECT_EQ(set("Frail", false), std::pair(false, 0.0f));
}

TEST(Explosions, HarmLessFurtherAwayAndEachThingOnce) {
    Target target;
    target.Body.SetPosition({4, 0, 0});
    target.Body.Add<SphereCollider>();
    target.Body.Add<BoxCollider>();
    SceneObject& grenade = target.TheStage.Create("Grenade");
    grenade.SetPosition({-10, 3, 0});
    TrajectoryObject& flight = grenade.Add<TrajectoryObject>();
    flight.OnHit.Add(&grenade, [&](const Hit&) { grenade.Add<Explosion>().Explode(nullptr); });
    // The grenade covers the 9.5 m to the wall's near face in about half a second, well within the
    // 60 frames. The target stands behind the wall and is hurt all the same, and its two colliders
    // still make one hit.
    target.TheStage.Create("Wall").Add<BoxCollider>().SetSize({1, 20, 20});
    flight.Launch({20, 0, 0}, nullptr);
    for (int frame = 0; frame < 60; ++frame) target.TheStage.Frame();
    ASSERT_EQ(target.Hits.size(), 1u);
    EXPECT_NEAR(target.Hits[0], 12, 2) << "over 4 m from the wall; the blast reaches 5 m";
}

TEST(Items, LeaveTheHandWhenTheyAreGone) {
    Stage stage;
    auto &bat = Assets::Create<CharacterItem>("Bat"), &ball = Assets::Create<CharacterItem>("Ball");
    ball.capacity = 3;
    SceneObject& ann = stage.CreateTemplate("Ann");
    ann.Add<CharacterInventory>().defaultLoadout = {{bat, 1}, {ball, 5}};
    // One group with two sets, bat with ball and bat alone. When the last ball goes, the first set
    // is taken off and the second does not step in by itself; it has to be equipped.
    ann.Add<ItemSetManager>().groups = {{"Hands", {{{bat, ball}}, {{bat}}}}};
    SceneObject& player = stage.Copy(ann);
    stage.Frame();
    auto& inventory = *player.Get<CharacterInventory>();
    auto& sets = *player.Get<ItemSetManager>();
    EXPECT_EQ(inventory.AmountOf(ball), 3);
    EXPECT_TRUE(sets.Equip(ball));
    EXPECT_EQ(sets.Equipped(0)->Items.size(), 2u);
    EXPECT_EQ(inventory.Remove(ball, 9), 3);
    EXPECT_EQ(sets.Equipped(0), nullptr);
    EXPECT_FALSE(sets.Equip(ball));
    EXPECT_TRUE(sets.Equip(bat));
}

TEST(Attributes, ChangeByThemselvesAWhileAfterAHit) {
    Stage stage;
    AttributeManager& manager = stage.Create("Robot").Add<AttributeManager>();
    Attribute& shield = manager.attributes.emplace_back("Shield");
    shield.AutoUpdate = AttributeChange::Increase;
    shield.AutoUpdateAmount = 10;
    shield.SetValue(50);
    // Setting the value starts a wait, and 0.9 s later nothing has changed. The 2 s that follow
    // leave room for the five steps of 10 up to 100, where it stops.
    for (int i = 0; i < 9; ++i) stage.Frame(0.1f);
    EXPECT_EQ(shield.Value(), 50);
    for (int i = 0; i < 20; ++i) stage.Frame(0.1f);
    EXPECT_EQ(shield.Value(), 100);
}

TEST(Events, ReachThoseWhoTakeWhatWasRaised) {
    Stage stage;
    SceneObject &one = stage.Create("One"), &other = stage.Create("Other");
    std::vector<std::string> heard;
    EventBus::ListenOn(one, other, "Call", [&](const std::string& text) { heard.push_back("one " + text); });
    EventBus::Listen(other, "Call", [&](const std::string& text) { heard.push_back("all " + text); });
    // Here other owns both listeners, one bound to events on one and one to events raised on no
    // object. Ben therefore reaches nobody, since RaiseOn does not reach the unbound listener.
    EventBus::RaiseOn(one, "Call", "Ann");
    EventBus::RaiseOn(other, "Call", "Ben");
    EventBus::Raise("Call", std::string("Cid"));
    {
        LogCapture log;
        // A number does not fit a listener that takes text, so it is skipped, with one warning for
        // the two raises.
        EventBus::Raise("Call", 5);
        EventBus::Raise("Call", 6);
        EXPECT_EQ(log.Count(LogLevel::Warning), 1);
    }
    EventBus::StopListening(other, "Call");
    EventBus::Raise("Call", "Dan");
    DestroyNow(&other);
    EventBus::RaiseOn(one, "Call", "Eve");
    EXPECT_EQ(heard, (std::vector<std::string>{"one Ann", "all Cid"}));
}

}  // namespace game
