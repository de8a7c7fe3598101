/*
 * Checks that rows of parking places, and the car parks made from them, keep their places when the
 * streets and junctions around them are moved, joined, widened or removed, or that such a step is
 * refused with a reason. A row begins as a draft: a click on a lane and a button start it, and
 * "Create the line" turns it into places with ways in and out. Many tests take a measure before a
 * step and compare it afterwards, such as the values of FromLane, one for each place. Two tests
 * also save the town and play it.
 */
#include "city/editor/roads/RoadTools.h"
#include "city/graph/PathGraph.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "city/transport/Components.h"
#include "city/transport/TrafficAreaAuthoring.h"
#include "engine/entities/Query.h"
#include "engine/scene/Scenes.h"
#include "tests/house/editing/Editing.h"

#include <set>

namespace city {
namespace {

// Follows the paths from path 0 on and expects to reach as many as the graph holds, each with a
// way on. A path can wait in the open list more than once, but what follows it is added just the
// first time, so the search ends although roads form loops.
void ExpectEveryPathToBeReachedAndLeft(const PathGraph& graph) {
    const auto nextOf = [&](int path) {
        std::vector<int> next(graph.GetConnectedPaths(path).begin(), graph.GetConnectedPaths(path).end());
        // The index is below 0 where no path is joined, and must not be followed then.
        if (const int joined = graph.GetPathData(path).ConnectedPathIndex; joined >= 0) next.push_back(joined);
        return next;
    };
    std::set<int> reached;
    // Starts with what follows path 0 and not with path 0 itself, so that one counts as reached
    // only if some way leads back to it.
    for (std::vector<int> open = nextOf(0); !open.empty();) {
        const int path = open.back();
        open.pop_back();
        EXPECT_FALSE(nextOf(path).empty()) << path;
        if (reached.insert(path).second) std::ranges::copy(nextOf(path), std::back_inserter(open));
    }
    EXPECT_EQ(std::ssize(reached), graph.Count());
}

void ExpectNoKinkOnRoads(const Stage& stage) {
    for (const Path* path : stage.FindAll<Path>())
        if (!path->Name().starts_with("E")) ExpectNoKink(path->WaypointPositions());  // those into places and out have corners
}

TEST_F(Editing, TheStreetBetweenTwoJunctionsTakesParkingPlaces) {
    Open("Scenes/SmallCity");
    Show({60, 0, -120}, 150);
    const auto openEnds = OpenEnds();
    const size_t segments = stage->FindAll<RoadSegmentCreator>().size();
    // One lane on either side of the street, 2 m from its middle at z -124.
    for (const float lane : {-122.0f, -126.0f}) {
        Click({60, 0, lane});
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    }
    EXPECT_EQ(FromLane().size(), 8u);
    EXPECT_EQ(stage->FindAll<RoadSegmentCreator>().size(), segments + 1) << "one drawn street in its place";
    // A place has no neighbour across a joint, so 4 places on either side add 8 open ends. One
    // more would mean that the new street isn't joined to its junctions.
    EXPECT_EQ(OpenEnds(), openEnds + 8) << "only the places";
}

TEST_F(Editing, SavingMakesARowOfADraftOfParkingPlaces) {
    Open("Mine/New");
    Draw({{-60, 0, 0}, {60, 0, 0}});
    Click({-20, 0, -2});
    // The draft is never finished by hand: saving has to turn it into a row of 4.
    Do("click \"Park across here\"\npress F5\nsee \"Saved Mine/New\"");
    EXPECT_EQ(FromLane().size(), 4u);
    Do("click \"Make a car park\"");
    const auto& carPark = Picked<TrafficAreaAuthoring>();
    view->Pick(carPark.TryToGetNodes(TrafficAreaNodeType::Default).front().Get());
    // Editing the line makes it a draft again, and saving has to put the new places back into the
    // car park that the old ones belonged to.
    Do("click \"Edit the line\"\npress Escape\npress F5");
    EXPECT_EQ(FromLane().size(), 4u);
    EXPECT_EQ(carPark.TryToGetNodes(TrafficAreaNodeType::Default).size(), 4u);
    EXPECT_FALSE(view->HasUnsavedChanges());
    // Saving made the row as a change of its own, so one undo after it leads back to the draft.
    Do("press Control Z");
    EXPECT_TRUE(stage->FindFirst<ParkingLineBuilder>()->parkingBuilderMode) << "the draft is back";
}

TEST_F(Editing, ABentStreetWithParkingPlacesJoinsTheCity) {
    Open("Scenes/SmallCity");
    Show({100, 0, 100}, 480);
    // Both junctions get a fourth direction first, so that the new street has an arm to join at
    // either end.
    for (const Vec3& junction : {Vec3(0, 0, 124), Vec3(124, 0, 0)}) {
        Click(junction);
        Set("Direction count", "4");
    }
    Do("click \"Draw a street\"");
    // The second number of a point is its z. The street starts 12 m beyond the middle of one
    // junction and ends 12 m beyond that of the other.
    for (const Vec2 point : {Vec2(0, 136), {40, 215}, {170, 215}, {215, 170}, {215, 40}, {136, 0}})
        Click({point.x, 0, point.y});
    RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    Do("click \"Round the bends\"");
    Set("Lane count", "2");

    Show({105, 0, 205}, 70);
    Click({100, 0, 209});
    Do("click \"Park across here\"");
    Set("Place count", "4");
    Set("Parking place spacing offset (m)", "0.5");
    Do("click \"Create the line\"");
    const std::vector<Vec3> created = ParkingPaths(street);
    Do("click \"Edit the line\"\nwait 0.05\nclick \"Create the line\"");
    // Making the line again without changing anything must give the same ways in and out as
    // before.
    ExpectAlike(ParkingPaths(street), created);
    const auto& places = street.Parking().lineDatas.at(0).LineData;
    ASSERT_EQ(places.size(), 4u);
    // The spacing offset of 0.5 m has to leave neighbouring places 3 m apart.
    EXPECT_NEAR(Distance(places[0]->Owner().Position(), places[1]->Owner().Position()), 3, 0.001f);
    // One way in and one way out for each of the 4 places, besides the 8 other paths of the
    // street.
    EXPECT_EQ(street.Owner().GetAllInChildren<Path>().size(), 8u + 4u + 4u);

    // A footpath of one node, from the pavement behind the places.
    const PedestrianNode& pavement = *places[3]->Owner().FindChild("EnterParkingPedestrianNode")->Get<PedestrianNode>();
    Press("Tab", {110, 0, 185});
    Press("E", {110, 0, 185});
    Press("E", pavement.Owner().Position());
    EXPECT_TRUE(Picked<PedestrianNode>().HasDoubleConnection(pavement));

    Show({0, 0, 160}, 80);
    const Vec3 end = street.TryToGetNode(0)->Owner().Position();
    // Pulls the end of the street 8 m back towards the junction. The lane has to bend to it
    // without a kink, and the places further along stay.
    Drag(end, end + Vec3(0, 0, -8));
    EXPECT_LT(Distance(street.TryToGetNode(0)->Owner().Position(), end + Vec3(0, 0, -8)), 0.001f);
    ExpectNoKink(street.TryToGetNode(0)->lanes[1].paths[0]->WaypointPositions());

    // The ways in still follow the lane when the line is made again.
    const std::vector<Vec3> dragged = ParkingPaths(street);
    // Called directly and not through the panel. The ways are worked out from the dragged lane
    // here, which leaves them within 2 cm of those that followed the drag.
    street.Parking().EditParkingLine(0);
    street.Parking().CreateParkingLine();
    ExpectAlike(ParkingPaths(street), dragged, /*tolerance=*/0.02f);
    Set("Scene", "Mine/Town");
    Do("press F5\nsee \"Saved Mine/Town\"");
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 0});
    ASSERT_TRUE(city.Start());
    // The real proof that the street joined the city: in the baked graph there is a way onto each
    // path and a way off it.
    ExpectEveryPathToBeReachedAndLeft(city.Entities().Single<PathGraph>());
}

