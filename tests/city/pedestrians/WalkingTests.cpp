#include "city/core/CullComponents.h"
#include "city/core/HashMapHelper.h"
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/pedestrians/states/StateMachine.h"
#include "city/pedestrians/walking/NextNode.h"
#include "city/traffic/Components.h"
#include "city/traffic/Configs.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Stage.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {
namespace {

using enum ActionState;
using Type = PedestrianNodeType;

// Three nodes in a row, 5 m apart, and somebody on the way from the first to the second.
struct Row : TestStreet {
    explicit Row(Type middle, const Change& change = {}) : TestStreet(change), Middle(Node({5, 0, 0}, middle)) {
        Join(First, Middle);
        Lead(Middle, Last);
        Lead(Middle, Last);  // so that no chance leads back
        Walker = Person(First, Middle);
    }
    const Entity First = Node({0, 0, 0}), Middle, Last = Node({10, 0, 0});
    Entity Walker;
};

// Its driver only sees who is before the nose.
TEST(Walking, PeopleLetATrainPassBeforeTheyCrossItsTracks) {
    TestStreet street;
    const Entity here = street.Node({0, 0, 0}), there = street.Node({12, 0, 0});
    street.Join(here, there);
    const Entity person = street.Person(here, there);
    constexpr float Speed = 5;
    std::vector<Entity> wagons;
    for (const float z : {-18.0f, -22.5f, -27.0f, -31.5f}) {
        const Entity wagon = wagons.emplace_back(street.Car({6, 0, z}));
        street.Entities.Add(wagon, TrainTag());
        if (wagons.size() > 1) street.Entities.Add(wagon, TrafficWagonComponent{wagons.front()});
        street.Entities.Add(wagon, SpeedComponent{.Value = Speed});
    }
    const bool isOver = street.RunUntil(20, [&] {
        const Vec3 place = street.Position(person);
        for (const Entity wagon : wagons) {
            const Vec3 middle = street.Entities.Edit<LocalTransform>(wagon).Position += Forward * (Speed / 60);
            EXPECT_FALSE(std::abs(place.x - middle.x) < 1.3f && std::abs(place.z - middle.z) < 2);
        }
        return place.x > 10;
    });
    EXPECT_TRUE(isOver);
}

TEST(Walking, PeopleWaitAtRedAndCrossAtGreen) {
    Row street(Type::Default);
    const Entity light = street.Entities.Create(LightHandlerComponent{.State = LightState::Red});
    for (const Entity end : {street.Middle, street.Last}) street.Entities.Set(end, NodeLightSettingsComponent{light, true, 0});

    street.Run(20);
    EXPECT_EQ(street.State(street.Walker), WaitForGreenLight);
    EXPECT_NEAR(street.Position(street.Walker).x, 4, 0.1);

    street.Entities.Edit<LightHandlerComponent>(light) = {.State = LightState::Green, .IsEnding = true};
    street.Run(5);
    EXPECT_EQ(street.State(street.Walker), WaitForGreenLight) << "it would not get over in time";

    street.Entities.Edit<LightHandlerComponent>(light).IsEnding = false;
    street.Run(1);
    street.Entities.Edit<LightHandlerComponent>(light).State = LightState::Red;  // too late to stop them
    street.Run(2);
    EXPECT_EQ(street.State(street.Walker), CrossingTheRoad);
    EXPECT_GT(street.Position(street.Walker).x, 7.5);
}

TEST(Walking, WithoutALightPeopleLetACarPassThatHasStoodForThemForLong) {
    Row street(Type::Default);
    for (const Entity end : {street.Middle, street.Last})
        street.Entities.Set(end, NodeLightSettingsComponent{.HasCrosswalk = true, .CrosswalkIndex = 0});
    const Entity car = street.Car({7.5f, 0, -6});
    street.Entities.Add(car, TrafficNpcObstacleComponent{.HeldSeconds = 8});
    street.Run(20);
    EXPECT_EQ(street.State(street.Walker), WaitForGreenLight);

    street.Entities.Edit<TrafficNpcObstacleComponent>(car).HeldSeconds = 3;
    street.Run(2);
    EXPECT_EQ(street.State(street.Walker), CrossingTheRoad);
}

// The straight way to a node leads through hills or over valleys, and the node may lie off the ground, too.
TEST(Walking, PeopleKeepTheirFeetOnHills) {
    constexpr float Length = 20;
    const auto heightUnder = [](const Vec3& place) { return 1.5f * std::sin(place.x / 5); };
    TestStreet street;
    street.Entities.Create(CityLayoutReference{MakeRecord(CityLayout{.Terrain = Terrain{.HeightUnder = heightUnder}})});
    const Entity near = street.Node({0, 0, 0}), far = street.Node({Length, 2, 0});
    street.Join(near, far);
    const Entity walker = street.Person(near, far);
    const auto hasArrived = [&] {
        const Vec3 place = street.Position(walker);
        EXPECT_NEAR(place.y, heightUnder(place), 0.05f) << "at " << place.x;
        return street.Aim(walker) == near;
    };
    EXPECT_TRUE(street.RunUntil(30, hasArrived));
    EXPECT_NEAR(street.Position(walker).x, Length, 1);
}

// Its place is taken, so it walks round whoever stands there.
TEST(Walking, NobodyIsPushedThroughTheWallBehindAPlace) {
    for (const float alongWall : {0.0f, 1.6f}) {
        TestStreet street;
        const Entity away = street.Node({0, 0, 0}), wall = street.Node({5, 0, 0});
        street.Join(away, wall);
        street.Entities.Edit<LocalTransform>(wall).Rotation = LookRotation(Right);
        auto& place = street.Entities.Edit<NodeSettingsComponent>(wall);
        place.CustomAchieveDistance = 0.1f;
        place.NodeShapeType = NodeShapeType::Rectangle;
        place.MaxPathWidth = alongWall;
        place.HasMovementRandomOffset = true;
        street.Entities.Create(LocalTransform{{4.9f, 0, 0.1f}}, NpcTypeComponent{NpcType::Player},
                               CircleColliderComponent{0.3f});
        const Entity walker = street.Person(away, wall);
        street.Entities.Edit<DestinationComponent>(walker).SetCustomAchieveDistance(0.1f);
        street.Entities.Switch<InViewOfCameraTag>(walker, true);
        float farthest = 0;
        street.RunUntil(20, [&] { return farthest = std::max(farthest, street.Position(walker).x), false; });
        EXPECT_GT(farthest, 4);
        EXPECT_LT(farthest, 5.2f);
    }
}

TEST(Walking, WhoHasStoodBeforeAWallDoesNotWalkThroughIt) {
    TestStreet street;
    const Entity wall = street.Node({0, 0, 0}), away = street.Node({8, 0, -1});
    street.Join(wall, away);
    const Entity walker = street.Person(wall, away);
    street.Entities.Edit<LocalTransform>(walker).Rotation = LookRotation(Vec3(-0.3f, 0, 1));
    street.Entities.Switch<InViewOfCameraTag>(walker, true);  // elsewhere people turn at once
    float farthest = 0;
    street.RunUntil(4, [&] { return farthest = std::max(farthest, street.Position(walker).z), false; });
    EXPECT_LT(farthest, 0.25f);
    EXPECT_GT(street.Position(walker).x, 3);
}

TEST(Walking, PeopleLingerForTheNodesTimeOrNotAtAll) {
    for (const bool hasTimes : {true, false}) {
        Row street(Type::Idle);
        if (hasTimes) street.Entities.Add(street.Middle, NodeIdleComponent{5, 6});
        street.Run(7.5);
        EXPECT_EQ(street.State(street.Walker) == Idle, hasTimes);
        EXPECT_TRUE(street.RunUntil(6, [&] { return street.Position(street.Walker).x > 8; }));
    }
}

// On a pavement 3 m wide, on which a player stands, too.
TEST(Walking, PeoplePassEachOtherAndWhoeverStandsInTheirWay) {
    TestStreet street;
    const Entity west = street.Node({0, 0, 0}), east = street.Node({20, 0, 0});
    street.Join(west, east);
    street.Widen({west, east}, 1.5f);
    const Entity player =
        street.Entities.Create(LocalTransform{{14, 0, 0}}, NpcTypeComponent{NpcType::Player}, CircleColliderComponent{0.3f});
    const Entity one = street.Person(west, east), other = street.Person(east, west);
    for (const Entity person : {one, other}) street.Entities.Switch<InViewOfCameraTag>(person, true);
    float nearest = INFINITY;
    street.RunUntil(15, [&] {
        for (const auto& [a, b] : {std::pair(one, other), {one, player}, {other, player}})
            nearest = std::min(nearest, Distance(street.Position(a), street.Position(b)));
        EXPECT_LT(std::abs(street.Position(one).z), 1.5f);
        return street.Position(one).x > 18.5f;
    });
    EXPECT_GT(street.Position(one).x, 18.5f);
    EXPECT_LT(street.Position(other).x, 3);
    EXPECT_GT(nearest, 0.5f);
}

TEST(Walking, PeopleMakeWayForARunnerAheadAndBehind) {
    for (const float side : {1.0f, -1.0f}) {
        TestStreet street;
        const Entity west = street.Node({0, 0, 0}), east = street.Node({40, 0, 0});
        street.Join(west, east);
        street.Widen({west, east}, 1.5f);
        const Entity walker = street.Person(west, east);
        street.Entities.Switch<InViewOfCameraTag>(walker, true);
        street.Run(4);
        const Entity player = street.Entities.Create(LocalTransform{street.Position(walker) + Right * (side * 15)},
                                                     LocalToWorld(), VelocityComponent{{side * -6, 0, 0}},
                                                     NpcTypeComponent{NpcType::Player}, CircleColliderComponent{0.3f});
        float nearest = INFINITY;
        street.RunUntil(4, [&] {
            street.Entities.Edit<LocalTransform>(player).Position.x -= side * 6 / 60.0f;
            nearest = std::min(nearest, Distance(street.Position(player), street.Position(walker)));
            return false;
        });
        EXPECT_GT(nearest, 0.4f) << side;
    }
}

// Who stands is at the origin, and looks to the right. So does the road before whoever waits at a light.
TEST(Walking, WhoeverStandsLetsAPlayerThroughAndStepsBack) {
    const struct {
        std::string_view Name;
        bool Waits, HasHouse;
        float Line;  // on which the player runs past
    } cases[] = {
        {"in a talk", false, false, 0.05f},
        {"in a talk before a house", false, true, 0.05f},
        {"at a red light", true, false, 0.05f},
        {"at a red light, with the player behind", true, false, -0.05f},
    };
    for (const auto& [name, waits, hasHouse, line] : cases) {
        SCOPED_TRACE(name);
        Stage stage;
        SceneObject& house = stage.Create("House");
        house.SetPosition({-0.9f, 0, 0});
        house.Add<BoxCollider>().SetSize({1, 4, 4});
        house.SetActive(hasHouse);
        TestStreet street;
        const Entity person = street.Person(street.Node(Zero), street.Node({9, 0, 0}));
        if (waits) {
            street.Entities.Edit<DestinationComponent>(person).DestinationLightEntity =
                street.Entities.Create(LightHandlerComponent{.State = LightState::Red});
            StateExtensions::TryToSetNextState(street.Entities.Edit<NextStateComponent>(person), WaitForGreenLight);
        } else {
            CommandBuffer commands(street.Entities);
            PedestrianInitUtils::InitTalkState(commands, person, /*stopTime=*/0);
            commands.Play();
        }
        street.Entities.Switch<InViewOfCameraTag>(person, true);
        const Entity player =
            street.Entities.Create(LocalTransform{{line, 0, -5}}, LocalToWorld(), VelocityComponent{{0, 0, 3}},
                                   NpcTypeComponent{NpcType::Player}, CircleColliderComponent{0.3f});
        float nearest = INFINITY, back = 0, ahead = 0, glides = 0;
        Vec3 before = street.Position(person);
        street.RunUntil(5, [&] {
            street.Entities.Edit<LocalTransform>(player).Position.z += 3 / 60.0f;
            const Vec3 place = street.Position(person);
            const AnimationState step = place.x < before.x ? AnimationState::WalkingBack : AnimationState::Walking;
            if (street.Entities.Get<PaceComponent>(person).Step != step) glides += Distance(place, before);
            before = place;
            nearest = std::min(nearest, Distance(street.Position(player), place));
            back = std::min(back, place.x), ahead = std::max(ahead, place.x);
            return false;
        });
        EXPECT_GT(nearest, 0.5);
        EXPECT_LT(glides, 0.1) << "without a step to that side";
        EXPECT_TRUE(!hasHouse || back > -0.15f) << "the wall";
        EXPECT_TRUE(!waits || ahead < 0.3f) << "the road";
        EXPECT_LT(Length(street.Position(person)), 0.1) << "it steps back";
    }
}

TEST(Walking, AHouseTakesPeopleIn) {
    Row street(Type::House);
    street.Run(4);
    EXPECT_FALSE(street.Entities.Exists(street.Walker));
}

TEST(Walking, ANodeWhoseFeatureIsOffIsAnOrdinaryOne) {
    const TestStreet::Change switchedOff = [](auto& on, auto&) {
        on.benchSystemSupport = on.trafficParkingSupport = on.trafficPublicSupport = false;
    };
    const TestStreet::Change withoutSkin = [](auto&, auto& people) { people.pedestrianSkinType = NpcSkinType::NoSkin; };
    for (const TestStreet::Change& change : {switchedOff, withoutSkin}) {
        for (const Type type : {Type::Sit, Type::CarParking, Type::TrafficPublicStopStation, Type::TrafficPublicEntry}) {
            Row street(type, change);
            street.Run(4);
            EXPECT_EQ(street.Aim(street.Walker), street.Last) << static_cast<int>(type);
        }
    }
}

TEST(Walking, PeopleTurnBackFromANodeThatWasUnloaded) {
    Row street(Type::Default);
    street.Entities.Destroy(street.Middle);
    street.Run(4);
    EXPECT_EQ(street.Aim(street.Walker), street.First);
}

TEST(Walking, ASequenceIsFollowedWhateverIsJoined) {
    Row street(Type::Default);
    const Entity aside = street.Node({5, 0, 5});
    street.Entities.Add<CustomReachTargetTag>(street.Walker);
    for (const Entity node : {aside, street.First})
        street.Entities.AddBuffer<NodeSequenceElement>(street.Walker).Add({.Entity = node});
    for (const Entity node : {aside, street.First, street.Middle})
        EXPECT_TRUE(street.RunUntil(8, [&] { return street.Aim(street.Walker) == node; }));
}

TEST(Walking, TheNextNodeGoesByWeightAndIsNeitherFullNorBehind) {
    TestStreet street;
    const Entity here = street.Node(Zero), light = street.Node(Right), heavy = street.Node(Forward), full = street.Node(-Right),
                 behind = street.Node(-Forward);
    street.Entities.Edit<NodeSettingsComponent>(heavy).Weight = 3;
    street.Entities.Set(full, NodeCapacityComponent{1, 0});
    for (const Entity node : {light, heavy, full, behind}) street.Lead(here, node);

    std::map<Entity, int> chosen;
    RandomGenerator seeds(1);
    for (int i = 0; i < 1000; ++i) {
        ++chosen[PedestrianNodeEntityUtils::GetRandomDestinationEntity(
            street.Entities, street.Entities.Get<NodeConnectionDataElement>(here), seeds.NextUInt(), 6, behind)];
    }
    EXPECT_NEAR(chosen[heavy], 750, 80);
    EXPECT_NEAR(chosen[light], 250, 80);
    EXPECT_LT(chosen[full] + chosen[behind], 20);
}

TEST(Walking, SeedsAreTheSameOnBothSidesOfTheOrigin) {
    EXPECT_EQ(GetSeed(20.4f, 7, {10.5f, 0, 20.25f}), 3501164819u);
    EXPECT_EQ(GetSeed(20.4f, 7, {10.5f, 0, -20.25f}), 793802490u);
}

TEST(States, AFrightIsLaidOverTheWalkAndTakenOffAgain) {
    Row street(Type::Default);
    const auto speed = [&] { return street.Entities.Get<PedestrianMovementSettings>(street.Walker).CurrentMovementSpeed; };
    StateExtensions::TryToSetNextState(street.Entities.Edit<NextStateComponent>(street.Walker), ScaryRunning);
    street.Run(0.1f);
    EXPECT_EQ(street.State(street.Walker), MovingToNextTargetPoint);
    EXPECT_NEAR(speed(), 3, 0.2);

    street.Entities.Set(street.Walker,
                        NextStateComponent{.NextActionState = MovingToNextTargetPoint, .RemoveState = ScaryRunning});
    street.Run(0.1f);
    EXPECT_NEAR(speed(), 1.4, 0.1);
}

TEST(States, TwoRequestsWaitAndOnlyForcePassesARestriction) {
    using StateExtensions::TryToSetNextState;
    CommonStateData table = PedestrianStateAuthoring().CreateConfigBlob();
    table.States.push_back({WaitForGreenLight, /*NextStates=*/CrossingTheRoad});
    StateComponent now{.ActionState = MovingToNextTargetPoint};
    NextStateComponent next;

    EXPECT_TRUE(TryToSetNextState(next, WaitForGreenLight));
    EXPECT_FALSE(TryToSetNextState(next, WaitForGreenLight));
    EXPECT_TRUE(TryToSetNextState(next, Idle));
    EXPECT_FALSE(TryToSetNextState(next, Talking));
    ApplyNextState(table, now, next);
    ApplyNextState(table, now, next);  // the second one may not follow the first
    EXPECT_EQ(now.ActionState, WaitForGreenLight);
    EXPECT_EQ(now.MovementState, MovementState::Idle);

    EXPECT_FALSE(TryToSetNextState(next, Idle));
    EXPECT_TRUE(TryToSetNextState(next, Idle, /*force=*/true));
    ApplyNextState(table, now, next);
    EXPECT_EQ(now.ActionState, Idle);

    TryToSetNextState(next, Reset);
    EXPECT_TRUE(ApplyNextState(table, now, next));
    EXPECT_EQ(now.ActionState, Idle);
}

TEST(PeopleByPlace, AreObstaclesUnlessTrafficSaysOtherwise) {
    Row street(Type::Default);
    const Entity player = street.Entities.Create(NpcTypeComponent{NpcType::Player}, LocalTransform{{1, 30, 1}});
    const auto obstacles = [&] {
        street.Run(0.01f);
        std::set<Entity> found;
        street.Entities.Single<NpcHashMap>().NpcMultiHashMap->Near(Zero, 10, [&](const NpcHashEntityComponent& npc) {
            if (npc.IsObstacle) found.insert(npc.Entity);
            return false;
        });
        return found;
    };
    EXPECT_EQ(obstacles(), (std::set{street.Walker, player}));
    street.Config<TrafficNpcObstacleConfigReference>(TrafficNpcObstacleConfig{.ObstacleActionStates = BitsOf(CrossingTheRoad)});
    EXPECT_EQ(obstacles(), std::set{player});
}

}  // namespace
}  // namespace city
