/*
 * Provides a fixture that builds small road networks in an editing stage, and a matcher for
 * points. A segment hangs below the roads, nodes hang below their segment, and Connect draws a
 * path between two nodes and lists it in the lane where it starts. Order matters: a node picks up
 * the crossroad of its segment when it is made, and a path takes its ends from where the nodes
 * stand at that moment.
 */
#pragma once

#include "city/road/PathHelper.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNode.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>

namespace city {

// Roads by hand, as a designer would lay them.
struct TestRoads : testing::Test {
    // Declared first, so that it exists before the stage is made and until after the stage is
    // gone.
    LogCapture log;
    Stage stage{StageMode::Editing};
    RoadParent& roads = stage.Create("Roads").Add<RoadParent>();
    Path& pathTemplate = *stage.MakeTemplate(stage.Create("Path").Add<Path>().Owner()).Get<Path>();

    RoadSegment& Segment(const Vec3& position = Zero, bool crossroad = true) {
        SceneObject& object = stage.Create("Segment", &roads.Owner());
        object.SetPosition(position);
        if (crossroad) object.Add<TrafficLightCrossroad>().hasLights = false;
        return object.Add<RoadSegment>();
    }

    // At the segment's border; yaw 0 looks along z, 90 along x.
    TrafficNode& Node(RoadSegment& segment, const Vec3& localPosition, float yaw, int lanes = 1) {
        SceneObject& object = stage.Create("Node", &segment.Owner());
        object.SetLocalPosition(localPosition);
        object.SetRotation(AngleAxis(yaw, Up));
        object.SetLayer(Layers::IndexOf("TrafficNode"));
        object.Add<BoxCollider>().SetSize({8, 2, 1});
        TrafficNode& node = object.Add<TrafficNode>();
        node.pathPrefab = pathTemplate;
        node.laneCount = lanes;
        node.laneWidth = 4;
        node.trafficLightCrossroad = segment.Owner().Get<TrafficLightCrossroad>();
        // Null in a segment that was made without a crossroad.
        if (node.trafficLightCrossroad) node.trafficLightCrossroad->AddNode(&node);
        return node;
    }

    Path& Line(std::initializer_list<Vec3> points, int wayPointsPerSection = 2) {
        Path& path = stage.Create("Line").Add<Path>();
        path.wayPointsCountPerCurve = wayPointsPerSection;
        for (const Vec3& point : points) path.AddNode(point);
        path.CreatePath(true);
        return path;
    }
    // From a lane of one node to a lane of another, through the segment that both lie on.
    Path& Connect(TrafficNode& from, TrafficNode& to, int lane = 0, int toLane = 0) {
        // With one lane of width 4, a node at (0, 0, -10) with yaw 180 and one at (0, 0, 10) with
        // yaw 0 give a path from (2, 0, -10) to (2, 0, 10).
        Path& path = Line({TrafficNodeExtension::GetLanePosition(from, lane, false),
                           TrafficNodeExtension::GetLanePosition(to, toLane, true)});
        path.sourceTrafficNode = from;
        path.connectedTrafficNode = to;
        path.connectedLaneIndex = toLane;
        from.AddPath(path, lane, true, false);
        return path;
    }

    PedestrianNode& Pedestrian(const Vec3& position, SceneObject* parent = nullptr) {
        SceneObject& object = stage.Create("PedestrianNode", parent);
        object.SetPosition(position);
        object.SetLayer(Layers::IndexOf("PedestrianNode"));
        object.Add<CapsuleCollider>();
        return object.Add<PedestrianNode>();
    }
};

// Float results rarely match to the last bit, so a distance below 0.001 counts as equal.
MATCHER_P(IsNear, point, "") { return Distance(arg, point) < 0.001f; }

}  // namespace city
