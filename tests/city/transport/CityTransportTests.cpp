/*
 * Builds whole cities from a plan, runs them for simulated minutes and checks how buses, trams and
 * trains behave in them. A watched city joins the run to a watcher: a test calls Begin, then Live,
 * which advances a second at a time and lets the watcher look, and afterwards reads the counters.
 * Tests that need the exact frame of an event step the city by single frames and query its
 * entities themselves. Others stay with the authored scene, where they lay lines over paths and
 * read the routes, lane changes and vehicle counts that result. Edits to lines and road objects
 * come before the start, because the running city works on entities.
 */
#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/pedestrians/Components.h"
#include "city/road/RoadParent.h"
#include "city/road/TrafficNode.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "city/transport/TrafficPublicAuthorings.h"
#include "city/transport/TrafficRoute.h"
#include "city/transport/TrainAuthorings.h"
#include "city/transport/TrainStation.h"
#include "city/transport/trains/Tracks.h"
#include "city/vehicles/CarRuntimeAuthorings.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"
#include "engine/physics/RigidBody.h"
#include "tests/city/transport/TransportWatch.h"

#include <gtest/gtest.h>

namespace city {

struct TrafficFiguresSystem;

namespace {

// All of it lives.
struct WatchedCity : CityRun, TransportWatch {
    // The given values replace the whole plan first and the two distances are set after that, so a
    // test can't choose these distances through its values.
    WatchedCity(const CityValues& values, std::string_view scene = DefaultScene)
        : CityRun(scene, [&](CityValues& plan) {
              plan = values;
              plan.LivingDistance = 2000;
              plan.VisibleDistance = 30;
          }) {}

