#include "city/core/CullComponents.h"
#include "city/pedestrians/AntistuckUtils.h"
#include "city/pedestrians/PedestrianInteractUtils.h"
#include "city/vehicles/NavMeshObstacleAuthoring.h"
#include "engine/navigation/Components.h"
#include "engine/navigation/NavMesh.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/Components.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {

struct NavMeshObstacleLoader;

namespace {

const Quat Across = AngleAxis(90, Up);

// Two nodes, 20 m apart.
struct Way : TestStreet {
    explicit Way(float height = 0, const Change& change = {})
        : TestStreet(change), From(Node({0, height, 0})), To(Node({0, height, 20})) {
        Join(From, To);
    }

    struct Walk {
        bool Arrived = false, Touched = false;
        float Aside = 0;  // the most
    };
    Walk Send() {
        const Entity person = Person(From, To);
        Walk walk;
        walk.Arrived = RunUntil(30, [&] {
            walk.Touched |= Entities.IsOn<HasCollisionTag>(person);
            walk.Aside = std::max(walk.Aside, std::abs(Position(person).x));
            return Distance(Position(person), Position(To)) < 1;
        });
        Entities.Destroy(person);
        return walk;
    }

    const Entity From, To;
};

// Nobody walks round a car, and none is deadly.
const TestStreet::Change harmless = [](auto& on, auto&) { on.navigationSupport = on.healthSystemSupport = false; };

TEST(Avoidance, PeopleWalkRoundAParkedCarAndStraightOnceItHasGone) {
    for (const float height : {0.0f, 12.0f}) {
        for (const float turn : {90.0f, 0.0f, 35.0f, 120.0f}) {
            SCOPED_TRACE(testing::Message() << height << " m, " << turn << " degrees");
            Way way(height);
            const Entity car = way.Car({0.2f, height, 10}, AngleAxis(turn, Up));
            const Way::Walk round = way.Send();
            EXPECT_TRUE(round.Arrived);
            EXPECT_FALSE(round.Touched);

            way.Entities.Destroy(car);
            EXPECT_LT(way.Send().Aside, 0.01);
        }
    }
}

TEST(Avoidance, CarsThatStandCloseAreOneObstacle) {
    Way way;
    way.Car({-1, 0, 10}, Across);
    way.Car({3.4f, 0, 10}, Across);
    way.Car({-5.4f, 0, 10}, Across);
    const Way::Walk walk = way.Send();
    EXPECT_TRUE(walk.Arrived);
    EXPECT_FALSE(walk.Touched);
}

// A player may leave his car on the pavement, close to a house.
TEST(Avoidance, PeopleWalkRoundACarOnTheSideWithoutAWall) {
    // Between the second car and its wall there is room, but not for shoulders.
    for (const auto& [wall, place] : {std::pair(1.4f, 0.1f), {2.15f, -0.3f}}) {
        for (const float side : {-1.0f, 1.0f}) {
            for (const float turn : {0.0f, 20.0f, 160.0f}) {
                SCOPED_TRACE(testing::Message() << "wall " << wall * side << ", " << turn << " degrees");
                Way way;
                const BodyCollider house{.Shape = PhysicsShape::Box({4, 10, 60}), .Filter = {CollisionCategories::Ground}};
                const Vec3 middle((wall + 2) * side, 5, 10);
                way.Entities.Create(LocalTransform{middle}, LocalToWorld{middle}, house, PhysicsWorldIndex());
                way.Car({place * side, 0, 10}, AngleAxis(turn, Up));
                const Entity person = way.Person(way.From, way.To);
                EXPECT_TRUE(way.RunUntil(30, [&] {
                    EXPECT_LT(way.Position(person).x * side, wall - 0.25f);
                    return Distance(way.Position(person), way.Position(way.To)) < 1 || testing::Test::HasFailure();
                }));
            }
        }
    }
}

// One that stands on the road because of them would wait for ever.
TEST(Avoidance, NobodyGoesRoundACarIntoTheNextOne) {
    for (const float side : {-1.0f, 1.0f}) {
        SCOPED_TRACE(side);
        Way way;
        way.Config<ObstacleAvoidanceSettingsReference>(
            ObstacleAvoidanceSettingsData{.ObstacleAvoidanceMethod = ObstacleAvoidanceMethod::Simple});
        way.Car({-0.4f * side, 0, 10}, Across);
        way.Car({3.2f * side, 0, 13}, Identity);
        const Way::Walk walk = way.Send();
        EXPECT_TRUE(walk.Arrived);
        EXPECT_FALSE(walk.Touched);
    }
}

TEST(Avoidance, WhoIsOnTheWayRoundACarMindsOneThatStopsThere) {
    Way way;
    way.Car({0.5f, 0, 10}, Across);
    const Entity person = way.Person(way.From, way.To);
    ASSERT_TRUE(way.RunUntil(9, [&] { return way.Position(person).z > 6; }));
    way.Car({-3, 0, 12});
    EXPECT_TRUE(way.RunUntil(30, [&] {
        EXPECT_FALSE(way.Entities.IsOn<HasCollisionTag>(person));
        return way.Position(person).z > 18 || testing::Test::HasFailure();
    }));
}

TEST(Avoidance, PeopleTurnBackFromACarOnARamp) {
    Way way;
    way.Car({0, 0, 10}, FromEuler({10, 0, 0}));
    const Entity person = way.Person(way.From, way.To);
    EXPECT_TRUE(way.RunUntil(3, [&] { return way.Aim(person) == way.From; }));
}

TEST(Avoidance, AnAimUnderACarMovesToAFreePointOfItsNode) {
    Way way;
    way.Config<ObstacleAvoidanceSettingsReference>(ObstacleAvoidanceSettingsData{.CheckTargetAvailability = true});
    way.Widen({way.To}, 5);
    way.Car(way.Position(way.To));
    const Entity person = way.Person(way.From, way.To);
    way.Run(9);
    const Vec3 aside = glm::abs(way.Entities.Get<DestinationComponent>(person).Value - way.Position(way.To));
    EXPECT_EQ(way.Aim(person), way.To);
    EXPECT_TRUE(aside.x > 1.3f || aside.z > 2.3f);
}

// They would walk round and round it, and its driver would wait for them.
TEST(Avoidance, PeopleGoOnPastACarThatStandsOnTheirNodeOrCloseToIt) {
    for (const bool hasWall : {false, true}) {
        for (const auto& [aside, turn] : {std::pair(0.3f, 0.0f), {0.3f, 45}, {0.3f, 90}, {1.2f, 0}, {2.2f, 90}}) {
            SCOPED_TRACE(testing::Message() << aside << " m aside, " << turn << " degrees, wall " << hasWall);
            Way way;
            const Entity next = way.Node({0, 0, 40});
            way.Join(way.To, next);
            way.Car({aside, 0, 20.5f}, AngleAxis(turn, Up));
            if (hasWall) {
                const Vec3 middle(-4.5f, 5, 20);
                const BodyCollider house{.Shape = PhysicsShape::Box({4, 10, 60}), .Filter = {CollisionCategories::Ground}};
                way.Entities.Create(LocalTransform{middle}, LocalToWorld{middle}, house, PhysicsWorldIndex());
            }
            const Entity person = way.Person(way.From, way.To);
            EXPECT_TRUE(way.RunUntil(40, [&] { return way.Position(person).z > 35; }));
        }
    }
}

// They would turn in its wall.
TEST(Avoidance, NobodySqueezesBetweenAHouseAndACarOnTheirNode) {
    Way way;
    way.Join(way.To, way.Node({0, 0, 40}));
    way.Car({0.3f, 0, 20.5f}, AngleAxis(12, Up));
    const Vec3 middle(-4.1f, 5, 20);
    const BodyCollider house{.Shape = PhysicsShape::Box({4, 10, 60}), .Filter = {CollisionCategories::Ground}};
    way.Entities.Create(LocalTransform{middle}, LocalToWorld{middle}, house, PhysicsWorldIndex());
    const Entity person = way.Person(way.From, way.To);
    EXPECT_TRUE(way.RunUntil(40, [&] {
        EXPECT_GT(way.Position(person).x, -1.5f);
        return way.Position(person).z > 35 || testing::Test::HasFailure();
    }));
}

TEST(Avoidance, PeopleTurnBackFromALongWayRoundToANearAim) {
    TestStreet street;
    const Entity from = street.Node(Zero), to = street.Node({0, 0, 5});
    street.Join(from, to);
    const Entity lorry = street.Car({0, 0, 2.5f}, Across);
    street.Entities.Edit<BoundsComponent>(lorry).Size.z = 16;
    const Entity person = street.Person(from, to);
    EXPECT_TRUE(street.RunUntil(3, [&] { return street.Aim(person) == from; }));
    EXPECT_LT(std::abs(street.Position(person).x), 2);
}

TEST(Avoidance, PeopleTurnBackFromADoorUnderACar) {
    Way way;
    way.Entities.Edit<NodeSettingsComponent>(way.To).NodeType = PedestrianNodeType::House;
    way.Car({0, 0, 19});
    const Entity person = way.Person(way.From, way.To);
    EXPECT_TRUE(way.RunUntil(20, [&] { return way.Aim(person) == way.From; }));
}

// A player leaves his car at a house's corner.
TEST(Avoidance, PeopleGoRoundACarAtACornerAndNotThroughTheHouse) {
    const std::pair<Vec3, float> cars[] = {{{0.5f, 0, -0.5f}, 45}, {{-0.5f, 0, -0.5f}, 110}, {{0, 0, 0}, 0}};
    for (const auto& [place, turn] : cars) {
        for (const bool isBack : {false, true}) {
            SCOPED_TRACE(testing::Message() << place.x << ", " << place.z << ", " << turn << " degrees, back " << isBack);
            TestStreet street;
            std::array nodes{street.Node({0, 0, -16}), street.Node({0, 0, -2}), street.Node({2, 0, 0}),
                             street.Node({16, 0, 0})};
            for (size_t i = 1; i < nodes.size(); ++i) street.Join(nodes[i - 1], nodes[i]);
            const Vec3 middle(11.7f, 5, -11.7f);
            const BodyCollider house{.Shape = PhysicsShape::Box({20, 10, 20}), .Filter = {CollisionCategories::Ground}};
            street.Entities.Create(LocalTransform{middle}, LocalToWorld{middle}, house, PhysicsWorldIndex());
            street.Car(place, AngleAxis(turn, Up));
            if (isBack) std::ranges::reverse(nodes);
            const Entity person = street.Person(nodes[0], nodes[1]);
            EXPECT_TRUE(street.RunUntil(40, [&] {
                const Vec3 at = street.Position(person);
                EXPECT_FALSE(at.x > 1.7f && at.z < -1.7f) << "in the house";
                return Distance(at, street.Position(nodes[3])) < 4;
            }));
        }
    }
}

// The same way for people who plan their paths, on a mesh that has all its holes after `Settle`.
struct PlannedWay : Way {
    explicit PlannedWay(NpcNavigationType type = NpcNavigationType::Temp, float height = 0)
        : Way(height,
              [=](auto&, auto& people) {
                  people.obstacleAvoidanceType = ObstacleAvoidanceType::CalcNavPath;
                  people.pedestrianNavigationType = type;
              }),
          Mesh({.Shapes = {{PhysicsShape::Plane({Up * height})}}}, {.TileSize = 16}) {
        Config<TrafficNavMeshLoaderConfigReference>(TrafficNavMeshLoaderConfig());
        World.CreateSystem<NavMeshObstacleLoader>();
        EXPECT_TRUE(Mesh.Cover({{-15, 0, -15}, {15, 0, 31}}));
    }

