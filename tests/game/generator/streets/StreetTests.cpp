/*
 * Runs generated streets, waypoint traffic, street posts and hedges on a simulated stage and
 * judges them by what can be seen from outside: positions, counts, overlaps and logged errors. The
 * city tests let a generator build roads, routes and footpaths; the later traffic tests lay
 * WaypointRoutes on a street object by hand and give that object to WaypointTraffic as its routes.
 * Where a test builds its traffic by hand, a frame has to run before Cars() is read. Durations are
 * counted in frames, sixty to a second, so 60 * 40 is forty seconds.
 */
#include "tests/game/generator/streets/StreetCity.h"

#include "city/road/PedestrianNode.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "game/generator/Drivable.h"
#include "game/generator/Hedge.h"
#include "game/generator/StreetPost.h"
#include "game/generator/streets/RoadPiece.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <set>

namespace game {

using Structure = _block::BlockStructure;

// Three by three blocks have 4 x 4 = 16 junctions: 4 corners, 8 at the edges and 4 inside. Between
// them lie 2 x 4 x 3 = 24 straight roads. The arms of the junctions add up to 4 x 2 + 8 x 3 + 4 x
// 4 = 48, the number expected of ConnectedRoad.
TEST(GeneratedStreets, JoinThreeByThreeBlocks) {
    StreetCity city({Structure::BLOCK_E});
    city.Gen.gridX = city.Gen.gridZ = 3;
    // The blocks and road of the last seed are cleared before each new try, as the counts below
    // are meant for one city. The loop has no upper bound and relies on some seed leaving the
    // column in line.
    for (city.Gen.seed = 1;; ++city.Gen.seed) {  // until the middle column is not shifted
        city.Gen.ClearBlocks();
        city.Gen.CleanRoad();
        city.Generate();
        // Leaving the loop here keeps the city of this seed standing for the checks. Columns count
        // from 0, so 1 is the middle one of three.
        if (city.Gen.staggerOffsetDict[1] == 0) break;
    }
    EXPECT_EQ(city.Gen.listOfBorderPoints.size(), 49);
    EXPECT_EQ(city.All<TurnRoad>().size(), 4);
    EXPECT_EQ(city.All<TCrossRoad_3_dir>().size(), 8);
    EXPECT_EQ(city.All<XCrossRoad_4_dir>().size(), 4);
    EXPECT_EQ(city.All<StraightRoad>().size(), 24);
    EXPECT_EQ(city.All<ConnectedRoad>().size(), 48);
}

// Cars never come to an end, and walkers reach every piece.
TEST(GeneratedStreets, LeadOnEverywhere) {
    for (int seed = 1; seed <= 30; ++seed) {
        SCOPED_TRACE(seed);
        StreetCity city;
        city.Gen.seed = seed;
        // X runs from 2 to 7 and Z from 2 to 6. As 6 and 5 share no factor, the thirty seeds meet
        // each pair of sizes exactly once; seed 7, for example, gives 3 by 4.
        city.Gen.gridX = 2 + seed % 6, city.Gen.gridZ = 2 + seed % 5;
        city.Generate();
        for (const WaypointRoute* route : city.All<WaypointRoute>()) {
            EXPECT_FALSE(route->followOns.empty())
                << route->Name() << " at " << route->Owner().Position().x << ", " << route->Owner().Position().z;
            for (const Ref<WaypointRoute>& next : route->followOns) {
                // Waypoints are relative to the owner of their route, so both ends go through
                // ToWorld before they are compared. A gap of a centimetre or more would let a car
                // jump when it changes routes.
                const Vec3 end = route->Owner().ToWorld(route->waypoints.back());
                EXPECT_LT(Distance(end, next->Owner().ToWorld(next->waypoints.front())), 0.01f);
            }
        }

        const std::vector<city::PedestrianNode*> nodes = city.All<city::PedestrianNode>();
        // Walks the footpaths from the first node: rest holds nodes whose neighbours are still to
        // be visited, reached those already met. at(0) comes before nodes[0], so a city without
        // nodes ends in an exception and not in a read past the end.
        std::set<const city::PedestrianNode*> reached{nodes.at(0)};
        std::vector<const city::PedestrianNode*> rest{nodes[0]};
        while (!rest.empty()) {
            const city::PedestrianNode* node = rest.back();
            rest.pop_back();
            node->IterateConnectedNodes([&](const city::PedestrianNode& next) {
                EXPECT_LT(Distance(node->Owner().Position(), next.Owner().Position()), 40);
                // A node is put on the stack just the first time it is met, which ends the search
                // although the paths form circles.
                if (reached.insert(&next).second) rest.push_back(&next);
            });
        }
        EXPECT_EQ(reached.size(), nodes.size());
    }
}

TEST(WaypointTraffic, LeavesOutWhatLiesTooFarAway) {
    // NAN needs its own turn because each ordered comparison with it is false: a test such as
    // "distance > limit" would let it through, though it stops the other two.
    for (const float far : {1e10f, INFINITY, NAN}) {
        SCOPED_TRACE(far);
        // Created before the city, so that errors from generating count as well. It lasts through
        // both halves of the test, which is why the second half expects 2 errors in total, not 1.
        const LogCapture log;
        StreetCity city;
        city.Generate(/*cars=*/20);
        city.All<WaypointRoute>()[0]->waypoints.back().x = far;
        for (int frame = 0; frame < 60; ++frame) city.Stage.Frame();
        // One error after sixty frames means that the bad route is reported once and not again in
        // each frame.
        EXPECT_TRUE(log.Count(LogLevel::Error) == 1 && log.Contains("nor 0 others"));
        EXPECT_GT(std::ranges::count_if(city.Traffic().Cars(), &WaypointCar::IsDriving), 15);

        // Now the generator's own object is moved away, not just a single waypoint. Restart makes
        // the traffic begin again with the changed places.
        city.Gen.Owner().SetPosition({far, 0, 0});
        city.Traffic().Restart();
        for (int frame = 0; frame < 60; ++frame) city.Stage.Frame();
        EXPECT_EQ(log.Count(LogLevel::Error), 2);
    }
}

TEST(WaypointTraffic, KeepsToLightsAndTouchesNobody) {
    StreetCity city;
    city.Generate(/*cars=*/200);
    WaypointTrafficFigures figures;
    for (int frame = 0; frame < 60 * 60; ++frame) {
        city.Stage.Frame();
        // Counting at each third frame covers 3 / 60 = 1 / 20 second, so the step passed here must
        // change together with the 3.
        if (frame % 3 == 0) figures.Count(city.Traffic(), 1 / 20.0f);
    }
    EXPECT_EQ(city.Traffic().Cars().size(), 200);
    EXPECT_EQ(figures.Overlaps, 0);
    EXPECT_EQ(figures.RedLightRuns, 0);
    EXPECT_LT(figures.LongestStanding, 60 + 2 * 60) << "who is stuck goes on elsewhere";
    // 200 cars for 60 seconds at a mean of 2 metres a second make 24000 metres.
    EXPECT_GT(figures.Driven, 200 * 60 * 2) << "they hardly move";
}

TEST(WaypointTraffic, WaitsForWhoeverStandsInTheWay) {
    StreetCity city;
    city.Generate(/*cars=*/20);
    city.Stage.Frame();
    const WaypointTraffic& traffic = city.Traffic();
    // Way[0] is the index of the lane the car is on now, and Front is measured along that lane.
    const auto laneOf = [&](const WaypointCar& car) -> const Lane& { return traffic.Lanes()[static_cast<size_t>(car.Way[0])]; };
    // The player is put 7 ahead of the bumper. More than 8 must be left of the lane, or that point
    // would lie at its end or beyond it.
    const auto car =
        std::ranges::find_if(traffic.Cars(), [&](const WaypointCar& car) { return laneOf(car).Length - car.Front > 8; });
    ASSERT_NE(car, traffic.Cars().end());

    SceneObject& player = city.Stage.Create("Player");
    player.SetLayer(Layers::IndexOf("Player"));
    CapsuleCollider& body = player.Add<CapsuleCollider>();
    // A capsule 1.8 high with its middle at 0.9 has its feet at the object's position, so the
    // player can be set straight onto the lane.
    body.SetCenter({0, 0.9f, 0});
    body.SetRadius(0.28f);
    body.SetHeight(1.8f);
    player.SetPosition(laneOf(*car).PointAt(car->Front + 7));
    for (int frame = 0; frame < 600; ++frame) city.Stage.Frame();
    // Taking Shape.Front from the distance between the two positions leaves the gap before the
    // bumper. It was 7 at first, so a result below 3 shows that the car drove up, and one above
    // 0.5 that it stopped in time.
    const float distance = Distance(car->Object->Position(), player.Position()) - car->Shape.Front;
    EXPECT_GT(distance, 0.5f);
    EXPECT_LT(distance, 3);

    // The turn of the wheels shows that the car rolls on, wherever its way leads in the meantime;
    // a distance between two places could be small after a round trip.
    const float before = car->WheelTurn;
    Destroy(&player);
    for (int frame = 0; frame < 1800; ++frame) city.Stage.Frame();
    EXPECT_GT(car->WheelTurn, before + 10);
}

TEST(StreetPost, StandsAgainWhenNobodyLooks) {
    Stage stage;
    SceneObject& ground = stage.Create("Ground");
    ground.SetLayer(Layers::IndexOf("Ground"));
    // The box is 0.2 high around the origin, so its top is at 0.1, the height at which the hydrant
    // is placed.
    ground.Add<BoxCollider>().SetSize({50, 0.2f, 50});
    SceneObject& hydrant = stage.Copy(*Assets::LoadTemplate("Generated/Things/Hydrant"));
    hydrant.SetPosition({0, 0.1f, 0});
    hydrant.Get<StreetPost>()->KnockOver(Forward * 8.0f);
    for (int frame = 0; frame < 180; ++frame) stage.Frame();
    EXPECT_GT(hydrant.Position().z, 1);
    // A height above zero shows that the fallen hydrant lies on the ground and has not dropped
    // through it.
    EXPECT_GT(hydrant.Position().y, 0);
    for (int frame = 0; frame < 3600; ++frame) stage.Frame();
    EXPECT_LT(Distance(hydrant.Position(), {0, 0.1f, 0}), 0.01f);
    EXPECT_FALSE(hydrant.Get<StreetPost>()->IsDown());
}

TEST(StreetPost, OfATrafficLightIsDarkWhileItLies) {
    Stage stage;
    SceneObject& junction = stage.Copy(*Assets::LoadTemplate("Generated/Roads/CrossRoad"));
    StreetPost& post = *junction.GetInChildren<StreetPost>();
    // Searches anew at each call, because the light is expected to vanish with the fall and to be
    // there again later. A pointer kept from the start would tell nothing of that.
    const auto shines = [&] { return post.Owner().GetInChildren<WaypointLight>() != nullptr; };
    EXPECT_TRUE(shines());
    post.KnockOver(Forward * 8.0f);
    for (int frame = 0; frame < 1200; ++frame) {
        stage.Frame();
        // ASSERT ends the test at the first frame with light, where EXPECT could repeat the
        // failure up to 1200 times.
        ASSERT_FALSE(shines()) << "after " << frame << " frames";
    }
    for (int frame = 0; frame < 2500; ++frame) stage.Frame();
    EXPECT_FALSE(post.IsDown());
    EXPECT_TRUE(shines());
}

TEST(Hedge, HasAGapWhereACarBrokeThroughUntilNobodyIsThere) {
    Stage stage;
    SceneObject& hedge = stage.Copy(*Assets::LoadTemplate("Generated/Blocks/Plots")->FindBelow("Hedge"));
    hedge.SetPosition(Zero);
    // Feels for colliders with a small ball at knee height, at a given place along the hedge.
    const auto blocks = [](float x) { return !OverlapSphere({x, 0.5f, 0}, 0.2f).empty(); };
    // Reaches from -1 to 1 along the hedge and from 0.2 to 1.8 in height, so the places 4 to
    // either side stay untouched.
    const QueryBox car{.Center = Up, .Half = {1, 0.8f, 2}};
    EXPECT_GE(Hedge::Flatten(car, hedge).size(), 2u);
    // The same box finds nothing the second time: what already lies flat is not returned again.
    EXPECT_TRUE(Hedge::Flatten(car, hedge).empty());
    EXPECT_TRUE(!blocks(0) && blocks(-4) && blocks(4));

    SceneObject& player = stage.Create("Player");
    player.SetLayer(Layers::IndexOf("Player"));
    player.Add<CapsuleCollider>();
    for (int frame = 0; frame < 3800; ++frame) stage.Frame();
    // Asks at 0.8 and not at 0, because the player's own capsule stands at the origin and could be
    // taken for hedge.
    EXPECT_FALSE(blocks(0.8f)) << "he stands in it";
    Destroy(&player);
    for (int frame = 0; frame < 200; ++frame) stage.Frame();
    EXPECT_TRUE(blocks(0.8f));
}

// It needs no generated city.
TEST(WaypointTraffic, BeginsAnewWhereARouteEnds) {
    Stage stage;
    SceneObject& street = stage.Create("Street");
    WaypointRoute& route = street.Add<WaypointRoute>();
    route.waypoints = {{0, 0, 0}, {0, 0, 60}};
    route.vehicles = {Assets::LoadTemplate("Generated/Cars/Saloon")};
    WaypointTraffic& traffic = stage.Create("Traffic").Add<WaypointTraffic>();
    traffic.routes = street;
    int drives = 0;
    float last = Endless;
    for (int frame = 0; frame < 60 * 60; ++frame) {
        stage.Frame();
        const float z = traffic.Cars()[0].Object->Position().z;
        // Falling back by more than 30 within one frame, say from 58 to 2, is a new start and not
        // driving. As last begins at Endless, the first frame counts as a drive too, so more than
        // 4 means at least four restarts.
        drives += z < last - 30;
        last = z;
    }
    EXPECT_GT(drives, 4);
}

// Also one that has come up to its bumper.
TEST(WaypointTraffic, GoesRoundAParkedCarWhenNobodyComesTowardsIt) {
    for (const float gap : {60.0f, 0.3f}) {
        SCOPED_TRACE(gap);
        Stage stage;
        SceneObject& street = stage.Create("Street");
        const Ref<SceneObject> saloon = Assets::LoadTemplate("Generated/Cars/Saloon");
        // Adds a route to the shared street object. The number of cars is given as that many
        // copies of the saloon in vehicles.
        const auto addLane = [&](std::vector<Vec3> waypoints, int cars) {
            WaypointRoute& route = street.Add<WaypointRoute>();
            route.waypoints = std::move(waypoints);
            route.vehicles.assign(static_cast<size_t>(cars), saloon);
            return Ref(route);
        };
        addLane({{2, 0, 0}, {2, 0, 150}}, 1);
        // Runs the other way, 4 beside the first lane. Its five cars are the oncoming traffic that
        // the first car has to let by before it pulls out.
        addLane({{-2, 0, 150}, {-2, 0, 0}}, 5);
        WaypointTraffic& traffic = stage.Create("Traffic").Add<WaypointTraffic>();
        traffic.routes = street;
        // Looks the car up at each call, since there is none before the first frame of the loop
        // below.
        const auto first = [&]() -> const WaypointCar& { return traffic.Cars()[0]; };
        do stage.Frame();
        while (first().Way[0] != 0 || first().Front > 20);
        // The place is reckoned from where the bumper is now: at 15 with a gap of 0.3 the middle
        // of the parked car comes to 17.55. It is turned to face the one that arrives.
        const WaypointCar parked = ParkedCar(stage, {2.2f, 0, first().Front + gap + 2.25f}, AngleAxis(180, Up));
        WaypointTrafficFigures figures;
        int hits = 0;
        float passed = 0, hoots = 0;  // seconds
        // passed is both the result and the sign to stop: it stays 0 until the car is well beyond,
        // then takes the time that this needed.
        for (float time = 0; time < 60 && passed == 0; time += 1 / 60.0f) {
            stage.Frame();
            figures.Count(traffic, 1 / 60.0f);
            if (first().Object->FindChild("Horn")) hoots += 1 / 60.0f;
            // The parked car does not belong to the traffic, so the figures know nothing of it and
            // touches with it are counted here.
            for (const WaypointCar& car : traffic.Cars()) hits += car.IsDriving() && WaypointTrafficFigures::Touch(car, parked);
            if (first().Object->Position().z > parked.Object->Position().z + 15) passed = time;
        }
        EXPECT_GT(passed, 3) << "it waits a moment";
        EXPECT_TRUE(hoots > 0.5f && hoots < 3) << hoots;
        EXPECT_EQ(hits + figures.Overlaps, 0);
        // Having passed is not enough; the car must be back in its own lane at x = 2.
        EXPECT_NEAR(first().Object->Position().x, 2, 0.3f);
    }
}

// Its corner stands near the middle line, so that some 2.5 m are free.
TEST(WaypointTraffic, GetsPastACarThatWasLeftSlantedInTheMiddle) {
    for (const char* model : {"Saloon", "Van", "Lorry"}) {
        for (const float turn : {45.0f, -45.0f}) {
            SCOPED_TRACE(fmt::format("{} {}", model, turn));
            Stage stage;
            SceneObject& street = stage.Create("Street");
            WaypointRoute& route = street.Add<WaypointRoute>();
            route.waypoints = {{2, 0, 0}, {2, 0, 120}};
            route.vehicles = {Assets::LoadTemplate(std::string("Generated/Cars/") + model)};
            WaypointTraffic& traffic = stage.Create("Traffic").Add<WaypointTraffic>();
            traffic.routes = street;
            // The comma runs one frame before Cars() is read, as the car must exist first. The
            // reference is used for the rest of the test, so the list must not move its cars while
            // frames run.
            const WaypointCar& car = (stage.Frame(), traffic.Cars()[0]);
            while (!car.IsDriving() || car.Front > 30) stage.Frame();
            // Placed once the front is at 30 or less, which leaves the car about 30 to notice it.
            const WaypointCar parked = ParkedCar(stage, {0.9f, 0, 60}, AngleAxis(turn, Up));
            int hits = 0;
            float furthest = 0;
            for (int frame = 0; frame < 60 * 40 && furthest < 80; ++frame) {
                stage.Frame();
                hits += WaypointTrafficFigures::Touch(car, parked);
                // Ends the loop at 80, which is 20 beyond the obstacle. This matters because the
                // route has no successor and a car at its end begins anew, which would set the
                // value back.
                furthest = car.Object->Position().z;
            }
            EXPECT_GT(furthest, 80);
            EXPECT_EQ(hits, 0);
        }
    }
}

// Makes a parked object count as a car that a player can drive. The test sets IsFree to say
// whether somebody sits at the wheel.
struct SteeringWheel final : Component, Drivable {
    bool IsFree = false;
    bool IsWheelFree() const override { return IsFree; }
};
COMPONENT(SteeringWheel) {}

// Who waits for green in a player's car stands in the way as well, but not for long.
TEST(WaypointTraffic, GoesRoundACarAtARedLightOnceNobodySitsInIt) {
    constexpr float Line = 100, Parked = 70;
    Stage stage;
    SceneObject& street = stage.Create("Street");
    // The second route begins where the first ends, so the way leads on beyond the light and the
    // stop at Line is not simply the end of the road.
    WaypointRoute &before = street.Add<WaypointRoute>(), &after = stage.Create("Next", &street).Add<WaypointRoute>();
    before.waypoints = {{2, 0, 0}, {2, 0, Line}};
    before.vehicles = {Assets::LoadTemplate("Generated/Cars/Saloon")};
    after.waypoints = {{2, 0, Line}, {2, 0, Line + 50}};
    before.followOns = {after};
    WaypointTraffic& traffic = stage.Create("Traffic").Add<WaypointTraffic>();
    traffic.routes = street;
    const WaypointCar& car = (stage.Frame(), traffic.Cars()[0]);
    while (!car.IsDriving() || car.Way[0] != 0 || car.Front > 50) stage.Frame();
    // Light and parked car come when the front is at 50 or less, still 20 short of the obstacle.
    stage.Create("Light").Add<WaypointLight>().Control(before);
    SteeringWheel& wheel = ParkedCar(stage, {2, 0, Parked}).Object->Add<SteeringWheel>();
    // Lets the time pass and returns where the bumper is then. The lane starts at z = 0 and runs
    // along z, so the result can be compared with Parked and Line directly.
    const auto frontAfter = [&](int seconds) {
        for (int frame = 0; frame < 60 * seconds; ++frame) stage.Frame();
        return car.Object->Position().z + car.Shape.Front;
    };
    EXPECT_LT(frontAfter(30), Parked);
    wheel.IsFree = true;
    // Near 100 proves two things: the car got past the obstacle at 70, and it still stopped for
    // the light.
    EXPECT_NEAR(frontAfter(30), Line, 1);
}

TEST(WaypointTraffic, TurnsBackWhereNobodyGetsThrough) {
    Stage stage;
    SceneObject& street = stage.Create("Street");
    WaypointRoute &there = street.Add<WaypointRoute>(), &back = street.Add<WaypointRoute>();
    there.waypoints = {{2, 0, 0}, {2, 0, 120}};
    there.vehicles = {Assets::LoadTemplate("Generated/Cars/Van")};
    back.waypoints = {{-2, 0, 120}, {-2, 0, 0}};
    there.followOns = {back};
    WaypointTraffic& traffic = stage.Create("Traffic").Add<WaypointTraffic>();
    traffic.routes = street;
    SceneObject& wall = stage.Create("Wall");
    wall.SetPosition({0, 1, 80});
    // Reaches from -20 to 20 across both lanes, so there is no way round it on either side.
    wall.Add<BoxCollider>().SetSize({40, 2, 1});
    const WaypointCar& van = (stage.Frame(), traffic.Cars()[0]);
    while (!van.IsDriving() || van.Way[0] != 0 || van.Front > 50) stage.Frame();
    // First waits up to a minute for the van to take the lane back, then up to twenty seconds for
    // Round to end. Place and heading are judged after that, as they are still changing during the
    // turn.
    for (int frame = 0; frame < 60 * 60 && van.Way[0] == 0; ++frame) stage.Frame();
    for (int frame = 0; frame < 60 * 20 && van.Round; ++frame) stage.Frame();
    EXPECT_FALSE(van.Round);
    EXPECT_NEAR(van.Object->Position().x, -2, 0.3f);
    EXPECT_LT(van.Object->Forward().z, -0.9f);
}

// In a town's corner the tail of a lorry cuts across the inner lane.
TEST(WaypointTraffic, GetsALorryRoundACarThatStandsAtTheKerbOfABend) {
    constexpr float Radius = 6.5f, Straight = 60, AtKerb = 0.6f;
    // The centre lies Radius to the right of where the straight ends. 0 degrees gives (0, 0, 60),
    // where the first straight arrives, and 90 degrees gives (6.5, 0, 66.5), where the second one
    // leaves along x.
    const auto inBend = [](float degrees) { return Vec3(Radius, 0, Straight) - AngleAxis(degrees, Up) * Right * Radius; };
    Stage stage;
    SceneObject& street = stage.Create("Street");
    WaypointRoute& route = street.Add<WaypointRoute>();
    route.waypoints = {{0, 0, 0}};
    for (int degrees = 0; degrees <= 90; degrees += 10) route.waypoints.push_back(inBend(static_cast<float>(degrees)));
    route.waypoints.push_back(inBend(90) + Right * Straight);
    route.vehicles = {Assets::LoadTemplate("Generated/Cars/Lorry")};
    WaypointTraffic& traffic = stage.Create("Traffic").Add<WaypointTraffic>();
    traffic.routes = street;
    const WaypointCar& lorry = (stage.Frame(), traffic.Cars()[0]);
    while (!lorry.IsDriving() || lorry.Front > 30) stage.Frame();
    const Quat along = AngleAxis(45, Up);
    // Moves the car 0.6 from the middle of the lane towards the centre of the bend, on the inner
    // side, and turns it along the lane at that point.
    const WaypointCar parked = ParkedCar(stage, inBend(45) + along * Right * AtKerb, along);
    int hits = 0;
    bool hasPassed = false;
    for (int frame = 0; frame < 60 * 40 && !hasPassed; ++frame) {
        stage.Frame();
        hits += WaypointTrafficFigures::Touch(lorry, parked);
        // The bend ends at x = 6.5, so this is reached 18 further on, when the whole lorry has had
        // room to leave the bend.
        hasPassed = lorry.Object->Position().x > Radius + 18;
    }
    EXPECT_TRUE(hasPassed);
    EXPECT_EQ(hits, 0);
}

}  // namespace game