    // A fatal assertion needs a function that returns void, and it leaves only this function, not
    // the test that called it. The figures system is added after the start and before the first
    // Live, so that it is there for the time that the test measures.
    void Begin() {
        ASSERT_TRUE(Start());
        World::Default().CreateSystem<TrafficFiguresSystem>();
    }
    // Looks once per simulated second whatever the frame length is, so the watcher takes equally
    // many samples at 0.02 s and at 0.1 s a frame.
    void Live(int seconds, float frame = 0.05f) {
        for (int i = 0; i < seconds; ++i) {
            Run(1, frame);
            Look(Entities());
        }
    }
    // One sum lets a test demand that nothing at all went wrong: with counters that only count up,
    // zero means that each of them is zero. Astray and Missing are inherited, while the others
    // come from the single TrafficFigures of the world, so this needs a city that has begun.
    int Faults() const {
        const TrafficFigures& is = Entities().Single<TrafficFigures>();
        return is.Overlaps + is.RedLightRuns + is.Stuck + is.RemovedStuck + is.NotANumber + is.OffRoad + Astray + Missing;
    }
    // Throws when there is no train, so let the city live for a moment before asking. With several
    // trains it gives the first of the snapshot.
    Entity AnyTrain() const { return Query<On<TrainParentTag>>(Entities()).Snapshot().at(0); }
};

const CityRoadsPlan SmallGrid{.Columns = 4, .Rows = 4};

TEST(CityTransport, RunsWithoutFaultAndAlikeWithAnyNumberOfThreads) {
    // The worker pool is shared by the whole process, so its size is kept here and put back below
    // for the tests that follow.
    const int threads = Workers::Shared().Count();
    std::vector<uint64_t> hashes;
    for (const int count : {1, 3}) {
        Workers::Shared().SetCount(count);
        WatchedCity city({.Roads = {.Columns = 5, .Rows = 5}, .Cars = 60, .Transport = {6, 2, 2, true}});
        city.Begin();
        // Lists the public vehicles that have no sound. Wagons are left out of the search, so they
        // may lack it.
        EXPECT_TRUE(
            (Query<On<TrafficPublicTag>, Absent<CarSoundData>, Absent<TrafficWagonComponent>>(city.Entities()).IsEmpty()))
            << "a vehicle is silent";
        // 200 s at 15 frames a second are 3000 frames, in which the stops, lane changes and
        // releases demanded below have time to happen.
        city.Live(200, 1 / 15.0f);
        EXPECT_EQ(city.Faults(), 0);
        EXPECT_GT(city.Stops, 15);
        EXPECT_GT(city.TrainStops, 1);
        EXPECT_GT(city.LaneChanges, 0);
        EXPECT_GT(city.Released, 0);
        // The hash covers the state after the last frame. Any step whose result depends on the
        // order in which threads finish would make the two totals differ.
        hashes.push_back(WorldHash::Of(city.Entities()).Total);
    }
    // Put back before the comparison. The checks in the loop are non-fatal, so a failed one still
    // gets here.
    Workers::Shared().SetCount(threads);
    EXPECT_EQ(hashes[0], hashes[1]);
}

TEST(CityTransport, FindsItsWayInGridsOfAnyKind) {
    // Varies one difficulty at a time: three lanes with single-lane side streets, streets of
    // length 30, and a grid with an eighth of its streets missing.
    for (const CityRoadsPlan& grid : {CityRoadsPlan{.Columns = 4, .Rows = 5, .Lanes = 3, .SideLanes = 1},
                                      CityRoadsPlan{.Columns = 4, .Rows = 4, .Lanes = 2, .StreetLength = 30},
                                      CityRoadsPlan{.Columns = 5, .Rows = 4, .MissingStreets = 0.125f}}) {
        WatchedCity city({.Roads = grid, .Cars = 30, .Transport = {2, 1, 1, true}});
        city.Begin();
        city.Live(40, 0.1f);
        EXPECT_EQ(city.Faults(), 0) << grid.Lanes << " lanes";
    }
}

// In streets with several lanes a line can't turn left from the outer one, and so can't go round a missing street.
TEST(CityTransport, EachLineRunsWhereStreetsAreMissing) {
    // Only the first entry names its type. The bare braces after it take that type, so the first
    // one has to stay a std::tuple.
    for (const auto& [lanes, missing, pattern] :
         {std::tuple(1, 0.25f, 2), {2, 0.05f, 2}, {2, 0.05f, 3}, {2, 0.15f, 2}, {3, 0.25f, 1}}) {
        const CityRoadsPlan grid{.Columns = 6, .Rows = 6, .Lanes = lanes, .MissingStreets = missing, .Seed = pattern};
        // Never started: the number of vehicles that a line has room for is already fixed on the
        // authored line when the city is built.
        CityRun city({.Roads = grid, .Cars = 0, .Transport = {.Buses = 12, .Trams = 8}});
        for (const TrafficPublicRoute* line : city.SubScene().GetAllInChildren<TrafficPublicRoute>())
            EXPECT_GE(line->maxVehicleCount, 6) << line->Name() << ", " << lanes << " lanes, pattern " << pattern;
    }
}

// More would stand before each other's streets.
TEST(CityTransport, EachVehicleHasAPieceOfItsLine) {
    // Asks for far more trams than the line can hold, so that its length and not the plan sets the
    // number.
    WatchedCity city({.Roads = SmallGrid, .Cars = 0, .Transport = {.Buses = 6, .Trams = 50}});
    std::map<std::string, int> counts;
    for (const TrafficPublicRoute* line : city.SubScene().GetAllInChildren<TrafficPublicRoute>()) {
        counts[line->Owner().Name()] = line->maxVehicleCount;
        // At 200 m for each vehicle, three buses need a line of at least 600 m.
        EXPECT_GE(line->Length(), 200.0f * static_cast<float>(line->maxVehicleCount));
    }
    // Looking up an unknown name in the map gives 0, so a line that is missing or named otherwise
    // fails here as well.
    EXPECT_EQ(counts["Bus line 1"], 3);
    EXPECT_GT(counts["Tram line"], 2);
}

TEST(CityTransport, AllWhoGetOutWalkOffAndThoseWhoWaitBoard) {
    WatchedCity city({.Roads = SmallGrid, .Cars = 0, .People = 300, .Transport = {.Buses = 4, .Trams = 2}});
    city.Begin();
    EntityManager& entities = city.Entities();
    // Free seats of each vehicle in the frame before. A change in them is the sign that somebody
    // boarded or got out.
    std::map<Entity, int> seats;
    std::set<Entity> known;
    int out = 0, in = 0, atDoors = 0, first = 0;  // those whom the vehicles brought along
    // Ends as soon as more people have got out than the vehicles brought along, since at least one
    // of them must then have boarded during the run. The limit is 600 s.
    for (int frame = 0; frame < 6000 && out <= first; ++frame) {
        city.Frame(0.1f);
        std::vector<Vec3> doors;
        Query<const CarCapacityComponent, const VehicleEntryElement>(entities).Each(
            [&](Entity vehicle, auto& now, auto entries) {
                // A vehicle seen for the first time is entered with its present seats, so its
                // change is 0 and its passengers go into first instead. With 30 seats and 20 of
                // them free, first grows by 10.
                const auto [before, isNew] = seats.try_emplace(vehicle, now.AvailableCapacity);
                if (isNew) first += now.MaxCapacity - now.AvailableCapacity;
                // The exchange stores the new number for the next frame and gives back the old
                // one. From 20 to 22 free seats is a change of 2, so two people got out.
                const int change = now.AvailableCapacity - std::exchange(before->second, now.AvailableCapacity);
                (change > 0 ? out : in) += std::abs(change);
                if (change > 0) {
                    // Only vehicles that let somebody out in this frame add their doors, so a
                    // person who appears beside any other vehicle isn't counted.
                    for (const auto& door : entries)
                        doors.push_back(entities.Get<LocalToWorld>(door.EntryPointEntity).Position);
                }
            });
        Query<const LocalTransform, On<PedestrianMovementSettings>>(entities).Each(
            [&](Entity person, const LocalTransform& at) {
                // Each person is judged once, in the first frame they are seen, before they have
                // walked away from the door. This query must follow the one above, which gathers
                // the doors of the same frame.
                if (known.insert(person).second) {
                    // Adds at most 1 for a person, even with two doors within half a metre.
                    // Heights are ignored, as a door may lie above the ground.
                    atDoors += std::ranges::any_of(
                        doors, [&](const Vec3& door) { return Distance(Flat(door), Flat(at.Position)) < 0.5f; });
                }
            });
    }
    EXPECT_GT(out, first) << "who has boarded gets out, too";
    // Whoever leaves a seat has to appear at a door in that same frame: nobody may get lost,
    // appear late or come out elsewhere.
    EXPECT_EQ(atDoors, out);
    EXPECT_GT(in, 0);
}

TEST(CityTransport, PeopleFindThePlatformAndBoardTheWagons) {
    for (const std::string_view scene : {CityRun::DefaultScene, std::string_view("Scenes/HybridCity")}) {
        WatchedCity city({.Roads = SmallGrid, .Cars = 0, .People = 300, .Transport = {.Trains = 2}}, scene);
        city.Begin();
        std::map<Entity, int> seats;
        bool hasBoarded = false;
        for (int frame = 0; frame < 4000 && !hasBoarded; ++frame) {
            city.Frame(0.1f);
            Query<const CarCapacityComponent, On<TrafficWagonComponent>>(city.Entities()).Each([&](Entity wagon, auto& now) {
                // A wagon that is new to the map starts with 0, which is never more than its free
                // seats, so the first sight of it doesn't pass for boarding. Later, 30 free seats
                // followed by 29 do.
                hasBoarded |= std::exchange(seats[wagon], now.AvailableCapacity) > now.AvailableCapacity;
            });
        }
        EXPECT_TRUE(hasBoarded) << scene;
    }
}

// The line is a rectangle with right turns, so the next lane lies outside it.
TEST(CityTransport, ATramsEndsStayOutOfTheNextLaneInATurn) {
    // A bus in the middle of the next lane begins 4 - 1.25 = 2.75 m from the rail, so no corner of
    // the tram may swing out that far.
    constexpr float LaneWidth = 4, HalfABus = 1.25f;
    for (const float speed : {1.5f, 14.0f}) {
        WatchedCity city({.Roads = SmallGrid, .Cars = 0, .Transport = {.Trams = 1}});
        city.Begin();
        // The tram has to exist before SingleEntity can find it.
        city.Live(3);
        EntityManager& entities = city.Entities();
        const Entity tram = entities.SingleEntity<TrafficPublicTag>();
        entities.Edit<TrafficSettingsComponent>(tram).MaxSpeed = speed;
        // Inverted infinite bounds, so that the first point of the route sets both corners of the
        // box.
        Vec3 low(INFINITY), high(-INFINITY);
        for (const auto& element : entities.Get<FixedRouteNodeElement>(entities.SingleEntity<FixedRouteNodeElement>())) {
            low = glm::min(low, element.Position);
            high = glm::max(high, element.Position);
        }
        const Vec3 half = entities.Get<BoundsComponent>(tram).Size * 0.5f;
        float swing = 0;
        for (int frame = 0; frame < 4000; ++frame) {
            city.Frame(0.05f);
            const auto& at = entities.Get<LocalTransform>(tram);
            for (const float end : {-half.z, half.z}) {
                // Takes the two corners on the left side, which is the outer one in a right turn.
                const Vec3 corner = at.Position + at.Rotation * Vec3(-half.x, 0, end);
                // The largest distance by which a corner has left the box on any of its four
                // sides. Beside a straight stretch this is just half the tram's width, so anything
                // well above that comes from a turn.
                swing = std::max({swing, low.x - corner.x, low.z - corner.z, corner.x - high.x, corner.z - high.z});
            }
        }
        // Guards the limit below, which a tram that never reached a bend would keep without
        // effort.
        EXPECT_GT(swing, half.x + 0.5f) << "it has not turned";
        EXPECT_LT(swing, LaneWidth - HalfABus) << speed << " m/s";
    }
}

TEST(Routes, GetALaneChangeBetweenLanesOfOneNodeAndLoseItWithEither) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2, .Lanes = 2}, .Cars = 0});
    const TrafficNode& node = *city.SubScene().GetInChildren<TrafficNode>();
    Path &inner = *node.externalLanes[0].paths[0], &outer = *node.externalLanes[1].paths[0];
    auto& line = city.Stage().Create("Line", &city.SubScene()).Add<TrafficPublicRoute>();
    line.distanceBeetweenParallelNodes = 4.5f;
    line.targetOffset = 1000;
    line.maxVehicleCount = 0;
    // The calls run in this order because && goes from left to right: both lanes are accepted,
    // then the first is refused as it's already in the line.
    EXPECT_TRUE(line.AddPath(&inner) && line.AddPath(&outer) && !line.AddPath(&inner));
    line.AddRouteTransition(outer, inner);
    line.RemovePath(&outer);
    EXPECT_TRUE(line.routeChangeLaneTransitions.empty());

    // The removal above emptied the transitions, so the one that is edited next was made by
    // AddPath itself, between the two lanes that lie side by side.
    line.AddPath(&outer);
    // The authored limit is in km/h and the entity's in m/s: 36 / 3.6 gives the 10 expected below.
    line.routeChangeLaneTransitions.at(0).SpeedLimit = 36;
    const auto lastWaypoint = static_cast<int>(outer.wayPoints.size()) - 1;
    const Vec3 start = inner.StartPosition();
    ASSERT_TRUE(city.Start());
    const auto route = city.Entities().Get<FixedRouteNodeElement>(city.Entities().SingleEntity<FixedRouteNodeElement>());
    // Fatal, because the checks below read elements 1 and 2.
    ASSERT_EQ(route.size(), 3u);
    EXPECT_NEAR(Distance(route[1].Position, start), 4, 0.01f);
    EXPECT_FLOAT_EQ(route[1].CustomSpeedLimit, 10);
    // The offset of 1000 set above reaches far past the end of the lane, so the target is held at
    // its last waypoint.
    EXPECT_EQ(route[2].CustomLocalTargetWaypointIndex, lastWaypoint);
}