TEST_F(Editing, AStreetWithParkingPlacesLeadsEvenlyUpToAJunction) {
    Open("Mine/New", 400);
    Draw({{-160, 0, 0}, {160, 0, 0}});
    Draw({{60, 0, 0}, {60, 0, 100}});
    Click({-25, 0, -2});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    Click({60, 0, 0});
    // Up, further up, a little down and back to the ground, so that an error which adds up from
    // step to step would show.
    for (const float height : {1.0f, 6.0f, 5.5f, 0.0f}) {
        Set("Position", fmt::format("60 {} 0", height));
        for (const TrafficNode* arm : Picked<RoadSegmentCreator>().Arms())
            EXPECT_NEAR(NeighbourOf(*arm)->Owner().Position().y, height, 0.01f) << "a step before the junction";
        for (const TrafficNode* node : stage->FindAll<TrafficNode>()) {
            const auto* street = node->Owner().GetInParents<RoadSegmentCreator>();
            // Other nodes compare 0 with 0 and pass; it is the places that have to stay on the
            // ground while the junction rises.
            EXPECT_NEAR(street->IsParkingPlace(*node) ? node->Owner().Position().y : 0, 0, 0.01f);
        }
    }
    EXPECT_FALSE(log.Contains("too steep"));
}

TEST_F(Editing, AJunctionIsRaisedRightBesideParkingPlacesAndALineSaysThatTheRoadIsSteep) {
    Open("Mine/New", 300);
    Do("click \"Draw a street\"");
    Set("Lane count", "2");
    for (const float x : {-120.0f, 120.0f}) Click({x, 0, 0});
    Do("press Return\npress Escape");
    Draw({{0, 0, 0}, {0, 0, 100}});
    Click({-36, 0, 6});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    Click({0, 0, 0});
    Set("Position", "0 8 0");
    // The slope is reported but not forbidden: the message appears and the junction is at 8 m all
    // the same.
    Do("see \"too steep\"");
    EXPECT_NEAR(Picked<RoadSegmentCreator>().Owner().Position().y, 8, 0.01f);
}

TEST_F(Editing, ACarParkStaysWhenAStopBesideItIsRemoved) {
    for (const bool picksOther : {false, true}) {  // the two ends at a stop belong to different parts of the street
        Open("Mine/New", 400);
        Draw({{-150, 0, 0}, {180, 0, 0}});
        Click({60, 0, -2});
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\nwait 0.05\nclick \"Make a car park\"\npress Escape");
        Click({0, 0, -2});
        Do("click \"Add a stop here\"");
        // Changes over to the node across the joint, so that the second round deletes the stop
        // from the other part of the street.
        if (picksOther) view->Pick(NeighbourOf(Picked<TrafficNode>()));
        Do("press Delete");
        // With the stop gone its two parts are one street again. The car park has to move over to
        // it with its 4 places, whichever part was kept.
        EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
        const auto* carPark = stage->FindFirst<TrafficAreaAuthoring>();
        ASSERT_TRUE(carPark);
        EXPECT_EQ(carPark->TryToGetNodes(TrafficAreaNodeType::Default).size(), 4u);
    }
}