    Entity CarInView(const Vec3& position, const Quat& rotation = Across, float length = 4) {
        const Entity car = Car(position, rotation);
        Entities.Add(car, NavMeshObstacleData{{Up * 0.7f, {2, 1.4f, length}, /*Carve=*/true, 0.1f, 0.5f, true}});
        Entities.Add<NavMeshObstacleLoadTag>(car);
        Entities.Switch<InViewOfCameraTag>(car, true);
        return car;
    }
    void Settle(float seconds = 3) { Run(seconds), Mesh.Build(); }

    NavMesh Mesh;
};

constexpr NpcNavigationType NavigationTypes[] = {NpcNavigationType::Temp, NpcNavigationType::Persist};

TEST(PlannedPaths, LeadRoundAParkedCarAndStraightOnceItHasGone) {
    for (const NpcNavigationType type : NavigationTypes) {
        for (const auto& [height, turn] : {std::pair{0.0f, 90.0f}, {0, 0}, {12, 35}, {0, 120}}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(type) << ", " << height << " m, " << turn << " degrees");
            PlannedWay way(type, height);
            const Entity car = way.CarInView({0.2f, height, 10}, AngleAxis(turn, Up));
            way.Settle();
            const Way::Walk round = way.Send();
            EXPECT_TRUE(round.Arrived);
            EXPECT_FALSE(round.Touched);
            EXPECT_LT(round.Aside, 3.5);

            way.Entities.Edit<LocalTransform>(car).Position.x = 10;
            way.Settle(0.1f);
            EXPECT_LT(way.Send().Aside, 0.01);
        }
    }
}

