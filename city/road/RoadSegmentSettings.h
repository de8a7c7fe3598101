#pragma once

#include "city/road/RoadTypes.h"

namespace city {

// How the pedestrian nodes of neighbouring crosswalks are joined: not at all, by a node at the corner, directly.
enum class PedestrianCornerConnectionType : int { Disabled, Corner, Straight };
// Control nodes of a turn: 3 or 4.
enum class TurnCurveType : int { BezierCube, BezierQuad };

// What is chosen once for all road segments, and may be changed for each. Metres and km/h.
struct RoadSegmentSettings {
    float crossroadWidth = 12;                    // from the centre to the traffic nodes
    float subTrafficNodeDistanceFromCenter = 14;  // ... to those of the side road
    bool customSubLaneWidth = false;
    float subLaneWidth = 3.8f;
    Vec3 pathCorner1Offset{1, 0, -1};  // moves the control nodes of turns away from where the lane lines cross
    Vec3 pathCorner2Offset{-1, 0, 1};
    NodeShapeType crossWalkNodeShape = NodeShapeType::Circle;
    float pedestrianRouteWidth = 1;
    float crosswalkNodeHeight = 1;
    Vec3 cornerOffset{0, 0, 0};  // moves corner nodes; x: further away from the road
    PedestrianCornerConnectionType pedestrianCornerConnectionType = PedestrianCornerConnectionType::Disabled;
    float straightRoadPathSpeedLimit = 60;
    int wayPointStraightRoadCount = 2;
    TurnCurveType turnCurveType = TurnCurveType::BezierCube;
    float turnRoadPathSpeedLimit = 30;
    int wayPointTurnCurveCount = 10;
    bool addPedestrianLights = true;
    bool addTrafficLights = true;
};

}  // namespace city