TEST_F(Editing, CarsParkAndLeaveInTurnWhereACarParkWasMade) {
    DrawStreet();
    Show({105, 0, 205}, 70);
    Click({75, 0, 213});
    Do("click \"Add a stop here\"");
    Click({95, 0, 213});
    Do("click \"Park across here\"");
    const auto& parking = Picked<ParkingLineBuilder>();
    Set("Place count", "6");
    Do("click \"Create the line\"\nwait 0.05\nclick \"Make a car park\"");
    const auto& area = Picked<TrafficAreaAuthoring>();
    const auto entrances = area.TryToGetNodes(TrafficAreaNodeType::Enter);
    // There must be exactly one entrance, as the next line reads the first and the graph would
    // otherwise send cars to several.
    ASSERT_EQ(entrances.size(), 1u);
    EXPECT_LT(Distance(entrances[0]->Owner().Position(), {0, 0, 136}), 1) << "cars choose another way at the crossing";
    Click(parking.lineDatas[0].LineData[2]->Owner().Position());
    // Making the line anew replaces what was there, and each of the places it has afterwards must
    // belong to the car park.
    Do("click \"Edit the line\"\nwait 0.05\nclick \"Create the line\"");
    for (const Ref<TrafficNode>& place : parking.lineDatas[0].LineData) EXPECT_TRUE(area.HasNode(*place));
    // One place is taken out of the car park and put back, which has to bring the number to 6
    // again.
    Do("click \"Car park: leave\"\nwait 0.05\nclick \"Car park: inside\"");
    EXPECT_EQ(area.TryToGetNodes(TrafficAreaNodeType::Default).size(), 6u);
    ASSERT_TRUE(view->Save("Mine/Town"));
    stage.reset();

    CityRun city({.RoadsFile = "Mine/Town", .Cars = 40});
    ASSERT_TRUE(city.Start());
    Query<On<TrafficMovingToExitTag>> leaving(city.Entities());
    // Runs the town second by second for at most 600 seconds and stops as soon as a car is on its
    // way to the exit. How long that takes depends on the traffic, so the test waits for the event
    // and not for a fixed time.
    for (int seconds = 0; seconds < 600 && leaving.Snapshot().empty(); ++seconds) city.Run(1, 0.05f);
    EXPECT_FALSE(leaving.Snapshot().empty());
}

TEST_F(Editing, CarsLearnOfAFullCarParkAtTheLastFork) {
    DrawStreet();
    Show({105, 0, 205}, 70);
    Click({95, 0, 213});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"");
    // Picks out the ways inside a junction that end at the street's first node; the external paths
    // across a joint are left out.
    const auto leadsThere = [](const Path* path) {
        return path->connectedTrafficNode && !path->IsExternal() &&
               Distance(path->connectedTrafficNode->Owner().Position(), {0, 0, 136}) < 1;
    };
    std::vector<Path*> ways = stage->FindAll<Path>();
    std::erase_if(ways, [&](const Path* path) { return !leadsThere(path); });
    ASSERT_GT(ways.size(), 1u);
    // Keeps one way of those found and removes the others. The count was checked before, so that
    // there is at least one to remove.
    for (Path* way : std::span(ways).subspan(1)) PathHelper::DestroyPath(way);  // one arm leads there, and elsewhere too
    Do("click \"Make a car park\"");
    const auto entrances = Picked<TrafficAreaAuthoring>().TryToGetNodes(TrafficAreaNodeType::Enter);
    ASSERT_EQ(entrances.size(), 1u);
    // The one arm that is left also leads elsewhere, so the last choice for a car is still at the
    // crossing and the entrance stays there.
    EXPECT_LT(Distance(entrances[0]->Owner().Position(), {0, 0, 136}), 1);
}

TEST_F(Editing, ACarParkFindsItsEntranceAgainAndGoesWithItsLastPlace) {
    DrawStreet();
    Show({105, 0, 205}, 120);
    for (const float x : {70.0f, 110.0f}) {
        Click({x, 0, 213});
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\nwait 0.05\nclick \"Make a car park\"");
    }
    // A Ref and not a plain reference, because it turns empty when the car park is gone. The loop
    // and the last check depend on that.
    const Ref area = Picked<TrafficAreaAuthoring>();
    RoadSegmentCreator& street = *Ref(area->Owner().GetInParents<RoadSegmentCreator>());
    const auto entrance = [&] { return area->TryToGetNodes(TrafficAreaNodeType::Enter).front(); };
    view->Pick(entrance().Get());
    Do("press Delete");
    // Removing the node leaves the car park without an entrance. It has to find one again by
    // itself once the junction has a new arm that is connected.
    EXPECT_FALSE(entrance());
    Show({100, 0, 100}, 480);
    Click({0, 0, 124});
    Do("click \"Add an arm\"\nwait 0.05\nclick \"Connect and bake\"");
    EXPECT_TRUE(entrance());

    view->Pick(street.Arms().front());
    Set("Lane count", "2");
    // The change is refused, since the places hang on the lanes as they are.
    EXPECT_EQ(street.Arms().front()->laneCount, 1) << "the ways into the places are kept";
    // Stops at whichever comes first, the end of the car park or that of the rows. The check below
    // wants both, so the car park may go neither before its last place nor after it.
    while (area && !street.Parking().lineDatas.empty()) {
        view->Pick(street.Parking().lineDatas.front().LineData.front().Get());
        Do("click \"Remove the line\"");
    }
    EXPECT_TRUE(!area && street.Parking().lineDatas.empty());
}

