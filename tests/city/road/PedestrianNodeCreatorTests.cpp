#include "TestRoads.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/PedestrianNodeCreator.h"
#include "engine/render/MeshRenderer.h"

namespace city {
namespace {

struct Footpaths : TestRoads {
    PedestrianNodeCreator& creator = stage.Create("Footpaths").Add<PedestrianNodeCreator>();

    Footpaths() {
        creator.pedestrianNodePrefab =
            Assets::LoadTemplate(CityEditorBookmarks::PEDESTRIAN_NODE_PREFAB_PATH)->Get<PedestrianNode>();
    }
    static PointerRay At(float x, float z) { return {{x, 50, z}, -Up}; }
    PedestrianNode& Spawn(float x, float z) {
        creator.Create(Zero);
        creator.HandleCursor(At(x, z));
        creator.Spawn(At(x, z));
        return *creator.createdPedestrianNodes.back();
    }
};

TEST_F(Footpaths, NodesSnapWithHalvesToTheEvenStep) {
    PedestrianNode& node = Pedestrian({1.25f, 0.75f, -0.25f});
    creator.SnapToClosestGridPoint(node);
    EXPECT_EQ(node.Owner().Position(), Vec3(1, 1, 0));
    creator.SetPosition(node, Zero, {0.3f, 0.3f, 0.8f});
    EXPECT_EQ(node.Owner().Position(), Vec3(0.5f, 0.3f, 1));
}

TEST_F(Footpaths, ANewNodeJoinsThePreviousOneOrTheWalkwayThatItLiesOn) {
    creator.connectWithPreviousNode = true;
    PedestrianNode &a = Spawn(0, 0), &b = Spawn(20, 0);
    creator.Unselect();
    PedestrianNode& beside = Spawn(10, 3);
    EXPECT_TRUE(a.HasDoubleConnection(b));
    EXPECT_FALSE(beside.ConnectedTo(b));

    creator.Unselect();
    PedestrianNode& between = Spawn(10.1f, 0.1f);
    EXPECT_TRUE(a.HasDoubleConnection(between) && b.HasDoubleConnection(between) && !a.ConnectedTo(b));
    creator.Delete(between);
    EXPECT_TRUE(a.defaultConnectedPedestrianNodes.empty());
    EXPECT_EQ(stage.FindAll<PedestrianNode>(/*includeInactive=*/true).size(), 3u);
}

TEST_F(Footpaths, AWalkwayLeadsOverTheNodesOnItsLine) {
    PedestrianNode &a = Spawn(0, 0), &b = Spawn(10, 0), &c = Spawn(20, 0);
    ASSERT_TRUE(creator.TryToSelectNode(At(0, 0)));
    creator.Spawn(At(20, 0));
    EXPECT_TRUE(a.HasDoubleConnection(b) && b.HasDoubleConnection(c) && !a.ConnectedTo(c));
}

TEST_F(Footpaths, PointingAtASelectedNodeAgainUnselectsIt) {
    PedestrianNode &a = Pedestrian(Zero), &b = Pedestrian({5, 0, 0});
    creator.selectionMode = PedestrianNodeCreator::SelectionMode::Multiple;
    EXPECT_TRUE(creator.TryToSelectNode(At(0, 0)) && creator.TryToSelectNode(At(5, 0)));
    EXPECT_FALSE(creator.TryToSelectNode(At(0, 0)));
    creator.MoveMultipleSelectedNodesPosition({0, 0, 2});
    EXPECT_EQ(a.Owner().Position().z, 0);
    EXPECT_EQ(b.Owner().Position().z, 2);
}

TEST_F(Footpaths, OneSidedWalkwaysAndOddWidthsCanBeCleared) {
    PedestrianNode &a = Spawn(0, 0), &b = Spawn(10, 0), &c = Spawn(0, 10);
    a.AddNode(&b);
    a.AddConnection(&c);
    creator.ClearPartialConnection();
    EXPECT_TRUE(log.Contains("1 partial connections have been cleaned."));
    EXPECT_TRUE(!a.ConnectedTo(b) && a.HasDoubleConnection(c));

    a.maxPathWidth = b.maxPathWidth = c.maxPathWidth = 3;
    creator.ResetAllCustomPath();
    for (const PedestrianNode* node : {&a, &b, &c}) EXPECT_EQ(node->maxPathWidth, 1);
}

TEST_F(Footpaths, ThePointerFindsAMeshWithoutACollider) {
    SceneObject& terrace = stage.Create("Terrace");
    terrace.Add<MeshRenderer>().mesh = "Box";
    terrace.SetLocalScale({10, 4, 10});
    creator.autoAttachToSurface = true;
    EXPECT_THAT(*creator.GetCursorPosition(At(1, 3)), IsNear(Vec3(1, 0, 3)));
    creator.attachType = PedestrianNodeCreator::AttachType::Mesh;
    EXPECT_THAT(*creator.GetCursorPosition(At(1, 3)), IsNear(Vec3(1, 2, 3)));
}

}  // namespace
}  // namespace city
