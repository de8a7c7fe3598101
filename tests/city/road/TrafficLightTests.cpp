/*
 * Checks how the lights of a crossroad are timed and shown, from the cycle down to the lamp.
 * Handlers run cycles from a shared container or, with customSettings, from lists of their own;
 * nodes, arrows and lamp frames follow the handler they belong to. The timing of shifted cycles is
 * tested on plain lists, most of the rest on a fixture crossroad with two handlers. A changed
 * light count reaches the handlers through SyncHandlers, and Bake reports in the log what doesn't
 * fit together.
 */
#include "TestRoads.h"

#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficLightTimingUtils.h"
#include "city/road/lights/TrafficLightCubeFrame.h"

namespace city {

// GoogleTest finds this through the namespace of LightStateInfo. That lookup doesn't reach into
// the unnamed namespace below, hence its place here. The + 1 lets a state of -1 pick the first
// letter.
static void PrintTo(const LightStateInfo& step, std::ostream* out) {
    *out << "UYGYR"[static_cast<int>(step.LightState) + 1] << step.Duration;
}

namespace {

using Cycle = std::vector<LightStateInfo>;
using enum LightState;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct TrafficLights : TestRoads {
    TrafficLightCrossroad& crossroad = *Segment().Owner().Get<TrafficLightCrossroad>();
    SharedLightStateContainer& shared = Assets::Create<SharedLightStateContainer>("Lights");

    TrafficLights() {
        crossroad.hasLights = true;
        // Both cycles last 46 s. The second is red for 23 s while the first is green and yellow,
        // then green and yellow while the first is red.
        shared.stateArray = {{{{Green, 20}, {Yellow, 3}, {Red, 23}}}, {{{Red, 23}, {Green, 20}, {Yellow, 3}}}};
        crossroad.sharedStateContainer = shared;
        auto& config = Assets::Create<TrafficSegmentConfig>("Segments");
        SceneObject& handler = stage.Create("Handler");
        config.trafficLightHandlerPrefab = handler.Add<TrafficLightHandler>();
        stage.MakeTemplate(handler);
        crossroad.trafficSegmentConfig = config;
        // Needs the container's cycles and the handler prefab, so it comes last.
        crossroad.SyncHandlers(shared);
    }
    TrafficLightHandler& Handler(int index) { return *crossroad.GetTrafficLightHandler(index); }
};

TEST(TrafficLightTiming, ACycleCanBeginLater) {
    const Cycle street{{Green, 20}, {Yellow, 3}, {Red, 23}};
    // An offset of 10 cuts the first green in two and moves the 10 s that were skipped to the end.
    // An offset of the full 46 s or more changes nothing; 99 isn't wrapped to 7. In the cycle that
    // begins and ends red, an offset of 30 brings the 5 s and 10 s of red together, and they merge
    // into 15.
    struct {
        Cycle From;
        float Offset;
        Cycle Expected;
    } const cases[] = {
        {street, 23, {{Red, 23}, {Green, 20}, {Yellow, 3}}},
        {street, 10, {{Green, 10}, {Yellow, 3}, {Red, 23}, {Green, 10}}},
        {street, 46, street},
        {street, 99, street},
        {{{Red, 10}, {Green, 20}, {Red, 5}}, 30, {{Red, 15}, {Green, 20}}},
        {{}, 5, {}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(TrafficLightTimingUtils::GetLightStatesWithTimeOffset(c.From, c.Offset), c.Expected) << c.Offset;
    }
}

TEST_F(TrafficLights, AnArrowIsGreenOnceInTheCycleItFollows) {
    shared.stateArray[0].States = {{Red, 30}, {Green, 20}, {Yellow, 3}};
    CustomArrowLightSettings arrow{.relatedTrafficLightHandler = Handler(0)};
    // The cycle lasts 53 s and its green begins at 30, so the arrow begins at 30 + Offset, wrapped
    // into the cycle. An offset of 20 gives 50 to 60, which leaves green in the first 7 s and the
    // last 3. One of -35 gives -5, which is 48. An arrow enabled for longer than the cycle is
    // green throughout.
    struct {
        float Offset, Enabled;
        Cycle Expected;
    } const cases[] = {
        {0, 10, {{Red, 30}, {Green, 10}, {Red, 13}}},
        {-10, 10, {{Red, 20}, {Green, 10}, {Red, 23}}},
        {20, 10, {{Green, 7}, {Red, 43}, {Green, 3}}},
        {50, 10, {{Red, 27}, {Green, 10}, {Red, 16}}},
        {-35, 10, {{Green, 5}, {Red, 43}, {Green, 5}}},
        {60, 10, {{Red, 37}, {Green, 10}, {Red, 6}}},
        {5, 99, {{Green, 53}}},
    };
    for (const auto& c : cases) {
        arrow.startTimeOffset = c.Offset;
        arrow.enabledDuration = c.Enabled;
        EXPECT_EQ(TrafficLightTimingUtils::GetArrowLightStates(arrow), c.Expected) << c.Offset;
    }
    arrow.relatedTrafficLightHandler = nullptr;
    EXPECT_THAT(TrafficLightTimingUtils::GetArrowLightStates(arrow), IsEmpty());
}

TEST_F(TrafficLights, HandlersRunSharedCyclesOrTheirOwn) {
    EXPECT_EQ(crossroad.HandlerActiveCount(), 2);
    EXPECT_EQ(*Handler(1).LightStates(), shared.stateArray[1].States);
    EXPECT_EQ(Handler(0).GetTotalLightCycleTime(), 46);
    EXPECT_EQ(Handler(0).GetStateDuration(Yellow), 3);

    crossroad.customSettings = true;
    // The first call takes over the shared cycles; the second one below finds timings already set
    // and leaves them alone.
    crossroad.StartOwnTimings();
    EXPECT_EQ(*Handler(1).LightStates(), shared.stateArray[1].States) << "it goes on as it was";
    Handler(0).lightStates[0].Duration = 30;
    crossroad.StartOwnTimings();
    EXPECT_EQ(Handler(0).GetStateDuration(Green), 30) << "and keeps what was set, whenever it is switched on again";
    crossroad.ResetToDefaultTimings();
    EXPECT_TRUE(crossroad.LoopTime(1, 0, 0));
    EXPECT_THAT(*Handler(1).LightStates(),
                ElementsAre(LightStateInfo{Red, 23}, LightStateInfo{Green, 20}, LightStateInfo{Yellow, 3}));
    EXPECT_FALSE(crossroad.LoopTime(0, 7, 0));
    EXPECT_TRUE(log.Contains("TrafficLightHandler Index 7 not found"));

    shared.lightCount = 1;
    crossroad.SyncHandlers(shared);
    EXPECT_EQ(crossroad.HandlerActiveCount(), 1) << "the other is switched off";

    crossroad.SetEnabled(false);
    EXPECT_FALSE(crossroad.HasLights());
}

TEST_F(TrafficLights, OwnTimingsThatLetCarsCollideAreNamed) {
    RoadSegment& segment = *crossroad.Owner().Get<RoadSegment>();
    for (const int index : {0, 1}) Handler(index).AddNode(Node(segment, {0, 0, 10}, 90 * static_cast<float>(index)));
    crossroad.customSettings = true;
    crossroad.StartOwnTimings();
    crossroad.Bake();
    EXPECT_FALSE(log.Contains("its lights"));

    // Green 30 + yellow 3 + red 23 make 56 s, against the 46 s of the other light.
    Handler(0).lightStates[0].Duration = 30;
    crossroad.Bake();
    EXPECT_TRUE(log.Contains("drift apart, with cycles of 56 s and 46 s"));
    crossroad.LoopTime(1, 0, 0);
    crossroad.Bake();
    EXPECT_TRUE(log.Contains("are green together for 4 s"));
    // The log isn't cleared between the steps, so this message has to be absent here for the last
    // check to mean anything.
    EXPECT_FALSE(log.Contains("never green"));
    Handler(0).lightStates = {{Red, 30}};
    crossroad.Bake();
    EXPECT_TRUE(log.Contains("its light 0 is never green"));
}

TEST_F(TrafficLights, NodesObeyTheirHandler) {
    TrafficNode& node = Node(*crossroad.Owner().Get<RoadSegment>(), {0, 0, 10}, 0);
    // A light takes both a handler that holds the node and a lightType that covers the side asked
    // for. Until the type is changed below, that is side 1 alone.
    EXPECT_FALSE(node.HasLight(1));
    Handler(0).AddNode(node);
    EXPECT_TRUE(node.HasLight(1));
    EXPECT_FALSE(node.HasLight(-1));
    EXPECT_FALSE(node.HasLight(0));
    node.lightType = TrafficNodeDirectionType::RightAndLeft;
    EXPECT_TRUE(node.HasLight(-1));
    EXPECT_EQ(crossroad.GetTrafficLightHandlerContainsNode(node), &Handler(0));
    crossroad.RemoveNode(&node, true);
    EXPECT_FALSE(node.HasLight(1));
    EXPECT_THAT(crossroad.trafficNodes, IsEmpty());
}

TEST_F(TrafficLights, APathCanHaveAnArrow) {
    RoadSegment& segment = *crossroad.Owner().Get<RoadSegment>();
    TrafficNode& from = Node(segment, {0, 0, -10}, 180);
    // The arrow follows the handler of the node where the path starts, so the node joins one
    // before the arrow is added.
    Handler(1).AddNode(from);
    Path& path = Connect(from, Node(segment, {0, 0, 10}, 0));
    path.TryToAddCustomLight();
    // Asking again must not add a second arrow.
    path.TryToAddCustomLight();
    ASSERT_THAT(crossroad.customArrowLights, SizeIs(1));
    ASSERT_TRUE(path.HasCustomLight());
    TrafficLightHandler& handler = *path.customLightHandler;
    // The two shared cycles take 0 and 1, so the arrow gets the next index.
    EXPECT_EQ(handler.relatedLightIndex, 2);
    EXPECT_EQ(crossroad.customArrowLights[0].relatedTrafficLightHandler, &Handler(1));
    // As long as the green of the handler it follows.
    EXPECT_EQ(crossroad.customArrowLights[0].enabledDuration, 20);
    EXPECT_TRUE(handler.HasCustomLight(path));
    // The shared container describes two lights, yet syncing must not switch off the arrow's
    // handler as one too many.
    crossroad.SyncHandlers(shared);
    EXPECT_TRUE(handler.Owner().IsActive());
    crossroad.Bake();
    EXPECT_THAT(log.Lines(), IsEmpty());

    path.TryToRemoveCustomLight(true);
    EXPECT_FALSE(path.HasCustomLight());
    EXPECT_THAT(crossroad.customArrowLights, IsEmpty());
    EXPECT_THAT(crossroad.trafficLightHandlerData, SizeIs(2));
}

TEST_F(TrafficLights, BakingReportsWhatDoesNotFit) {
    // A null entry doesn't count as an assigned node.
    crossroad.trafficNodes.push_back(nullptr);
    crossroad.Bake();
    EXPECT_TRUE(log.Contains("has no assigned TrafficNodes"));
    // The fixture made two handlers, so three lights don't match.
    shared.lightCount = 3;
    crossroad.Bake();
    EXPECT_TRUE(log.Contains("Light state count and traffic light handler count not matched"));
    crossroad.sharedStateContainer = nullptr;
    crossroad.Bake();
    EXPECT_TRUE(log.Contains("shared container is null"));
}

TEST_F(TrafficLights, FramesShowTheirState) {
    auto& frame = stage.Create("Frame").Add<TrafficLightFrame>();
    frame.redLight = stage.Create("Red");
    frame.greenLight = stage.Create("Green");
    const auto lit = [&] {
        std::string lamps;
        // Gives the first letters of the lamps that are on, in the order red, yellow, green, and
        // passes over a lamp that isn't there.
        for (const SceneObject* lamp : {frame.redLight.Get(), frame.yellowLight.Get(), frame.greenLight.Get()}) {
            if (lamp && lamp->IsActive()) lamps += lamp->Name()[0];
        }
        return lamps;
    };
    // Without a yellow lamp, Yellow and RedYellow both show red.
    struct {
        LightState State;
        const char *WithYellow, *Without;
    } const cases[] = {{Green, "G", "G"},      {Yellow, "Y", "R"}, {Red, "R", "R"},
                       {RedYellow, "RY", "R"}, {Green, "G", "G"},  {Green, "G", "G"}};
    for (const auto& c : cases) {
        frame.UpdateState(c.State);
        EXPECT_EQ(lit(), c.Without);
    }
    frame.yellowLight = stage.Create("Yellow");
    // The last case left the frame at Green and the next loop begins with Green, so the state is
    // reset to let the first update reach the new lamp.
    frame.CurrentLightState = Uninitialized;
    for (const auto& c : cases) {
        frame.UpdateState(c.State);
        EXPECT_EQ(lit(), c.WithYellow);
    }

    auto& cube = stage.Create("Cube").Add<TrafficLightCubeFrame>();
    cube.UpdateState(RedYellow);
    // A cube shows a single colour, and for red with yellow that is red.
    EXPECT_EQ(cube.LampColor, StateToColor(Red));
}

TEST_F(TrafficLights, LampsOfAPostFollowTheHandlerOfTheirIndex) {
    auto& post = stage.Create("Post").Add<TrafficLightObject>();
    std::vector<TrafficLightFrame*> frames;
    for (int index = 0; index < 2; ++index) {
        frames.push_back(&stage.Create("Frame", &post.Owner()).Add<TrafficLightFrame>());
        frames[index]->initialLightIndex = index;
        frames[index]->trafficLightObject = post;
    }
    post.AssignInitialChilds();
    EXPECT_EQ(post.GetCurrentIndexFrame(*frames[1]), 1) << "where it said it belongs";
    // The offset is added to each index and wraps at two lights: 0 becomes 1, and 1 becomes 2,
    // which is 0 again.
    post.SetIndexOffset(1);
    EXPECT_THAT(post.GetLightIndexes(), ElementsAre(1, 0));
    EXPECT_EQ(post.GetCurrentIndexFrame(*frames[1]), 0);

    crossroad.AddChildLight(post);
    EXPECT_EQ(post.connectedId, crossroad.UniqueId());
    EXPECT_NE(post.connectedId, 0);
    EXPECT_TRUE(Handler(0).ContainsTrafficLight(*frames[1]));
    // Moves the frame from index 0 to 1, where the other frame already is. That leaves index 0
    // without a lamp, and the search below finds two for handler 1.
    EXPECT_TRUE(post.ChangeFrameIndex(*frames[1], 0, 1));
    EXPECT_FALSE(post.HasLightIndex(0));
    Handler(1).trafficLightsParents = post.Owner();
    Handler(1).FindChildLights();
    EXPECT_THAT(Handler(1).GetLights(), SizeIs(2));

    post.AssignCrossRoad(nullptr, false);
    EXPECT_EQ(post.connectedId, 0);
}

}  // namespace
}  // namespace city