TEST(Routes, AreNotLaidWhereNoWayLeads) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0});
    const TrafficNode& node = *city.SubScene().GetInChildren<TrafficNode>();
    auto& line = city.Stage().Create("Line", &city.SubScene()).Add<TrafficPublicRoute>();
    EXPECT_TRUE(LayLine(line, std::array{node.GetAnyPath(true)}));
    EXPECT_EQ(line.routes.size(), 8u);
    const LogCapture log;
    // The line still has its 8 routes from the call before. A refusal has to clear them too, or
    // half of an old line would stay behind.
    EXPECT_FALSE(LayLine(line, std::array{node.GetAnyPath(true), node.GetAnyPath(false)}));  // the other way round
    EXPECT_TRUE(line.routes.empty());
}

TEST(Routes, OverTwoLanesOfOneStreetLeadRoundTheBlock) {
    WatchedCity city({.Roads = {.Columns = 4, .Rows = 4, .Lanes = 2}, .Cars = 0, .Transport = {.Buses = 1}});
    TrafficPublicRoute& line = *city.SubScene().GetInChildren<TrafficPublicRoute>();
    line.ignoreCamera = true;
    const LogCapture log;
    const std::vector<TrafficNode*> nodes = city.SubScene().GetAllInChildren<TrafficNode>();
    // Tries one street after another and stops at the first that can be laid, so the line keeps
    // the result of that try.
    const bool isLaid = std::ranges::any_of(nodes, [&](const TrafficNode* node) {
        return node->externalLanes.size() == 2 &&
               LayLine(line, std::array{node->externalLanes[0].paths[0].Get(), node->externalLanes[1].paths[0].Get()});
    });
    ASSERT_TRUE(isLaid);
    EXPECT_EQ(line.routeChangeLaneTransitions.size(), 2u) << "there, and back on another street";
    city.Begin();
    city.Live(200);
    EXPECT_GT(city.LaneChanges, 2);
    EXPECT_EQ(city.Faults(), 0);
}

