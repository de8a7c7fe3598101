#include "tests/house/editing/Editing.h"

namespace city {
namespace {

TEST_F(Editing, AOneWayStreetRunsOnAsTheNextOneWhicheverOfThemIsTurned) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    std::vector<RoadSegmentCreator*> streets;
    for (const Vec3& start : {Vec3(-100, 0, 0), Vec3(100, 0, -40)}) {
        Draw({start, {0, 0, 0}});
        streets.push_back(&Picked<RoadSegmentCreator>());
    }
    const auto expectJoined = [&](const char* when) {
        const TrafficNode &end = *streets[0]->TryToGetNode(1), &next = *streets[1]->TryToGetNode(1);
        EXPECT_EQ(NeighbourOf(end), &next) << when;
        EXPECT_NE(end.isEndOfOneWay, next.isEndOfOneWay) << when;
    };
    for (RoadSegmentCreator* street : streets) {
        view->Pick(street);
        Do("wait 0.1\nclick \"One way\"");
    }
    expectJoined("one-way");
    for (RoadSegmentCreator* street : streets) {
        view->Pick(street);
        Do("wait 0.1\nclick \"Should revert direction\"");
        expectJoined("turned");
    }
    log.Clear();
    Do("press F5");
    EXPECT_FALSE(log.Contains("one-way"));
}

TEST_F(Editing, OneWayStreetsThatMeetHeadOnAreNamedAndJoinOnceOneIsTurned) {
    Open("Mine/New");
    Show({0, 0, 0}, 500);
    for (const auto& [from, to] : {std::pair(-160, -60), {160, 60}, {-60, 60}}) Draw({{from, 0, 0}, {to, 0, 0}});
    const std::vector<RoadSegmentCreator*> streets = stage->FindAll<RoadSegmentCreator>();
    for (RoadSegmentCreator* street : streets) {
        view->Pick(street);
        Do("wait 0.1\nclick \"One way\"");
    }
    const char* fault = "head-on at -50, 0";
    EXPECT_TRUE(log.Contains(fault));
    log.Clear();
    Do("press F5");
    EXPECT_TRUE(log.Contains(fault)) << "and again when it is saved";
    view->Pick(streets[0]);
    Do("wait 0.1\nclick \"Should revert direction\"");
    EXPECT_EQ(OpenEnds(), 2);
}

TEST_F(Editing, AJunctionWhoseCarsComeToAOneWayStreetAgainstThemCanBeMendedAsTheWarningSays) {
    Open("Mine/New");
    Show({0, 0, 0}, 400);
    Draw({{-160, 0, 0}, {-30, 0, 0}});
    Do("click \"One way\"\npress Escape\nclick \"Template\"\nclick \"Crossroad1\"\nclick \"Place\"");
    Click({10, 0, 0});
    Do("press Escape\nclick \"Connect and bake\"\nsee \"Pick that node, and switch on\"");
    view->Pick(NeighbourOf(*stage->FindFirst<RoadSegmentCreator>()->TryToGetNode(1)));
    Do("wait 0.1\nclick \"Is one way\"");
    log.Clear();
    Do("press F5");
    EXPECT_FALSE(log.Contains("against them"));
}

}  // namespace
}  // namespace city
