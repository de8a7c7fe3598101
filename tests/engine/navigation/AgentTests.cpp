/*
 * Lets agents walk over a navigation mesh on a test square and checks where they go, how they plan
 * and how they avoid each other. Most tests build the surface first, then create agents and give
 * them destinations, and run frames until a condition holds or the time is up. Obstacles that
 * carve change the paths themselves, while others are dodged on the way.
 */
#include "tests/engine/navigation/TestSquare.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

const Vec3 NearEnd{0, 0, -10}, FarEnd{0, 0, 10};

// The base class of the tests has a Run of its own, so without the using declaration the name
// would be ambiguous.
struct NavAgents : testing::Test, TestSquare {
    using TestSquare::Run;

    static Vec3 At(const NavMeshAgent& agent) { return agent.Owner().Position(); }
    // Calls eachFrame before it looks at the distance, so checks also cover the frame of arrival.
    // An agent that is off the mesh reports a distance of 0 and would count as arrived, so set its
    // destination first.
    bool Arrives(
        const NavMeshAgent& agent, const std::function<void()>& eachFrame = [] {}) {
        return RunUntil(15, [&] { return eachFrame(), agent.RemainingDistance() <= agent.stoppingDistance; });
    }
};

TEST_F(NavAgents, WalkRoundWallsFacingAheadAndStopWhereTheyShould) {
    // The wall reaches from x = -4 to x = 6, so the shorter way leads round its left end. That
    // makes about 22 instead of the straight 20.
    Box({1, 1, 0}, {10, 2, 1});
    Surface.Build();
    for (const float stoppingDistance : {0.0f, 2.0f}) {
        NavMeshAgent& agent = Agent(FarEnd);
        agent.stoppingDistance = stoppingDistance;
        ASSERT_TRUE(agent.SetDestination(NearEnd));
        EXPECT_NEAR(agent.RemainingDistance(), 22, 0.5);
        EXPECT_TRUE(Arrives(agent, [&] { EXPECT_LE(Length(agent.Velocity()), agent.speed * 1.001); }));
        // Gives the agent time to brake before its place and velocity are checked.
        Run(0.5f);
        EXPECT_NEAR(Distance(At(agent), NearEnd), stoppingDistance, 0.1);
        EXPECT_EQ(agent.Velocity(), Zero);
        EXPECT_LT(agent.Owner().Forward().z, -0.8);
        DestroyNow(&agent.Owner());
    }
}

TEST_F(NavAgents, StayStoppedWithANewDestination) {
    Surface.Build();
    NavMeshAgent& agent = Agent(NearEnd);
    agent.IsStopped = true;
    agent.SetDestination(FarEnd);
    Run(1);
    EXPECT_NEAR(agent.RemainingDistance(), 20, 0.01);
    agent.IsStopped = false;
    Run(1);
    agent.ResetPath();
    Run(1);
    // It has moved 3.5 from its start at -10, about as far as the one second in between allows.
    // Neither the stop before nor the reset path after adds to that.
    EXPECT_NEAR(At(agent).z, -6.5, 0.2);
}

TEST_F(NavAgents, WaitForTheirMeshAndAreBackOnItWhenSwitchedOn) {
    NavMeshAgent& agent = Agent(NearEnd + Up);
    EXPECT_FALSE(agent.SetDestination(FarEnd));
    // Nothing here calls Build: the mesh comes while frames run. The destination was refused at
    // first, yet the agent goes there as soon as it can.
    ASSERT_TRUE(RunUntil(15, [&] { return Distance(At(agent), FarEnd) < 0.02; }));

    agent.SetEnabled(false);
    EXPECT_FALSE(agent.SetDestination(NearEnd));
    agent.Owner().SetPosition({16, 0.5f, 0});
    agent.SetEnabled(true);
    EXPECT_TRUE(agent.IsOnNavMesh());
    // Switching off forgets the path, and the agent starts again from where its object has been
    // put meanwhile.
    EXPECT_FALSE(agent.HasPath());
    EXPECT_FALSE(agent.Warp({50, 0, 0}));
    EXPECT_TRUE(agent.Warp(NearEnd));

    agent.SetDestination(FarEnd);
    DestroyNow(&Surface.Owner());
    Run(0.1f);
    EXPECT_FALSE(agent.IsOnNavMesh());
    EXPECT_EQ(agent.RemainingDistance(), 0);
}

