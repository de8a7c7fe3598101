/*
 * Checks that one-way streets stay joined and run on in one direction, whichever street, node or
 * junction of theirs is switched, turned, placed or drawn again. Streets are drawn with Draw and
 * switched through the buttons of the panel, and then each end is compared with the node that
 * NeighbourOf finds across the joint. Some tests clear the log before the step in question, so
 * that just the messages of that step count.
 */
#include "tests/house/editing/Editing.h"

namespace city {
namespace {

TEST_F(Editing, AOneWayStreetRunsOnAsTheNextOneWhicheverOfThemIsTurned) {
    Open("Mine/New", 400);
    std::vector<RoadSegmentCreator*> streets;
    // Both streets are drawn towards the origin, so node 1 of each lies at the joint and their
    // directions clash as drawn.
    for (const Vec3& start : {Vec3(-100, 0, 0), Vec3(100, 0, -40)}) {
        Draw({start, {0, 0, 0}});
        streets.push_back(&Picked<RoadSegmentCreator>());
    }
    const auto expectJoined = [&](const char* when) {
        const TrafficNode &end = *streets[0]->TryToGetNode(1), &next = *streets[1]->TryToGetNode(1);
        EXPECT_EQ(NeighbourOf(end), &next) << when;
        // Where one street runs on as the next, cars arrive at one of the two nodes and set off
        // from the other, so exactly one of them is the end of a one-way street.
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
        // Checked after each turn, not just after both: turning either street has to take the
        // other one along.
        expectJoined("turned");
    }
    log.Clear();
    Do("press F5");
    EXPECT_FALSE(log.Contains("one-way"));
}

TEST_F(Editing, AOneWayStreetKeepsItsSpeedLimitWhenItIsTurned) {
    Open("Mine/New");
    Draw({{-60, 0, 0}, {60, 0, 0}});
    auto& street = Picked<RoadSegmentCreator>();
    Do("click \"One way\"");
    // The limit is set on the path that starts at node 0. Once the street is turned its path
    // starts at node 1, and the limit has to be found there.
    street.TryToGetNode(0)->GetAnyPath(/*external=*/false)->pathSpeedLimit = 30;
    Do("click \"Should revert direction\"");
    EXPECT_EQ(street.TryToGetNode(1)->GetAnyPath(/*external=*/false)->pathSpeedLimit, 30);
}

TEST_F(Editing, OneWayStreetsThatMeetHeadOnAreNamedAndJoinOnceOneIsTurned) {
    Open("Mine/New", 500);
    // The outer two are drawn towards each other with the third one between them. Whatever
    // direction the middle one takes, it clashes with one of them.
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
    // Once one street is turned the joints close, and what stays open is the two far ends of the
    // row.
    EXPECT_EQ(OpenEnds(), 2);
}

TEST_F(Editing, AStreetKeepsItsFarEndWhenAOneWayStreetLeadsToTheOtherOne) {
    Open("Mine/New");
    const Vec3 joint(37, 0, -57);
    Draw({joint, {12, 0, -2}, {-27, 0, 2}});
    // Stored as a position because joining may replace the nodes of the street; the check at the
    // end looks for any node within 1 m of it.
    const Vec3 farEnd = Picked<RoadSegmentCreator>().TryToGetNode(1)->Owner().Position();
    Do("press Escape\nclick \"Draw a street\"\nclick \"One way\"");
    Click({74, 0, 23});
    // The one-way street ends where the bent one starts, so it is the start that may be adapted
    // while the far end has to stay.
    Click(joint);
    Do("press Return");
    EXPECT_TRUE(std::ranges::any_of(stage->FindAll<TrafficNode>(),
                                    [&](const TrafficNode* node) { return Distance(node->Owner().Position(), farEnd) < 1; }));
}

TEST_F(Editing, AJunctionThatIsPlacedOrTurnedLeadsOnAsTheStreetsDoThatItMeets) {
    const auto expectArmsToLeadOn = [&](const char* when) {
        for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms()) {
            const TrafficNode* end = NeighbourOf(*arm);
            EXPECT_TRUE(end || !arm->isOneWay) << "what is drawn from there would be one-way";
            if (!end) continue;
            // The two nodes at a joint face each other, so the right lanes of one go on as the
            // left lanes of the other.
            EXPECT_EQ(arm->HasRightLanes(), end->HasLeftLanes()) << arm->Name() << " when " << when;
            EXPECT_EQ(arm->HasLeftLanes(), end->HasRightLanes()) << arm->Name() << " when " << when;
            EXPECT_EQ(arm->laneCount, end->laneCount) << arm->Name() << " when " << when;
        }
    };
    Open("Mine/New", 400);
    Draw({{-160, 0, 0}, {-30, 0, 0}});
    Do("click \"One way\"\npress Escape\nclick \"Template\"\nclick \"Crossroad1\"\nclick \"Place\"");
    Click({10, 0, 0});
    Do("press Escape\nclick \"Connect and bake\"");
    Click({10, 0, 0});
    expectArmsToLeadOn("placed");
    // Turning puts another arm in front of the one-way street. That arm has to take over its
    // direction, and the one before it must give it up.
    Do("press T");
    expectArmsToLeadOn("turned");