TEST(Routes, ChangeLanesWhereCrossingsLeadEachLaneOnlyIntoItsLike) {
    CityRun city({.Roads = {.Columns = 4, .Rows = 4, .Lanes = 2}, .Cars = 0});
    auto& line = city.Stage().Create("Line", &city.SubScene()).Add<TrafficPublicRoute>();
    std::vector<const TrafficNode*> wide;
    for (const TrafficNode* node : city.SubScene().GetAllInChildren<TrafficNode>())
        if (node->externalLanes.size() == 2) wide.push_back(node);
    // Throws if the grid has no street with two lanes.
    const auto laneOf = [&](size_t node, int lane) { return wide.at(node)->externalLanes[lane].paths[0].Get(); };
    // Starts in lane 0 and passes through lane 1 of another street. As crossings keep a vehicle in
    // its lane, the loop needs one change to get there and one to get back.
    EXPECT_TRUE(LayLine(line, std::array{laneOf(0, 0), laneOf(wide.size() / 2, 1)}));
    EXPECT_EQ(line.routeChangeLaneTransitions.size(), 2u);
}

TEST(Routes, OfTramsHaveRailsThatCarsStillUse) {
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0});
    Path& street = *city.SubScene().GetInChildren<TrafficNode>()->GetAnyPath(true);
    auto& line = city.Stage().Create("Line", &city.SubScene()).Add<TrafficPublicRoute>();
    ASSERT_TRUE(LayLine(line, std::array{&street}));
    const TrafficGroupType before = street.TrafficGroup();
    line.LayRails();
    EXPECT_TRUE(street.rail);
    // Rails add trams to the groups that may use the street and take none away.
    EXPECT_EQ(street.TrafficGroup(), before | TrafficGroupType::Tram);
    line.TakeUpRails();
    EXPECT_FALSE(street.rail);
    // Taking up the rails has to bring back the default mask, not merely clear the rail.
    EXPECT_EQ(street.trafficGroupMask, TrafficGroupMask());
}