TEST(PlannedPaths, WhoIsPressedAgainstACarOrFindsNoMeshGetsAwayAndPlansAgain) {
    for (const NpcNavigationType type : NavigationTypes) {
        for (const bool hasMesh : {false, true}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(type) << ", " << hasMesh);
            PlannedWay way(type);
            way.Settle();
            way.Mesh.SetOn(hasMesh);
            way.CarInView({0, 0, 5});  // its hole is not built yet
            const Entity person = way.Person(way.From, way.To);
            ASSERT_TRUE(way.RunUntil(6, [&] { return way.Entities.Has<AntistuckDestinationComponent>(person); }));
            EXPECT_EQ(way.Entities.IsOn<NavPathFailedTag>(person), !hasMesh);

            way.Mesh.SetOn(true);
            way.Mesh.Build();
            EXPECT_TRUE(way.RunUntil(25, [&] { return Distance(way.Position(person), way.Position(way.To)) < 1.1; }));
        }
    }
}

TEST(PlannedPaths, EveryLegIsPlannedAlsoWhenTheLastOneWasShort) {
    PlannedWay way(NpcNavigationType::Persist);
    way.Settle();
    const Entity corner = way.Node({0, 0, 1.2f});
    way.Lead(corner, way.To);
    const Entity person = way.Person(way.From, corner);
    ASSERT_TRUE(way.RunUntil(2, [&] { return way.Aim(person) == way.To; }));
    EXPECT_TRUE(way.RunUntil(2, [&] {
        const auto& agent = way.Entities.Get<NavAgentComponent>(person);
        return agent.HasPath && agent.PathEndPosition.z > 19;
    }));
}