    Open("Mine/New", 400);
    Draw({{0, 0, -120}, {0, 0, 120}});
    Do("press Escape\nclick \"Draw a street\"");
    Set("Lane count", "2");
    for (const float x : {-150.0f, 150.0f}) Click({x, 0, 0});
    Do("press Return\npress Escape");
    Click({0, 0, 60});
    Do("click \"Go to its street\"\nclick \"One way\"\npress Escape");
    Click({0, 0, 0});
    // Four quarters bring the junction round to where it began. After each one just the 4 far ends
    // may be open, so no arm has lost its street on the way.
    for (int quarter = 1; quarter <= 4; ++quarter) {
        Do("press T");
        EXPECT_EQ(OpenEnds(), 4) << "the far ends";
        expectArmsToLeadOn("turned");
    }
}

TEST_F(Editing, AJunctionOfAOneWayStreetIsBackOnceTheStreetAcrossIsDrawnAgain) {
    const Vec3 south(-24, 0, -60), west(-60, 0, 0), east(60, 0, 0);
    // The point tells which of the four streets at the crossing becomes one-way, and the flag
    // whether it is turned as well. The slanting street follows x = 0.4 z, which puts its southern
    // point at -24, -60.
    for (const auto& [oneWay, isReverted] : {std::pair(south, false), {south, true}, {west, false}, {east, false}}) {
        Open("Mine/New", 400);
        Draw({{-40, 0, -100}, {40, 0, 100}});
        Draw({{-100, 0, 0}, {100, 0, 0}});
        Click(oneWay);
        Do("click \"One way\"");
        if (isReverted) Do("click \"Should revert direction\"");
        Click({0, 0, 0});
        Do("press Delete");
        // Fills the gap that the deleted junction left between the western and the eastern part,
        // which makes a new junction in its place.
        Draw({{-19, 0, 0}, {19, 0, 0}});
        Click({0, 0, 0});
        const std::vector<TrafficNode*> arms = Picked<RoadSegmentCreator>().Arms();
        EXPECT_EQ(arms.size(), 4);
        for (const TrafficNode* arm : arms) {
            const TrafficNode* end = NeighbourOf(*arm);
            ASSERT_TRUE(end);
            // The product of two unit vectors is above 0.9 when they are less than about 26
            // degrees apart, so one arm alone should be one-way: the one that points to the
            // clicked street. For the southern street the arm to the west gives just 0.37.
            EXPECT_EQ(arm->isOneWay, Dot(arm->Owner().Forward(), Normalized(oneWay)) > 0.9f);
            EXPECT_EQ(arm->HasRightLanes(), end->HasLeftLanes());
            EXPECT_EQ(arm->HasLeftLanes(), end->HasRightLanes());
        }
    }
}

TEST_F(Editing, AStreetBetweenTwoJunctionsIsOneWayAllAlongWhicheverNodeIsSwitched) {
    Open("Scenes/SmallCity", 480);
    const auto expectDirection = [&](const std::vector<TrafficNode*>& street, bool isOneWay, const char* when) {
        for (size_t i = 0; i < street.size(); ++i) {
            EXPECT_EQ(street[i]->isOneWay, isOneWay) << i << when;
            if (i == 0) continue;
            // The nodes come in the order in which one passes them, so along a one-way street
            // start and end take turns. On a two-way street none of them is an end.
            EXPECT_EQ(street[i]->isEndOfOneWay, isOneWay && !street[i - 1]->isEndOfOneWay) << i << when;
            // Nodes with an odd index lie across a joint from the one before them; an even one is
            // the other arm of the same piece.
            EXPECT_TRUE(i % 2 == 0 || NeighbourOf(*street[i]) == street[i - 1]) << i << when;
        }
    };
    log.Clear();
    const std::vector<RoadSegmentCreator*> segments = stage->FindAll<RoadSegmentCreator>();
    for (RoadSegmentCreator* junction : {segments[4], segments[1]}) {
        for (TrafficNode* arm : junction->Arms()) {
            std::vector<TrafficNode*> street{arm, NeighbourOf(*arm)};
            const auto arms = [&] { return street.back()->Owner().GetInParents<RoadSegmentCreator>()->Arms(); };
            // A segment with two arms is a piece of the street and is walked through. One with
            // another number of arms is the junction at its far end, where the walk stops.
            while (arms().size() == 2) {
                // The comparison serves as an index: if arm 0 is where the walk came in, it is
                // true and picks arm 1, otherwise it picks arm 0.
                street.push_back(arms()[arms()[0] == street.back()]);
                street.push_back(NeighbourOf(*street.back()));
            }
            const auto press = [&](TrafficNode* node, const char* field, bool isOneWay) {
                view->Pick(node);
                Do(fmt::format("wait 0.1\nclick \"{}\"", field));
                expectDirection(street, isOneWay, field);
            };
            // Switched on at the first node, turned at the last and switched off at the second:
            // each time the whole street has to follow the one node.
            press(street.front(), "Is one way", true);
            press(street.back(), "Is end of one way", true);
            press(street[1], "Is one way", false);
        }
    }
    // Each line in the log fails the test and is shown with its text, so none of these steps may
    // complain.
    for (const LogLine& line : log.Lines()) ADD_FAILURE() << line.Text;
}

TEST_F(Editing, ADrawnStreetThatIsTurnedAtOneOfItsNodesStaysJoined) {
    const RoadSegmentCreator& street = DrawStreet();
    for (const char* field : {"Is one way", "Is end of one way"}) {
        view->Pick(street.TryToGetNode(0));
        Do(fmt::format("wait 0.1\nclick \"{}\"", field));
        // The first button makes the street one-way and the second one turns it; neither may pull
        // it away from the junctions at its ends.
        EXPECT_EQ(OpenEnds(), 0) << field;
    }
}

TEST_F(Editing, AStreetBetweenTwoOthersIsRefusedWhereItsOwnJunctionsLieTooNear) {
    Open("Mine/New", 500);
    for (const float x : {22.0f, 0.0f}) Draw({{x, 0, -100}, {x, 0, 100}});
    Draw({{-160, 0, 0}, {-70, 0, 0}});
    Draw({{100, 0, 0}, {170, 0, 0}});
    Do("click \"One way\"");
    // Joins the two western ends and crosses both long streets on its way. Their junctions would
    // lie 22 m apart, the distance between x 0 and x 22, which the message has to name.
    Draw({{-70, 0, 0}, {100, 0, 0}});
    EXPECT_TRUE(log.Contains("another junction is too near (22 m"));
}

}  // namespace
}  // namespace city
