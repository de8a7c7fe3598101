#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {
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

const TestStreet::Change withoutAvoidance = [](auto& on, auto&) { on.navigationSupport = false; };

TEST(Avoidance, PeopleWalkRoundAParkedCarAndStraightOnceItHasGone) {
    for (const float height : {0.0f, 12.0f})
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

TEST(Avoidance, CarsThatStandCloseAreOneObstacle) {
    Way way;
    way.Car({-1, 0, 10}, Across);
    way.Car({3.4f, 0, 10}, Across);
    way.Car({-5.4f, 0, 10}, Across);
    const Way::Walk walk = way.Send();
    EXPECT_TRUE(walk.Arrived);
    EXPECT_FALSE(walk.Touched);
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
    auto& area = way.Entities.Edit<NodeSettingsComponent>(way.To);
    area.HasMovementRandomOffset = true;
    area.MaxPathWidth = 5;
    way.Car(way.Position(way.To));
    const Entity person = way.Person(way.From, way.To);
    way.Run(9);
    const Vec3 aside = glm::abs(way.Entities.Get<DestinationComponent>(person).Value - way.Position(way.To));
    EXPECT_EQ(way.Aim(person), way.To);
    EXPECT_TRUE(aside.x > 1.3f || aside.z > 2.3f);
}

TEST(Contacts, WhoWalksIntoACarIsHeldAndWhoIsUnderOneIsPushed) {
    Way way(0, withoutAvoidance);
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
    EXPECT_FALSE(contact().HasCollision());
}

TEST(Antistuck, WhoIsTouchedStepsAwayAndWalksOn) {
    const struct {
        float Height, CarAhead, Steps;  // the last: where it leads, along the way
    } cases[] = {{0, 1.2f, -1}, {12, 1.2f, -1}, {0, 0, 1}};
    for (const auto& [height, carAhead, steps] : cases) {
        Way way(height, withoutAvoidance);
        const Entity person = way.Person(way.From, way.To);
        way.Run(0.1f);
        const Vec3 start = way.Position(person);
        way.Entities.Edit<PedestrianMovementSettings>(person).CurrentMovementSpeed = 0;
        const Entity car = way.Car(start + Forward * carAhead, Across);
        way.Run(0.05f);
        ASSERT_TRUE(way.Entities.Has<AntistuckDestinationComponent>(person));

        EXPECT_TRUE(way.RunUntil(2, [&] { return !way.Entities.Has<AntistuckDestinationComponent>(person); }));
        EXPECT_NEAR(way.Position(person).z - start.z, 1.1 * steps, 0.1);
        way.Entities.Destroy(car);
        EXPECT_TRUE(way.RunUntil(18, [&] { return way.Aim(person) == way.From; }));
    }
}

TEST(Antistuck, LeavesAloneWhomSomethingElseMoves) {
    Way way;
    const Entity person = way.Person(way.From, way.To);
    way.Entities.Add<CustomMovementTag>(person);
    way.Car(Zero);
    way.Run(1);
    EXPECT_TRUE(way.Entities.Has<CustomMovementTag>(person));
    EXPECT_EQ(way.Position(person), Zero);
}

}  // namespace
}  // namespace city