TEST_F(Editing, ASpeedLimitAlsoHoldsWhereLanesAreKept) {
    Open("Mine/New", 400);
    Draw({{-120, 0, -40}, {-100, 0, 0}, {100, 0, 0}});
    Draw({{30, 0, -80}, {30, 0, 80}});
    Click({-75, 0, -2});
    Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    RoadSegmentCreator& street = *stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>();
    Click({30, 0, 0});
    // The junction is read from the selection while the list is built, before the loop picks
    // something else.
    for (RoadSegmentCreator* segment : {&street, &Picked<RoadSegmentCreator>()}) {
        view->Pick(segment);
        Do("wait 0.05");
        Set("Straight road path speed limit (km/h)", "55");
        Set("Turn road path speed limit (km/h)", "20");
        for (const TrafficNode* arm : segment->Arms()) {
            TrafficNodeExtension::IteratePaths(*arm, /*external=*/false, [&](const Path& lane) {
                const bool leadsToPlace = IsParkingPlace(lane.connectedTrafficNode.Get());
                const float limit = lane.pathRoadType == PathRoadType::TurnRoad ? 20 : 55;
                // Ways into a place keep their 15 km/h whatever is typed. The other lanes take 20
                // in a turn and 55 elsewhere.
                EXPECT_EQ(lane.pathSpeedLimit, leadsToPlace ? 15 : limit);
                // The first waypoint has the limit of the road even on a way into a place: the
                // path as a whole says 15, its start 55 on a straight road.
                EXPECT_EQ(lane.wayPoints.front()->speedLimit, limit) << "up to its place, a car drives with the others";
            });
        }
    }
}

TEST_F(Editing, ARowOfPlacesSaysWhyItIsShorterThanWanted) {
    Open("Mine/New");
    Do("click \"Draw a street\"");
    for (const Vec2 point : {Vec2(-50, 0), {30, 0}, {30, 70}}) Click({point.x, 0, point.y});
    RoadSegmentCreator& street = Picked<RoadSegmentCreator>();
    Do("press Return");
    Click({-30, 0, -2});
    Do("click \"Park across here\"");
    // Far more than fit: the street runs straight for 80 m, from x -50 to the bend at x 30.
    Set("Place count", "50");
    Do("click \"Create the line\"\nsee \"too short for 50\"");
    // No place may lie beyond the bend, so the row ends there instead of going round it.
    for (const Ref<TrafficNode>& place : street.Parking().lineDatas.at(0).LineData) EXPECT_LT(place->Owner().Position().x, 32);
}

TEST_F(Editing, AStreetWithParkingPlacesIsWholeAgainWithoutItsSideStreetWhichCanBeDrawnAgain) {
    Open("Mine/New", 400);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Draw({{0, 0, 100}, {0, 0, 0}});
    // One row on either side of the side street, so both halves of the street have places when
    // they are joined again.
    for (const Vec3& lane : {Vec3(-40, 0, -2), Vec3(45, 0, -2)}) {
        Click(lane);
        Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    }
    const auto countPlaces = [&] {
        return std::ranges::count(stage->FindAll<TrafficNode>(), TrafficNodeType::Parking, &TrafficNode::trafficNodeType);
    };
    const auto places = countPlaces();
    Click({2, 0, 70});  // a lane
    Do("press Delete\npress Escape");
    // With the side street its junction goes too, and the two halves become one street that must
    // have the places of both.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    EXPECT_EQ(countPlaces(), places);

    // Drawn 3 m beside the old one, so the new junction isn't simply the old one put back.
    Draw({{3, 0, 100}, {3, 0, 0}});
    // The two halves, the junction between them and the side street.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 4u);
    for (const RoadSegmentCreator* segment : stage->FindAll<RoadSegmentCreator>()) {
        if (segment->Arms().size() < 3) continue;
        for (const TrafficNode* arm : segment->Arms()) EXPECT_TRUE(NeighbourOf(*arm));
    }
}

TEST_F(Editing, AJunctionIsDraggedBesideAStreetWithADraftOfParkingPlaces) {
    // A draft can be fresh or come from a finished row that is edited again; the street may be
    // held in a different state in the two cases.
    for (const char* draft :
         {"click \"Park across here\"", "click \"Park across here\"\nclick \"Create the line\"\nclick \"Edit the line\""}) {
        Open("Mine/New", 400);
        Draw({{-120, 0, 0}, {120, 0, 0}});
        Draw({{0, 0, -100}, {0, 0, 100}});
        Click({2, 0, 50});  // a lane
        Do(draft);
        Do("press Escape");
        Drag({0, 0, 0}, {12, 0, 9});
        for (const TrafficNode* node : stage->FindAll<TrafficNode>()) {
            const TrafficNode* next = NeighbourOf(*node);
            // Nodes without a neighbour are the far ends, where there is nothing to be in line
            // with.
            EXPECT_TRUE(!next || AreInLine(*node, *next)) << draft;
        }
    }
}