TEST(PlannedPaths, PeopleTurnBackFromALongWayRoundToANearAim) {
    PlannedWay way;
    way.Config<NavAgentConfigReference>(NavAgentConfig{.MaxDistanceToObstacleSQ = 9, .RevertSteeringTargetDistance = 8});
    way.CarInView({0, 0, 17.5f}, Across, 20);
    way.Settle();
    const Entity person = way.Person(way.From, way.To);
    EXPECT_TRUE(way.RunUntil(13, [&] { return way.Aim(person) == way.From; }));
    EXPECT_LT(way.Position(person).z, 15);
}

TEST(PlannedPaths, ACarHasItsHoleOnlyInViewAndAtMostEveryTwoSeconds) {
    PlannedWay way;
    const Entity car = way.CarInView(Zero, Identity);
    const auto hasHoleAfter = [&](bool isInView, float seconds) {
        way.Entities.Switch<InViewOfCameraTag>(car, isInView);
        way.Settle(seconds);
        return !Navigation::NearestPoint(Zero, 1.4f);
    };
    way.Entities.Switch<InPermittedRangeTag>(car, false);  // about to come into view
    EXPECT_FALSE(hasHoleAfter(false, 3));
    EXPECT_TRUE(hasHoleAfter(true, 0.6f));
    EXPECT_FALSE(hasHoleAfter(false, 0.1f));
    EXPECT_FALSE(hasHoleAfter(true, 1.2f));
    EXPECT_TRUE(hasHoleAfter(true, 0.8f));

    way.Config<TrafficNavMeshLoaderConfigReference>(TrafficNavMeshLoaderConfig{.LoadOnlyInView = false});
    EXPECT_TRUE(hasHoleAfter(false, 1));
    way.Entities.Destroy(car);
    way.Settle(0.1f);
    EXPECT_TRUE(Navigation::NearestPoint(Zero, 0.1f));
}

