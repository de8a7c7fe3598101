/*
 * Puts one character on a small offline stage and checks its walking, falling, riding and coming
 * back. Walker assembles the body from its components; a test sets input fields or raises events
 * on it, steps the stage with Run and reads positions or the recorded falls. Changes take effect
 * in the frames that follow, which is why even small ones are followed by a short Run.
 */
#include "engine/physics/RigidBody.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterAbility.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/CharacterMonitor.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/character/MovingPlatform.h"
#include "game/character/Respawner.h"
#include "game/character/SpawnPoint.h"
#include "game/rig/InputHandler.h"
#include "game/rig/ThirdPersonController.h"

#include <gtest/gtest.h>

#include <set>

namespace game {

namespace {

// Here top is the middle of the upper face, not the centre of the box: top y 1 with a height of
// 0.5 puts the centre at 0.75.
SceneObject& AddFloor(Stage& stage, const Vec3& top, const Vec3& size) {
    SceneObject& floor = stage.Create("Floor");
    floor.SetPosition(top - Up * (size.y / 2));
    floor.Add<BoxCollider>().SetSize(size);
    return floor;
}

// Offline, on a floor at height 0.
class Walker {
public:
    Stage TheStage;
    SceneObject& Floor = AddFloor(TheStage, Zero, {100, 1, 100});
    SceneObject& Body = TheStage.Create("Walker");
    ThirdPersonController* Controller = nullptr;
    std::vector<float> Falls;

    Walker() {
        Body.SetLayer(Layers::IndexOf("Character"));
        WalkingCapsule& capsule = Body.Add<WalkingCapsule>();
        // Half of the height 1.8 is 0.9, so the capsule's lower end lies at the body's origin and
        // Position().y is the height of the feet.
        capsule.SetCenter({0, 0.9f, 0});
        capsule.SetRadius(0.28f);
        capsule.SetHeight(1.8f);
        Body.Add<InputHandler>();
        Controller = &Body.Add<ThirdPersonController>();
        Controller->CameraTarget = TheStage.Create("CameraTarget", &Body);
        Body.Add<AttributeManager>().attributes = {Attribute("Health")};
        Body.Add<MPHealth>();
        Body.Add<CharacterRespawner>();
        // CharacterLocomotion is added within this call, so the body would lack it without the
        // listener. The callback holds this, so a Walker must not be moved or copied.
        EventBus::ListenOn(Body, Body.Add<CharacterLocomotion>(), "OnCharacterLand",
                           [this](float fall) { Falls.push_back(fall); });
    }

    InputHandler& Input() { return *Body.Get<InputHandler>(); }
    CharacterLocomotion& Locomotion() { return *Body.Get<CharacterLocomotion>(); }
    void Run(float seconds) {
        // Rounding keeps a product such as 0.1f * 60 from losing a frame, as cutting it off could.
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) TheStage.Frame();
    }
};

struct Badge : CharacterMonitor {};
COMPONENT(Badge) { field.Base<CharacterMonitor>(); }

}  // namespace

TEST(Character, BecomesTheLocalOneWithEverythingThatFollowsIt) {
    Walker ann;
    // Three ways to miss the moment are covered: a badge there from the start, an inactive one,
    // and later one created when the character is already local.
    Badge &early = ann.TheStage.Create("Badge").Add<Badge>(), &hidden = ann.TheStage.Create("Badge").Add<Badge>();
    hidden.Owner().SetActive(false);
    ann.Run(0.1f);
    EXPECT_EQ(CharacterLocomotion::Local(), &ann.Locomotion());
    Badge& late = ann.TheStage.Create("Badge").Add<Badge>();
    ann.Run(0.1f);
    for (const Badge* badge : {&early, &hidden, &late}) EXPECT_EQ(badge->Character(), &ann.Body);
    DestroyNow(&ann.Body);
    for (const Badge* badge : {&early, &hidden, &late}) EXPECT_EQ(badge->Character(), nullptr);
}

TEST(Character, StandsWithoutItsInputAndGoesOnWhenItIsBack) {
    Walker ann;
    ann.Input().moveInput = {0, 1};
    ann.Run(1);
    const Vec3 place = ann.Body.Position();
    EXPECT_GT(place.z, 1);
    // moveInput stays as it was set; the event alone stops the walk, and 0.3 is left for slowing
    // down.
    EventBus::RaiseOn(ann.Body, "OnEnableGameplayInput", false);
    ann.Run(1);
    EXPECT_LT(Distance(ann.Body.Position(), place), 0.3f);
    EventBus::RaiseOn(ann.Body, "OnEnableGameplayInput", true);
    ann.Run(1);
    EXPECT_GT(ann.Body.Position().z, place.z + 1);
}

TEST(Character, TellsHowFarItFell) {
    Walker ann;
    ann.Body.SetPosition({0, 6, 0});
    ann.Run(3);
    ASSERT_EQ(ann.Falls.size(), 1u);
    EXPECT_NEAR(ann.Falls[0], 6, 0.3f);
    ann.Input().jumpInput = true;
    ann.Run(2);
    ASSERT_EQ(ann.Falls.size(), 2u);
    // The fall is counted from the top of the jump, so landing at the starting height still
    // reports JumpHeight and not 0.
    EXPECT_NEAR(ann.Falls[1], ann.Controller->JumpHeight, 0.2f);
}