TEST_F(Editing, ACornerStaysWhereItIsWhenTheEndOfAStreetWithParkingPlacesIsDraggedToIt) {
    Open("Mine/New");
    Show({0, 0, 60}, 400);
    Draw({{-150, 0, 0}, {60, 0, 0}, {60, 0, 140}});
    Click({-60, 0, -2});  // a lane
    Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    const std::vector<float> metres = FromLane();
    // The drop point lies beyond the corner at 60, 0. The end has to stop before it, at more than
    // 20 m, instead of turning the street inside out.
    Drag({60, 0, 140}, {60, 0, -20});
    ExpectEqual(FromLane(), metres);
    EXPECT_GT(PlaceOf(*stage->FindFirst<RoadSegmentCreator>()->TryToGetNode(1)).z, 20);
}

TEST_F(Editing, ARingKeepsItsParkingPlacesWhenAStreetLeadsAwayFromWhereItsEndsMeet) {
    Open("Mine/New", 520);
    Do("click \"Draw a street\"");
    for (const Vec3& corner : {Vec3(-168, 0, -98), {168, 0, -98}, {0, 0, 154}, {-168, 0, -98}}) Click(corner);
    Do("press Escape\npress Escape");
    Click({74, 0, 39.5f});  // a lane
    Do("click \"Park along here\"\ntype \"Place count\" \"6\"\npress Return\nclick \"Create the line\"\npress Escape\npress Escape");
    // What counts is how many places the row really got, not the 6 that were asked for: the side
    // street may cost none of them.
    const size_t places = FromLane().size();
    ASSERT_GT(places, 0u);
    // Leaves the first side of the ring 67 m from the corner at which it was closed.
    Draw({{-101, 0, -98}, {-50, 0, -173}});
    EXPECT_EQ(FromLane().size(), places);
}