TEST(Contacts, WhoWalksIntoACarIsHeldAndWhoIsUnderOneIsPushed) {
    Way way(0, harmless);
    way.Config<AntistuckConfigReference>(AntistuckConfig{.AntistuckEnabled = false});
    const Entity car = way.Car({0, 0, 3}, Across), person = way.Person(way.From, way.To);
    const auto contact = [&] { return way.Entities.Get<CollisionComponent>(person); };

    ASSERT_TRUE(way.RunUntil(3, [&] { return way.Entities.IsOn<HasCollisionTag>(person); }));
    EXPECT_NEAR(way.Position(person).z, 1.7, 0.05);
    EXPECT_EQ(contact().Force, Zero);

    way.Entities.Edit<LocalTransform>(car).Position.z = 2;
    way.Run(0.5f);
    EXPECT_NEAR(Distance(contact().Force, {2, 0, 0}), 0, 1e-5);
    EXPECT_NEAR(contact().CollideTime(), 0.5, 0.02);

    way.Entities.Edit<LocalTransform>(car).Position.y = 2;  // on a bridge
    way.Run(0.05f);
    EXPECT_FALSE(way.Entities.IsOn<HasCollisionTag>(person));
    EXPECT_EQ(contact().FirstCollisionTime, 0);
}

TEST(Antistuck, WhoIsTouchedStepsAwayAndWalksOn) {
    const struct {
        float Height, CarAhead, Steps;  // the last: where it leads, along the way
    } cases[] = {{0, 1.2f, -1}, {12, 1.2f, -1}, {0, 0, 1}};
    for (const auto& [height, carAhead, steps] : cases) {
        Way way(height, harmless);
        const Entity person = way.Person(way.From, way.To);
        way.Run(0.1f);
        const Vec3 start = way.Position(person);
        way.Entities.Edit<PedestrianMovementSettings>(person).CurrentMovementSpeed = 0;
        const Entity car = way.Car(start + Forward * carAhead, Across);
        way.Run(0.3f);
        ASSERT_TRUE(way.Entities.Has<AntistuckDestinationComponent>(person));

        EXPECT_TRUE(way.RunUntil(2, [&] { return !way.Entities.Has<AntistuckDestinationComponent>(person); }));
        EXPECT_NEAR(way.Position(person).z - start.z, 1.1 * steps, 0.1);
        way.Entities.Destroy(car);
        EXPECT_TRUE(way.RunUntil(18, [&] { return way.Aim(person) == way.From; }));
    }
}

TEST(Antistuck, WhoIsTakenOverMeanwhileStands) {
    Way way;
    const Entity person = way.Person(way.From, way.To);
    CommandBuffer commands(way.Entities);
    AntistuckUtils::ActivateAntistuck(commands, person);
    commands.Play();
    ASSERT_TRUE(way.RunUntil(2, [&] { return way.Entities.Get<AntistuckDestinationComponent>(person).RotationComplete; }));
    PedestrianInteractUtils::Activate(person);
    const Vec3 place = way.Position(person);
    way.Run(1);
    EXPECT_EQ(way.Position(person), place);
}

TEST(Antistuck, LeavesAloneWhomSomethingElseMoves) {
    Way way(0, harmless);
    const Entity person = way.Person(way.From, way.To);
    way.Entities.Add<CustomMovementTag>(person);
    way.Car(Zero);
    way.Run(1);
    EXPECT_TRUE(way.Entities.Has<CustomMovementTag>(person));
    EXPECT_EQ(way.Position(person), Zero);
}

}  // namespace
}  // namespace city