TEST(Character, RidesOnAPlatformAndLandsThereAfterAJump) {
    Walker ann;
    SceneObject& ferry = AddFloor(ann.TheStage, {0, 1, 0}, {4, 0.5f, 4});
    RigidBody& body = ferry.Add<RigidBody>();
    body.SetKinematic(true);
    body.SetInterpolates(true);
    MovingPlatform& platform = ferry.Add<MovingPlatform>();
    // Stops are offsets from where the platform starts: its top goes from 1 to 1 + 5 = 6, the
    // height expected below. At speed 3 the 30 along and 5 up take about 11.7 s, within the 14.5 s
    // run by then.
    platform.stops = {{30, 0, 0}, {30, 5, 0}};
    platform.speed = 3;
    ann.Body.SetPosition({1, 1, 0.5f});
    ann.Run(5);
    EXPECT_EQ(ann.Locomotion().MovingPlatform(), &ferry);
    EXPECT_GT(ferry.Position().x, 10);
    const Vec3 place = ferry.ToLocal(ann.Body.Position());
    EXPECT_LT(Distance(place, {1, 0.25f, 0.5f}), 0.05f);
    ann.Input().jumpInput = true;
    ann.Run(1.5f);
    // The ferry moves on during the jump. A character that lost its speed for just 0.1 s would
    // land 0.3 behind, well over the 0.05 allowed.
    EXPECT_LT(Distance(ferry.ToLocal(ann.Body.Position()), place), 0.05f);
    ann.Run(8);
    EXPECT_NEAR(ann.Body.Position().y, 6, 0.1f) << "up with it";
    ann.Body.SetPosition({50, 0, 0});
    ann.Run(0.2f);
    EXPECT_EQ(ann.Locomotion().MovingPlatform(), nullptr);
}

TEST(Character, ComesBackAtAFreeSpawnPointOfItsGrouping) {
    Walker ann;
    const auto addPoint = [&](float x, int grouping) {
        SceneObject& point = ann.TheStage.Create("SpawnPoint");
        point.SetPosition({x, 0, 20});
        point.Add<SpawnPoint>().grouping = grouping;
    };
    addPoint(-5, 1);
    addPoint(5, 2);
    addPoint(10, 2);
    // Stands on the point at x 5, which leaves 10 as the one free point of grouping 2.
    SceneObject& other = ann.TheStage.Create("Other");
    other.SetLayer(Layers::IndexOf("Character"));
    other.SetPosition({5, 1, 20});
    other.Add<SphereCollider>().SetRadius(1);

    auto& respawner = *ann.Body.Get<CharacterRespawner>();
    respawner.positioningMode = SpawnPositioning::SpawnPoint;
    respawner.grouping = 2;
    ann.Run(0.1f);
    ann.Body.Get<MPHealth>()->ImmediateDeath();
    ann.Run(respawner.respawnDelay + 0.5f);
    EXPECT_TRUE(ann.Locomotion().IsAlive());
    EXPECT_LT(Distance(ann.Body.Position(), {10, 0, 20}), 0.1f);
    // No point has grouping 3, so nothing is found. No point has -1 either, yet it finds one,
    // because -1 accepts points of other groupings.
    EXPECT_FALSE(SpawnPoint::FindPlacement(&ann.Body, 3));
    EXPECT_TRUE(SpawnPoint::FindPlacement(&ann.Body, -1));
}

TEST(Character, ComesBackNearEnemiesOnlyWhereItMust) {
    Walker ann;
    for (const float x : {0.0f, 30.0f}) {
        SceneObject& place = ann.TheStage.Create("SpawnPoint");
        place.SetPosition({x, 0, 20});
        SpawnPoint& point = place.Add<SpawnPoint>();
        point.grouping = 1;
        point.quietRadius = 12;
    }
    SceneObject& other = ann.TheStage.Create("Other");
    other.SetPosition({8, 1, 20});
    other.Add<SphereCollider>().SetRadius(0.5f);
    // The choice among suitable points varies, so 30 draws are gathered into a set to show which
    // ones can come up. The short Run comes first so that the new layer is in effect.
    const auto places = [&](const char* layer, int grouping = 1) {
        other.SetLayer(Layers::IndexOf(layer));
        ann.Run(0.1f);
        std::set<float> found;
        for (int tries = 0; tries < 30; ++tries) found.insert(SpawnPoint::FindPlacement(&ann.Body, grouping)->Position.x);
        return found;
    };
    EXPECT_EQ(places("Character"), (std::set<float>{0, 30}));  // a friend
    EXPECT_EQ(places("Enemy"), std::set<float>{30});
    EXPECT_EQ(places("Character", -1), std::set<float>{30});  // without teams there are no friends
    // The other is about 8 from one point and 22 from the other, so with a radius of 50 neither is
    // quiet. A place is still given, the one further from him.
    for (SpawnPoint* point : ann.TheStage.FindAll<SpawnPoint>()) point->quietRadius = 50;
    EXPECT_EQ(places("Enemy"), std::set<float>{30}) << "the other one is nearer to him";
}

}  // namespace game