TEST_F(Editing, AJunctionInABendGoesBesideParkingPlaces) {
    Open("Mine/New", 400);
    Draw({{-120, 0, -60}, {0, 0, 0}, {120, 0, -60}});
    Draw({{0, 0, -100}, {0, 0, 0}});
    Click({-60, 0, -32});  // a lane
    Do("click \"Park along here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    Click({0, 0, 0});
    Do("press Delete");
    // The two halves have to become one bent street again, which makes two together with the side
    // street.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 2u);
}

TEST_F(Editing, AStreetTakesTheLaneWidthOfItsEndUnlessItHasParkingPlaces) {
    Open("Mine/New", 300);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    const RoadSegmentCreator& street = *stage->FindFirst<RoadSegmentCreator>();
    const auto widen = [&](const char* lanes, const char* divider) {
        view->Pick(street.TryToGetNode(0));
        Do("wait 0.05");
        Set("Lane width (m)", lanes);
        Set("Divider width (m)", divider);
        // Both ends must have the width that was typed at node 0. The second call types 6 and 0
        // but still expects 5 and 2, because by then the street has places and refuses the change.
        for (const int end : {0, 1}) {
            EXPECT_EQ(street.TryToGetNode(end)->laneWidth, 5);
            EXPECT_EQ(street.TryToGetNode(end)->dividerWidth, 2);
        }
    };
    widen("5", "2");
    Do("press Escape");
    // The lane's middle has moved outwards: half the divider of 2 m and half the lane of 5 m make
    // 1 + 2.5 = 3.5 m.
    Click({30, 0, -3.5f});
    Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    widen("6", "0");
    EXPECT_TRUE(log.Contains("has parking places, so its lanes stay as they are"));
}

TEST_F(Editing, ALaneGoesWithItsStreetAlsoBesideParkingPlaces) {
    Open("Mine/New", 300);
    Draw({{-100, 0, 0}, {100, 0, 0}});
    Click({30, 0, -2});
    Do("click \"Park across here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    ASSERT_EQ(stage->FindAll<RoadSegment>().size(), 1u);
    // A lane on the side without places. Deleting it has to take the whole street along, places
    // included, and not leave half of it.
    Click({-60, 0, 2});
    Do("press Delete");
    EXPECT_TRUE(stage->FindAll<RoadSegment>().empty());
}

TEST_F(Editing, AStreetCanBeCrossedAgainOnceItsParkingPlacesAreGone) {
    Open("Mine/New", 400);
    Draw({{-100, 0, -60}, {-60, 0, 20}, {100, 0, 20}});
    // The line as it was drawn, which the street must return to when its places go. Later lines
    // may differ from it by 1 cm.
    const std::vector<Vec3> line = Picked<RoadSegmentCreator>().drawnStreet.Line();
    // Starts a draft at the same spot each time, and the given script decides what becomes of it.
    const auto park = [&](const char* end) {
        Click({30, 0, 18});
        Do(fmt::format("click \"Park across here\"\nwait 0.05\n{}", end));
    };
    park("click \"Discard the draft\"");
    ExpectAlike(Picked<RoadSegmentCreator>().drawnStreet.Line(), line, /*tolerance=*/0.01f);
    park("click \"Create the line\"\nwait 0.05\nclick \"Remove the line\"");
    Click({30, 0, 18});
    Do("click \"Go to its street\"");
    ExpectAlike(Picked<RoadSegmentCreator>().drawnStreet.Line(), line, /*tolerance=*/0.01f);
    park("click \"Create the line\"");
    for (int place = 0; place < 4; ++place) {
        // The first place is taken each time, as the others move up when it is gone. Four rounds
        // empty the row of 4.
        view->Pick(stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.at(0).Get());
        Do("press Delete");
    }
    Draw({{30, 0, -60}, {30, 0, 80}});
    // Two halves of either street and the junction between them, which proves that nothing of the
    // row stands in the way any more.
    EXPECT_EQ(stage->FindAll<RoadSegment>().size(), 5u);
}

TEST_F(Editing, AStreetWithParkingPlacesFollowsItsJunctionOrHoldsIt) {
    Open("Mine/New", 400);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({-95, 0, -2});
    Do("click \"Park along here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    // How far each place lies from its lane, and that the street can be driven.
    const auto places = [&] {
        const auto& street = *stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>();
        EXPECT_TRUE(street.drawnStreet.FindSharpBends().empty());
        const std::vector<Vec3> lane = stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).SourcePath->WaypointPositions();
        std::vector<Vec3> found;
        for (const Ref<TrafficNode>& node : street.createdTrafficNodes) {
            // The height is replaced by the distance to the lane, so one comparison of points
            // tells both where the places are and how far the lane runs from them.
            const Vec3 place = node->Owner().Position();
            if (street.IsParkingPlace(*node)) found.emplace_back(place.x, PathHelper::DistanceTo(lane, place), place.z);
        }
        return found;
    };
    const std::vector<Vec3> before = places();
    ASSERT_EQ(before.size(), 4u);
    struct Case {
        Vec3 To;
        bool Follows;
    };
    for (const auto& [to, follows] :
         {Case{{0, 0, 8}, true}, Case{{0, 0, 14}, true}, Case{{40, 0, -25}, true}, Case{{-12, 0, 0}, true},
          Case{{-22, 0, 11}, false}, Case{{-45, 0, 0}, false}, Case{{-10, 0, 60}, false}, Case{{-110, 0, 30}, false}}) {
        SCOPED_TRACE(fmt::format("{}, {}", to.x, to.z));
        // The message has to be on screen where the move is refused and absent where it isn't, so
        // one that is left over from the case before would be noticed.
        Do(fmt::format("drag {} {}\n{} \"can't lead there\"", At(Zero), At(to), follows ? "gone" : "see"));
        ExpectAlike(places(), before, /*tolerance=*/0.05f);
        const auto junctions = stage->FindAll<RoadSegmentCreator>();
        // The junction is looked up anew, as the one segment with 4 arms, because a drag may have
        // rebuilt the segments.
        const auto junction = std::ranges::find(junctions, 4u, [](const auto* one) { return one->Arms().size(); });
        // A refused junction has to be back at the origin, so for the move to -45, 0 the distance
        // is taken from 0, 0 and not from the target.
        EXPECT_LT(Distance((*junction)->Owner().Position(), follows ? to : Zero), 3);
        // Brings the junction back to the origin, where the next drag starts. After a refusal
        // there is nothing to undo, and Control Z would take back the row instead.
        if (follows) Do("press Control Z");
    }
    // Its end alone only moves along the street.
    const Vec3 end =
        stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>()->TryToGetNode(1)->Owner().Position();
    Drag(end, end + Vec3(-6, 0, 20));
    ExpectAlike(places(), before, /*tolerance=*/0.05f);
}

TEST_F(Editing, AStreetWithParkingPlacesGivesWayToAJunctionThatGrowsOrHoldsIt) {
    for (const bool isNear : {false, true}) {
        for (const bool getsArm : {true, false}) {
            SCOPED_TRACE(fmt::format("near {}, gets an arm {}", isNear, getsArm));
            Open("Scenes/SmallCity");
            Show({0, 0, -40}, 200);
            // At z -60 the row leaves the junction room to grow, at z -30 it doesn't. The four
            // rounds combine this with a new arm and with more lanes.
            Click({2, 0, isNear ? -30 : -60});
            // The F5 at the end makes the scene count as unchanged, which the last check of the
            // round builds on.
            Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape\npress F5");
            const std::vector<float> before = FromLane();
            Click(getsArm ? Zero : Vec3(-12, 0, 0));
            if (getsArm) Do("click \"Add an arm\"");
            else Set("Lane count", "3");
            Do(fmt::format("{} \"{}\"", isNear ? "see" : "gone",
                           getsArm ? "No further street fits" : "has no room for these lanes"));
            // The places keep their distance from the lane in either case, whether the street gave
            // way or held the junction.
            ExpectEqual(FromLane(), before);
            // A change that went through leaves the scene unsaved. One that was refused must not,
            // so with the row near this is false.
            EXPECT_EQ(view->HasUnsavedChanges(), !isNear) << "what was refused leaves nothing behind";
        }
    }
    EXPECT_FALSE(log.Contains("has a kink"));
}

TEST_F(Editing, ParkingPlacesThatAreInTheWayAreRemovedByAClickFromFarAway) {
    Open("Scenes/SmallCity");
    Show({0, 0, -40}, 250);
    Click({2, 0, -30});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    Click({-12, 0, 0});
    Set("Lane count", "3");
    Do("see \"Remove them first\"");
    // Beside the lane, where the places themselves are. They have to be hit although the view is
    // 250 away.
    Click({9, 0, -28});
    Do("click \"Remove the line\"");
    Click({-12, 0, 0});
    // The same change as before the row was removed, and this time it has to be accepted.
    Set("Lane count", "3");
    EXPECT_EQ(Picked<TrafficNode>().laneCount, 3);
}

TEST_F(Editing, ADraftOfParkingPlacesStaysWhenADragIsRefused) {
    Open("Mine/New", 400);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Draw({{0, 0, -100}, {0, 0, 100}});
    Click({-95, 0, -2});
    Do("click \"Park along here\"\nclick \"Create the line\"\npress Escape\npress Escape");
    Click({2, 0, 50});
    Do("click \"Park across here\"\npress Escape");
    // The finished row at x -95 is what refuses this drag. The draft on the other street would
    // have been in the way of a drag that succeeds, but must not be given up for one that doesn't.
    Drag({0, 0, 0}, {-45, 0, 0});
    EXPECT_TRUE(log.Contains("nothing was moved"));
    EXPECT_FALSE(log.Contains("draft of parking places is gone"));
    EXPECT_TRUE(std::ranges::any_of(stage->FindAll<ParkingLineBuilder>(), &ParkingLineBuilder::parkingBuilderMode));
}

TEST_F(Editing, AStreetWithParkingPlacesIsAsItWasDrawnWhenItsJunctionIsBack) {
    Open("Mine/New", 430);
    Draw({{-120, 0, -95}, {120, 0, -95}, {120, 0, 95}, {-120, 0, 95}, {-120, 0, -95}});
    Draw({{-20, 0, -95}, {-20, 0, 95}});
    Do("press Escape");
    Click({-122, 0, -60});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    const auto line = [&] {
        return stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>()->drawnStreet.Line();
    };
    const std::vector<Vec3> before = line();
    const Vec3 start(-20, 0, -95);
    Vec3 place = start;
    // Away and back twice, once along the side street and once off it, so a loss that comes with
    // each trip would add up.
    for (const Vec3& next : {Vec3(-20, 0, -80), start, Vec3(40, 0, -50), start}) {
        SCOPED_TRACE(fmt::format("to {}, {}", next.x, next.z));
        // exchange hands over where the junction was and stores where it goes, so each drag starts
        // where the last one ended.
        Drag(std::exchange(place, next), next);
        if (next == start) ExpectAlike(line(), before, /*tolerance=*/0.02f);
        else EXPECT_NE(line().size(), before.size());
    }
    EXPECT_EQ(stage->FindFirst<ParkingLineBuilder>()->lineDatas.at(0).LineData.size(), 4u);
}

TEST_F(Editing, ParkingPlacesThatADraggedStreetGotStayBesideIt) {
    Open("Mine/New", 430);
    Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Do("press Escape");
    // The row is made while the street runs aslant, so its places belong to the dragged line and
    // not to the one first drawn.
    Drag({120, 0, 0}, {115, 0, 12});
    Click({50, 0, 7.1f});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    const std::vector<float> before = FromLane();
    ASSERT_EQ(before.size(), 4u);
    // Back to where it was drawn: the lanes move, and the places have to keep their distance from
    // them.
    Drag({115, 0, 12}, {120, 0, 0});
    ExpectEqual(FromLane(), before);
}

TEST_F(Editing, LanesKeepAwayFromParkingPlacesWhenASideStreetGoes) {
    Open("Mine/New", 430);
    Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
    // With two lanes in each direction there is an outer one, which could come too near the places
    // when the line is laid anew.
    Set("Lane count", "2");
    Do("press Escape");
    for (const float x : {0.0f, 60.0f}) Draw({{x, 0, -90}, {x, 0, 90}});
    Do("press Escape");
    Click({-35, 0, -84});
    Do("click \"Park along here\"\nwait 0.05\nclick \"Create the line\"\npress Escape");
    const std::vector<float> before = FromLane();
    // The row lies to the west of this side street. Without its junction the pieces on both sides
    // are joined, and the new lanes must run past the places as before.
    Click({0, 0, -40});
    Do("press Delete");
    ExpectEqual(FromLane(), before);
}

TEST_F(Editing, ARingKeepsItsParkingPlacesWhenItsLastSideStreetGoes) {
    Open("Mine/New", 430);
    Draw({{-120, 0, -90}, {120, 0, -90}, {120, 0, 90}, {-120, 0, 90}, {-120, 0, -90}});
    Do("press Escape");
    Click({20, 0, 88});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    Draw({{60, 0, 90}, {60, 0, 0}});
    Do("press Escape");
    Click({60, 0, 40});
    // With its last junction gone the ring has no end to hold on to and closes on itself again;
    // its 4 places have to come through that.
    Do("press Delete");
    EXPECT_EQ(FromLane().size(), 4u);
}

TEST_F(Editing, LanesRunOnBetweenParkingPlacesAndAPieceWithOtherLanes) {
    // What is changed on the piece without places, how the street is drawn, and where the ends at
    // the seam should be. The two ends lie 20 m apart in each case, for instance from -17.5 to
    // 2.5, and the lanes change over in between.
    struct Case {
        const char *Field, *Value;
        std::vector<float> Drawn;
        float EndOfOther, EndBesidePlaces;  // where the two pieces face each other
    };
    for (const auto& [field, value, drawn, endOfOther, endBesidePlaces] :
         {Case{"Divider width (m)", "4", {140, -120}, -17.5f, 2.5f}, Case{"Lane count", "3", {-120, 140}, -17.5f, 2.5f},
          Case{"Lane count", "3", {140, 12, -18}, -9.9f, 10.1f}}) {  // the other piece is too short to give them all
        SCOPED_TRACE(fmt::format("{}, from {} to {}", field, drawn.front(), drawn.back()));
        Open("Mine/New", 250);
        std::vector<Vec3> line;
        for (const float x : drawn) line.emplace_back(x, 0, 0);
        Draw(line);
        Set("Lane count", "2");
        Do("press Escape");
        Click({0, 0, -2});
        // The stop cuts the street in two at x 0, so that one piece can get other lanes than the
        // one with the row.
        Do("click \"Add a stop here\"\npress Escape");
        Click({30, 0, -2});
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
        const std::vector<float> before = FromLane();
        ASSERT_EQ(before.size(), 4u);
        const auto streets = stage->FindAll<RoadSegmentCreator>();
        // The row is at x 30, so the piece without places is the western one.
        RoadSegmentCreator& other = **std::ranges::find_if_not(streets, &RoadSegmentCreator::HasParkingPlaces);
        view->Pick(&other);
        Do("wait 0.05");
        Set(field, value);
        ExpectEqual(FromLane(), before);
        // If the street was drawn from the west, the western piece ends at the seam with its node
        // 1. Drawn from x 140 it starts there with node 0.
        const TrafficNode& seam = *other.TryToGetNode(drawn.front() < 0 ? 1 : 0);
        EXPECT_NEAR(seam.Owner().Position().x, endOfOther, 0.1f);
        // In the third case the western piece is short and can't give the whole 20 m. The seam
        // moves towards the places, to -9.9 and 10.1.
        EXPECT_NEAR(NeighbourOf(seam)->Owner().Position().x, endBesidePlaces, 0.1f);
        ExpectNoKinkOnRoads(*stage);
    }
}

TEST_F(Editing, AllLanesBesideParkingPlacesFollowTheEndOfTheirStreet) {
    Open("Mine/New", 250);
    Draw({{-120, 0, 0}, {120, 0, 0}});
    Set("Lane count", "2");
    Draw({{0, 0, -100}, {0, 0, 100}});
    Do("press Escape");
    Click({-85, 0, -2});
    Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"\npress Escape\npress Escape");
    const auto& street = *stage->FindFirst<ParkingLineBuilder>()->Owner().Get<RoadSegmentCreator>();
    // Pulls the end 8 m back along the street, towards the row. The outer lane has to follow as
    // well as the inner one, without a kink in either.
    const Vec3 end = street.TryToGetNode(1)->Owner().Position(), wanted = end - Vec3(8, 0, 0);
    Drag(end, wanted);
    EXPECT_LT(Distance(street.TryToGetNode(1)->Owner().Position(), wanted), 0.1f);
    ExpectNoKinkOnRoads(*stage);
}

TEST_F(Editing, AStreetWithParkingPlacesTakesStopsAndStreetsThatKeepClearOfThem) {
    Open("Mine/New", 520);
    Draw({{-200, 0, -60}, {-150, 0, 0}, {200, 0, 0}});
    for (const Vec3& lane : {Vec3(-40, 0, -2), Vec3(40, 0, 2)}) {
        Click(lane);
        Do("click \"Park across here\"\nwait 0.05\nclick \"Create the line\"");
    }
    Do("click \"Make a car park\"");
    const auto places = [&] {
        std::vector<Vec3> found;
        for (const TrafficNode* node : stage->FindAll<TrafficNode>())
            if (node->trafficNodeType == TrafficNodeType::Parking) found.push_back(node->Owner().Position());
        // Sorted by side and then by x, since cutting the street may change the order in which the
        // nodes are found. False comes before true, so places with z up to 0 are first.
        std::ranges::sort(found, {}, [](const Vec3& place) { return std::pair(place.z > 0, place.x); });
        return found;
    };
    const std::vector<Vec3> before = places();
    ASSERT_EQ(before.size(), 8u);

    // Runs right through the second row, so it must be refused and the street stay whole.
    Draw({{38, 0, -80}, {38, 0, 80}});
    Do("see \"parking places are too near\"\npress Escape");
    Click({100, 0, 2});
    Do("click \"Add a stop here\"");
    EXPECT_EQ(Picked<TrafficNode>().trafficNodeType, TrafficNodeType::TrafficPublicStop);
    // These two keep clear of both rows and have to be taken, which makes two junctions with 4
    // arms.
    for (const float x : {-90, 150}) Draw({{x, 0, -80}, {x, 0, 80}});
    const auto segments = stage->FindAll<RoadSegmentCreator>();
    EXPECT_EQ(std::ranges::count_if(segments, [](const auto* segment) { return segment->Arms().size() == 4; }), 2);
    ExpectAlike(places(), before);

    const auto& carPark = *stage->FindFirst<TrafficAreaAuthoring>();
    // The car park was made from the second row alone, so it has 4 of the 8 places.
    EXPECT_EQ(carPark.TryToGetNodes(TrafficAreaNodeType::Default).size(), 4u);
    const TrafficNode& queue = *carPark.TryToGetNodes(TrafficAreaNodeType::Queue).front();
    // The street has been cut into several pieces by now. The queue has to be on the one with the
    // places, or cars would wait on a stretch that doesn't lead to them.
    EXPECT_TRUE(queue.Owner().GetInParents<RoadSegmentCreator>()->HasParkingPlaces());
}

}  // namespace
}  // namespace city