TEST_F(NavAgents, ThatOnlyPlanFollowTheirObject) {
    Box({1, 1, 0}, {10, 2, 1});
    Surface.Build();
    NavMeshAgent& car = Agent(NearEnd);
    car.updatePosition = false;
    car.SetDestination(FarEnd);
    Run(0.5f);
    EXPECT_EQ(At(car), NearEnd);
    // The target lies beyond the left end of the wall, at x = -4, although the object itself has
    // not moved yet.
    EXPECT_LT(car.SteeringTarget().x, -4);
    EXPECT_TRUE(RunUntil(5, [&] {
        // The test moves the object in steps of 0.2 towards the next corner, and the agent has to
        // notice where it is.
        car.Owner().SetPosition(At(car) + Normalized(car.SteeringTarget() - At(car)) * 0.2f);
        return Distance(At(car), FarEnd) < 0.3;
    }));
    car.Owner().SetPosition(NearEnd);
    EXPECT_NEAR(car.RemainingDistance(), 22, 0.5);
}

TEST_F(NavAgents, GoAsFarAsAGateAndOnWhenItOpens) {
    Surface.Build();
    NavMeshAgent& agent = Agent(NearEnd);
    agent.SetDestination(FarEnd);
    NavMeshObstacle& gate = Obstacle(Zero, {.Size = {40, 2, 1}, .Carve = true});
    Run(6);
    EXPECT_EQ(agent.PathStatus(), NavPathStatus::Partial);
    // The near face of the gate is at -0.5, and the agent keeps some room before it.
    EXPECT_NEAR(At(agent).z, -1, 0.3);
    gate.SetEnabled(false);
    // No new destination is set: the agent still knows the old one and plans again when the gate
    // is gone.
    EXPECT_TRUE(RunUntil(8, [&] { return Distance(At(agent), FarEnd) < 0.02; }));
}

TEST_F(NavAgents, FollowBelowWhatTheyCannotReachUntilItComesDown) {
    Box({0, 0.4f, 10}, {20, 0.8f, 6});
    Surface.Build();
    NavMeshAgent& agent = Agent(NearEnd);
    Vec3 quarry{-8, 0.8f, 10};
    // The comma drops the result and returns false, so this runs for the full 12 seconds. The
    // quarry moves at 1 per second along the top of the box, from x = -8 to x = 4, with a new
    // destination each frame.
    RunUntil(12, [&] { return agent.SetDestination(quarry += Right / 60.0f), false; });
    EXPECT_EQ(agent.PathStatus(), NavPathStatus::Partial);
    EXPECT_NEAR(At(agent).x, quarry.x, 1.5);
    // In 5 seconds z falls from 10 to 5, past the edge of the box at 7. Flat then puts the quarry
    // on the ground, where it can be reached.
    RunUntil(5, [&] { return agent.SetDestination(quarry -= Forward / 60.0f), false; });
    agent.SetDestination(quarry = Flat(quarry));
    EXPECT_TRUE(RunUntil(3, [&] { return Distance(At(agent), quarry) < 0.02; }));
}

TEST_F(NavAgents, TakeTheRoadOnlyWhileItIsCheap) {
    Box({-5, -0.5f, 0}, {20, 1, 8}).Add<NavMeshModifier>().area = NavArea::Road;
    Surface.Build();
    NavMeshAgent& agent = Agent(NearEnd);
    agent.SetDestination(FarEnd);
    EXPECT_NEAR(agent.RemainingDistance(), 20, 0.01);
    agent.SetAreaCost(NavArea::Road, 100);
    // The road covers z from -4 to 4 and ends at x = 5. The new cost has to change a path already
    // set, and the limits leave 0.5 and 0.3 for cutting the edge.
    EXPECT_TRUE(Arrives(agent, [&] { EXPECT_TRUE(std::abs(At(agent).z) > 3.5 || At(agent).x > 4.7); }));
}