const CityValues OneTrain{.Roads = SmallGrid, .Cars = 0, .Transport = {.Trains = 1}};

TEST(HybridTrains, StopOnceAtEachStationAndKeepTogetherAtAnyFrameRate) {
    std::vector<double> kilometres;
    // 50 and 10 frames a second. The distances covered are compared at the end.
    for (const float frame : {0.02f, 0.1f}) {
        WatchedCity city(OneTrain, "Scenes/HybridCity");
        city.Begin();
        city.Live(3, frame);
        const std::vector<Entity> cars = Tracks::CarsOf(city.Entities(), city.AnyTrain());
        ASSERT_EQ(cars.size(), 4u);
        const auto place = [&](Entity car) { return city.Entities().Get<RigidBodyLink>(car).Body->Position(); };
        double metres = 0;
        std::vector<Vec3> stops;
        for (int second = 0; second < 160; ++second) {
            // Sums the straight distance of each second, so bends are cut short a little, but
            // equally at both frame rates.
            const Vec3 before = place(cars[0]);
            city.Live(1, frame);
            metres += static_cast<double>(Distance(before, place(cars[0])));
            // Notes at most one place a second, and only when the count of stops has grown past
            // the places noted. A second stop at the same station would lie close to the one
            // before and fail the check of 100 m.
            if (city.TrainStops > std::ssize(stops)) stops.push_back(place(cars[0]));
            for (size_t i = 1; i < cars.size(); ++i)
                ASSERT_NEAR(Distance(place(cars[i - 1]), place(cars[i])), 12.5f, 0.35f) << second << " s";
        }
        kilometres.push_back(metres / 1000);
        EXPECT_GE(stops.size(), 2u);
        for (size_t i = 1; i < stops.size(); ++i) EXPECT_GT(Distance(stops[i - 1], stops[i]), 100);
        EXPECT_EQ(city.Faults(), 0);

        // Taken while the entity still exists, since the link goes with it. The object itself is
        // only switched off and keeps its three children.
        const Ref<SceneObject> hull = city.Entities().Get<SceneObjectLink>(cars[0]).Object;
        PoolEntityUtils::DestroyEntity(city.Entities(), cars[0]);
        city.Frame();
        EXPECT_FALSE(hull->IsActive() || city.Entities().Exists(cars[3]));
        EXPECT_EQ(hull->ChildCount(), 3);
        for (float time = 0; time < 5; time += frame) {
            city.Frame(frame);
            Query<const TrafficWagonComponent, const LocalTransform>(city.Entities())
                .Each([&](const TrafficWagonComponent& wagon, const LocalTransform& at) {
                    // The last of three wagons is about 3 * 12.5 = 37.5 m behind its head, so 40 m
                    // allows for a whole train but not for a wagon left at another place.
                    EXPECT_LT(Distance(at.Position, city.Entities().Get<LocalTransform>(wagon.OwnerEntity).Position), 40);
                });
        }
        // Exactly three wagons with bodies: a new train has come complete, and none of the old one
        // are left over.
        EXPECT_EQ((Query<On<TrafficWagonComponent, RigidBodyLink>>(city.Entities()).Count()), 3);
    }
    EXPECT_NEAR(kilometres[0], kilometres[1], 0.1);
}

