#include "TestRoads.h"

#include "city/road/PedestrianNodeSettings.h"
#include "city/road/SnapUtils.h"
#include "city/road/footpaths/PedestrianNodeUtils.h"

namespace city {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct PedestrianNodes : TestRoads {
    PedestrianNode& a = Pedestrian({0, 0, 0});
    PedestrianNode& b = Pedestrian({10, 0, 0});
};

TEST_F(PedestrianNodes, WalkwaysGoBothWaysUnlessOneSideSaysSo) {
    EXPECT_FALSE(a.AddNode(&a));
    EXPECT_FALSE(a.AddConnection(nullptr));
    EXPECT_TRUE(a.AddNode(&b));
    EXPECT_FALSE(a.CheckConnection(b));
    EXPECT_TRUE(log.Contains("partially connected"));
    a.AddConnectionData(&b)->Oneway = true;
    EXPECT_TRUE(a.CheckConnection(b));
    EXPECT_TRUE(a.IsOneWayConnection(b));
    EXPECT_FALSE(b.IsOneWayConnection(a));

    EXPECT_FALSE(b.AddConnection(&a)) << "only half of it was missing";
    EXPECT_TRUE(a.HasDoubleConnection(b));
    EXPECT_FALSE(a.IsOneWayConnection(b));
    EXPECT_TRUE(a.RemoveConnection(&b));
    EXPECT_THAT(a.connectionDataContainer, IsEmpty());
    EXPECT_FALSE(a.RemoveConnection(&b));
}

TEST_F(PedestrianNodes, OneCannotWalkWhereTheWayIsShut) {
    a.AddConnection(&b);
    TrafficNode& road = Node(Segment(), {5, 0, 0}, 0);
    a.AttachToTrafficNode();
    EXPECT_FALSE(a.connectedTrafficNode) << "too far away";
    a.connectedTrafficNode = b.connectedTrafficNode = road;
    EXPECT_TRUE(a.HasConnection(&b));
    road.hasCrosswalk = false;
    EXPECT_FALSE(a.HasConnection(&b));
    b.connectedTrafficNode = nullptr;
    EXPECT_TRUE(a.HasConnection(&b));
    b.Owner().SetActive(false);
    EXPECT_FALSE(a.HasConnection(&b));
    EXPECT_FALSE(a.HasConnection(nullptr));
}

TEST_F(PedestrianNodes, LongWaysAreDivided) {
    PedestrianNode& c = Pedestrian({0, 0, 5});
    a.AddConnection(&b);
    a.AddConnection(&c);
    a.BakeConnections(4);
    // Neither was baked before, yet each has a record of its own.
    EXPECT_EQ(a.TryToGetConnectionData(&b)->SubNodeCount, 2);
    EXPECT_EQ(a.TryToGetConnectionData(&c)->SubNodeCount, 1);
    EXPECT_THAT(a.GetSubNodePosition({10, 0, 0}, 0, 1), IsNear(Vec3{5, 0, 0}));
    a.BakeConnections(0);
    EXPECT_EQ(a.TryToGetConnectionData(&b)->SubNodeCount, 0);
    c.BakeConnections(6);
    EXPECT_FALSE(c.TryToGetConnectionData(&a));
}

TEST_F(PedestrianNodes, ADestroyedNodeLeavesItsNeighbours) {
    a.AddConnection(&b);
    DestroyNow(&b.Owner());
    a.BakeConnections(2);
    a.Bake();
    EXPECT_THAT(a.defaultConnectedPedestrianNodes, IsEmpty());
    EXPECT_THAT(log.Lines(), IsEmpty());
}

TEST_F(PedestrianNodes, TheTypeDecidesAboutCapacityShapeAndSettings) {
    a.SetCapacity(3);
    EXPECT_EQ(a.Capacity(), -1);
    a.ChangeNodeType(PedestrianNodeType::Sit);
    a.SetCapacity(3);
    EXPECT_EQ(a.Capacity(), 3);
    EXPECT_TRUE(a.Owner().Get<PedestrianNodeSeatSettings>());
    a.ChangeNodeType(PedestrianNodeType::CarParking);
    EXPECT_EQ(a.Capacity(), 0);
    EXPECT_FALSE(a.Owner().Get<PedestrianNodeSeatSettings>());

    a.maxPathWidth = 2;
    a.height = 5;
    EXPECT_EQ(a.Height(), 2);
    a.pedestrianNodeShapeType = NodeShapeType::Rectangle;
    EXPECT_EQ(a.Height(), 5);
}

TEST_F(PedestrianNodes, NodesFindTheirNeighboursAlongTheStreet) {
    Pedestrian({0, 0, 10});
    a.rightHorizontal = true;
    a.ConnectButton();
    a.ConnectButton();
    EXPECT_THAT(a.autoConnectedPedestrianNodes, ElementsAre(Ref<PedestrianNode>(b)));
}

TEST_F(PedestrianNodes, ATwoClicksTwiceJoinAndPart) {
    const PointerRay pointer{{10.4f, 50, 0}, {0, -1, 0}};
    int heard = 0;
    a.OnHandleConnection.Add([&](PedestrianNode& found) { heard += &found == &b; });
    EXPECT_EQ(a.HandleConnection(pointer, false), &b);
    EXPECT_TRUE(a.HasDoubleConnection(b));
    a.LockConnection = true;
    a.HandleConnection(pointer, false);
    EXPECT_TRUE(a.HasDoubleConnection(b));
    a.LockConnection = false;
    a.HandleConnection(pointer, false);
    EXPECT_FALSE(a.ConnectedTo(b));
    EXPECT_EQ(heard, 3);
    EXPECT_EQ(a.HandleConnection({{30, 50, 0}, {0, -1, 0}}, false), nullptr);
}

TEST(Benches, SeatsAreCentred) {
    struct {
        int Count;
        std::vector<float> Places;
    } const cases[] = {{1, {0}}, {2, {-0.2f, 0.2f}}, {3, {-0.4f, 0, 0.4f}}, {4, {-0.6f, -0.2f, 0.2f, 0.6f}}};
    for (const auto& c : cases) {
        for (int seat = 0; seat < c.Count; ++seat) {
            const Vec3 place =
                PedestrianBenchPositionHelper::GetSeatPosition(seat, c.Count, 0.4f, {5, 0, 0}, {0, 0, 1}, AngleAxis(90, Up));
            EXPECT_THAT(place, IsNear(Vec3{6, 0, -c.Places[seat]})) << seat << " of " << c.Count;
        }
    }
}

TEST_F(PedestrianNodes, ThingsDropOntoTheGround) {
    SceneObject& ground = stage.Create("Ground");
    ground.SetPosition({0, 1.5f, 0});
    ground.Add<BoxCollider>().SetSize({4, 1, 4});
    SceneObject& roof = stage.Create("Roof");
    roof.SetPosition({0, 8, 0});
    roof.Add<BoxCollider>();

    SceneObject& thing = stage.Create("Thing");
    SnapUtils::SnapToSurface(thing, Layers::All, 0.5f, true, &ground);
    EXPECT_THAT(thing.Position(), IsNear(Vec3{0, 2.5f, 0}));
    EXPECT_THAT(thing.Forward(), IsNear(Forward));
    // Neither its own collider nor that of a road's node is a surface.
    stage.Create("Lid", &thing).Add<BoxCollider>();
    SceneObject& node = stage.Create("Node");
    node.SetLayer(Layers::IndexOf("TrafficNode"));
    node.SetPosition({0, 20, 0});
    node.Add<BoxCollider>();
    SnapUtils::SnapToSurface(thing, Layers::All);
    EXPECT_THAT(thing.Position(), IsNear(Vec3{0, 8.5f, 0}));
    thing.SetPosition({50, 1, 0});
    SnapUtils::SnapToSurface(thing, Layers::All);
    EXPECT_THAT(thing.Position(), IsNear(Vec3{50, 1, 0}));
}

}  // namespace
}  // namespace city