TEST_F(NavAgents, PassEachOtherAndTheLessImportantGivesWay) {
    Surface.Build();
    for (const int priority : {50, 60}) {
        NavMeshAgent &one = Agent(NearEnd), &other = Agent(FarEnd);
        other.avoidancePriority = priority;
        one.SetDestination(FarEnd), other.SetDestination(NearEnd);
        float nearest = INFINITY, aside = 0;
        EXPECT_TRUE(Arrives(other, [&] {
            nearest = std::min(nearest, Distance(At(one), At(other)));
            aside = std::max(aside, std::abs(At(one).x));
        }));
        EXPECT_GT(nearest, 0.6);
        // Against a priority of 50 this agent steps aside. Against 60 it keeps within 0.05 of its
        // line, so the higher number is the less important.
        EXPECT_EQ(aside > 0.05, priority == 50);
        DestroyNow(&one.Owner()), DestroyNow(&other.Owner());
    }
}

TEST_F(NavAgents, DodgeABoxThatCutsNoHole) {
    Surface.Build();
    Obstacle({0.3f, 0, 0}, {.Size = {4, 2, 2}});
    NavMeshAgent& agent = Agent(NearEnd);
    agent.SetDestination(FarEnd);
    // The box covers x from -1.7 to 2.3 and z from -1 to 1. Its mesh has no hole, so the path runs
    // straight through, and only dodging keeps the agent out. The check allows it 0.05 inside.
    EXPECT_TRUE(Arrives(agent, [&] { EXPECT_TRUE(std::abs(At(agent).z) > 0.95 || std::abs(At(agent).x - 0.3f) > 1.95); }));
}

TEST_F(NavAgents, GoRoundSomebodyByTheOtherSideWhereTheFirstIsTooNarrow) {
    Box({2.9f, 1, 0}, {4, 2, 0.3f});
    Surface.Build();
    // Its side is at 0.28 and the wall begins at 0.9, which leaves a gap of 0.62 on the right. The
    // left is open.
    Obstacle({0, 0.9f, 0}, {.Size = {0.56f, 1.8f, 0.56f}});
    NavMeshAgent& agent = Agent(NearEnd);
    agent.speed = 1.6f;
    agent.SetDestination(FarEnd);
    EXPECT_TRUE(RunUntil(18, [&] { return At(agent).z > 3; }));
}

// On the line between two tiles, and past a corner where four of them meet.
TEST(NavCrowds, NobodyTurnsBackToACornerThatHeHasPassed) {
    TestSquare square(120);
    square.Surface.Build();
    for (const Vec3 way : {Forward, -Forward, Right, -Right}) {
        NavMeshAgent& agent = square.Agent(way * 30.0f);
        square.Run(0.1f);
        agent.SetDestination(agent.Owner().Position() + way * 25.0f);
        square.Run(0.5f);
        // Here success is a condition that never comes true: for 5 seconds the agent must keep
        // nine tenths of its speed in its direction. Turning back even briefly would end the run
        // early.
        EXPECT_FALSE(square.RunUntil(5, [&] { return Dot(agent.Velocity(), way) < agent.speed * 0.9f; }));
        DestroyNow(&agent.Owner());
    }
}

TEST(NavCrowds, ThreeHundredCrossASquareWithPillarsFromAllSides) {
    CrowdedSquare square;
    float nearestToPillar = INFINITY, nearestToOther = INFINITY;
    int frame = 0;
    EXPECT_TRUE(square.RunUntil(90, [&] {
        // Measures, and asks for arrival, only in every 30th frame, because 300 agents make 44850
        // pairs.
        if (++frame % 30 != 0) return false;
        std::vector<Vec3> places;
        for (const NavMeshAgent* agent : square.Agents) {
            const Vec3 at = agent->Owner().Position();
            for (const Vec3& pillar : square.Pillars) nearestToPillar = std::min(nearestToPillar, Distance(at, pillar));
            // Compares with the agents already collected, so a pair is measured once and nobody
            // with himself.
            for (const Vec3& other : places) nearestToOther = std::min(nearestToOther, Distance(at, other));
            places.push_back(at);
        }
        return square.AllHaveArrived();
    }));
    EXPECT_GT(nearestToPillar, CrowdedSquare::PillarRadius + 0.15);
    EXPECT_GT(nearestToOther, 0.25);
}

}  // namespace
}  // namespace engine