TEST(HybridTrains, StopWhereADesignerMadeAStopWithoutAStation) {
    WatchedCity city(OneTrain, "Scenes/HybridCity");
    // Before Begin, so that the city starts without stations and the stops must work by
    // themselves.
    for (TrainStation* station : city.Stage().FindAll<TrainStation>()) DestroyNow(station);
    city.Begin();
    city.Live(100);
    EXPECT_GT(city.TrainStops, 0);
}

TEST(HybridTrains, ClimbWithTheirRails) {
    constexpr float Slope = 5;  // degrees
    WatchedCity city(OneTrain, "Scenes/HybridCity");
    // A negative turn about the right axis lifts the far end. At z = 100 the rails are then 100 *
    // tan(5°) = 8.75 m high.
    city.Builder()->Roads().Owner().SetRotation(AngleAxis(-Slope, Right));
    city.Begin();
    for (int i = 0; i < 6; ++i) {
        city.Live(10);
        for (const Entity car : Tracks::CarsOf(city.Entities(), city.AnyTrain())) {
            const Vec3 place = city.Entities().Get<RigidBodyLink>(car).Body->Position();
            EXPECT_NEAR(place.y, place.z * std::tan(Slope * DegreesToRadians), 0.2f) << "at " << place.x << ", " << place.z;
        }
    }
}

