#include "city/core/CullComponents.h"
#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"
#include "city/pedestrians/StateExtensions.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Talks, OneIsFrightenedAwayAndTheOthersWalkOnTogether) {
    TestStreet street;
    const Entity west = street.Node(Zero), east = street.Node({50, 0, 0});
    street.Join(west, east);
    std::vector<Entity> group;
    CommandBuffer commands(street.Entities);
    for (int i = 0; i < 3; ++i) {
        group.push_back(street.Person(west, east));
        PedestrianInitUtils::InitTalkState(commands, group.back(), /*stopTime=*/20);
    }
    commands.Play();
    const auto walking = [&] {
        return std::ranges::count_if(group, [&](Entity person) { return street.Position(person).x > 0.5f; });
    };

    street.Run(8);
    EXPECT_EQ(walking(), 0);
    StateExtensions::TryToSetNextState(street.Entities.Edit<NextStateComponent>(group[0]), ActionState::ScaryRunning);
    street.Run(1);
    EXPECT_GT(street.Position(group[0]).x, 2);
    street.Run(10.9f);
    EXPECT_EQ(walking(), 1);
    street.Run(1);
    EXPECT_EQ(walking(), 3);
}

TEST(Talks, PassersByWalkRoundTheWholeGroup) {
    for (const float side : {-0.8f, 0.8f}) {
        TestStreet street;
        const Entity west = street.Node({0, 0, 0}), east = street.Node({20, 0, 0});
        street.Join(west, east);
        street.Widen({west, east}, 0.6f);
        const Vec3 center{10, 0, side};
        CommandBuffer commands(street.Entities);
        for (int member = 0; member < 4; ++member) {
            PedestrianInitUtils::InitTalkState(
                commands, street.Person(west, east), /*stopTime=*/0,
                TalkPeopleSpawnHelper::GetSpawnPosition(street.Entities, member, 45, center, /*seed=*/7));
        }
        commands.Play();
        const Entity walker = street.Person(west, east);
        street.Entities.Switch<InViewOfCameraTag>(walker, true);
        float nearest = INFINITY;
        EXPECT_TRUE(street.RunUntil(18, [&] {
            nearest = std::min(nearest, Distance(street.Position(walker), center));
            return street.Position(walker).x > 15;
        }));
        EXPECT_GT(nearest, 0.9) << side;
    }
}

struct TalkArea : TestStreet {
    explicit TalkArea(const TalkAreaSettingsComponent& talk = {}) {
        Config<PedestrianSpawnSettingsReference>(PedestrianSpawnSettings());
        Entities.Add(Area, ComponentSet::Of<NodeTalkAreaTag, CustomSpawnerTag, NodeAreaSpawnedTag, NodeAreaSpawnRequestedTag,
                                            CullStateComponent, InPermittedRangeTag, CulledEventTag>());
        Entities.Add(Area, SpawnAreaComponent{.AreaSize = 2, .MinSpawnCount = 2, .MaxSpawnCount = 2});
        Entities.Add(Area, talk);
        Entities.Switch<NodeAreaSpawnedTag>(Area, false);
        Entities.Switch<NodeAreaSpawnRequestedTag>(Area, false);
        SetNear(false);
        World.FindSystem<PedestrianEntitySpawnerSystem>()->Launch();
    }
    void SetNear(bool isNear) {
        Entities.Switch<InPermittedRangeTag>(Area, isNear);
        Entities.Switch<CulledEventTag>(Area, !isNear);
    }
    std::vector<Entity> People() { return Query<On<PedestrianMovementSettings>>(Entities).Snapshot(); }

    const Entity Area = Node({100, 0, 100}, PedestrianNodeType::TalkArea);
};

TEST(TalkAreas, FillWhenSomebodyComesNearAndAgainAfterTheyWereCulled) {
    TalkArea street({.UnlimitedTalkTime = true});
    street.Run(1);
    EXPECT_TRUE(street.People().empty());

    street.SetNear(true);
    street.Run(60);
    const size_t talkers = street.People().size();
    EXPECT_TRUE(talkers >= 4 && talkers <= 8) << talkers;
    for (const Entity person : street.People()) {
        EXPECT_EQ(street.State(person), ActionState::Talking);
        EXPECT_LT(Distance(street.Position(person), street.Position(street.Area)), 2 * std::sqrt(2.0f) + 1);
    }
    street.SetNear(false);
    street.Run(0.1f);
    street.SetNear(true);
    street.Run(0.1f);
    EXPECT_GE(street.People().size(), talkers + 4);
}

TEST(TalkAreas, WhoseNodeLeadsNowherePeopleStayNearIt) {
    TalkArea street({.MinTalkTime = 1, .MaxTalkTime = 2});
    street.SetNear(true);
    street.Run(30);
    ASSERT_FALSE(street.People().empty());
    for (const Entity person : street.People()) {
        EXPECT_NE(street.State(person), ActionState::Talking);
        EXPECT_FALSE(street.Entities.Has<TalkAreaComponent>(person));
        EXPECT_LT(Distance(street.Position(person), street.Position(street.Area)), 5);
    }
}

}  // namespace
}  // namespace city