// A head and a wagon that make their own entities, with a door.
SceneObject& MakeScriptedTrain(Stage& stage) {
    SceneObject &head = stage.Create("Head"), &wagon = stage.Create("Wagon", &head), &door = stage.Create("Door", &head);
    // Switched off while it is put together, with its wagon and door as children, so that nothing
    // comes to life before the references between them are set.
    head.SetActive(false);
    for (SceneObject* object : {&head, &wagon, &door}) object->Add<HybridEntityRuntimeAuthoring>();
    auto& entry = door.Add<VehicleEntryRuntimeAuthoring>();
    entry.parent = head;
    head.Add<TrafficCarRuntimeAuthoring>();
    // Equal ends leave no room for chance: the train idles for 3 s, on which the times in the test
    // below rest.
    head.Add<TrafficPublicRuntimeEntityAuthoring>().minMaxIdleTime = {3, 3};
    head.Add<CarCapacityRuntimeAuthoring>().entryPoints = {entry};
    head.Add<VelocityRuntimeAuthoring>().rb = head.Add<RigidBody>();
    head.Add<TrainRuntimeAuthoring>().wagons = {wagon.Add<TrainWagonRuntimeAuthoring>()};
    head.SetActive(true);
    return head;
}

TEST(TrainStations, ReleaseEachTrainByItsOwnStop) {
    WatchedCity city(OneTrain, "Scenes/HybridCity");
    city.Begin();
    TrainStation& station = *city.Stage().FindFirst<TrainStation>();
    IHybridEntityRef &first = *MakeScriptedTrain(city.Stage()).Get<IHybridEntityRef>(),
                     &second = *MakeScriptedTrain(city.Stage()).Get<IHybridEntityRef>();
    EntityManager& entities = city.Entities();
    const Entity head = first.RelatedEntity();
    EXPECT_EQ(entities.Get<TrainComponent>(entities.Get<TrafficWagonElement>(head)[0].Entity).NextEntity, head);
    EXPECT_EQ(entities.Get<VehicleLinkComponent>(entities.Get<VehicleEntryElement>(head)[0].EntryPointEntity).LinkedVehicle,
              head);

    std::vector<Entity> released;
    station.TrainCompleted.Add([&](TrainStation&, Entity train) { released.push_back(train); });
    // Kept so that the same stop can be given back after it was unloaded. Without its entity, the
    // station has to refuse a train.
    const Entity stop = station.trainStationNode.Entity();
    station.trainStationNode.UnloadEntity();
    EXPECT_FALSE(station.Activate(first));
    station.trainStationNode.SetEntity(stop);
    // The first train stops at 0 s and the second at 2 s. At 5 s only the first may have been
    // released, and by 7 s both, in this order. One clock shared by the station would release them
    // together or restart the first train's wait.
    ASSERT_TRUE(station.Activate(first));
    city.Run(2);
    ASSERT_TRUE(station.Activate(second));
    EXPECT_EQ(entities.Get<TrafficNodeCapacityComponent>(stop).CarEntity, head);
    city.Run(3);
    EXPECT_EQ(released, std::vector{head});
    city.Run(2);
    EXPECT_EQ(released, (std::vector{head, second.RelatedEntity()}));
    EXPECT_EQ(entities.Get<TrafficNodeCapacityComponent>(stop).Capacity, 1);
}

}  // namespace
}  // namespace city
