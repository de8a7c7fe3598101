#pragma once

#include "city/City.h"
#include "engine/base/Flags.h"
#include "engine/base/Maths.h"

#include <span>
#include <string_view>
#include <type_traits>

// The road model: what designers and generators build, and what bakers read once when a scene becomes a city.
//
// A field has one public name, the one that content stores (`laneCount`, `SubNodeCount`). A method named after a field
// (`DividerWidth()`, `Height()`, `HasLights()`) answers something else than the stored value: readers ask the method.
//
// A node's own lanes ("right") carry traffic into its segment, against the node's forward axis; its external lanes
// ("left") carry it out to the next segment, along that axis.
namespace city {

class Path;
class PathNode;
class PedestrianNode;
class RoadParent;
class RoadSegment;
class SharedLightStateContainer;
class TrafficLightCrossroad;
class TrafficLightFrameBase;
class TrafficLightHandler;
class TrafficLightObject;
class TrafficNode;
class TrafficNodeCrosswalk;
class TrafficSegmentConfig;
struct AutoConnectionSettings;
struct CustomArrowLightSettings;
struct LaneArray;
struct LightStateInfo;

enum class LightState : int { Uninitialized = -1, RedYellow, Green, Yellow, Red };

// Which vehicles may pass; a set.
enum class TrafficGroupType : int {
    Default = 1,
    Tram = 2,
    PublicTransport = 4,
    Taxi = 8,
    Truck = 16,
    Police = 32,
    Ambulance = 64,
    RoadService = 128,
};
FLAGS(TrafficGroupType);
std::span<const std::string_view> ChoicesOf(TrafficGroupType);

enum class TrafficNodeType : int { Default, Parking, TrafficPublicStop, DestroyVehicle, TrafficArea, Idle, TriggerLight };
// Sides of a node; a set.
enum class TrafficNodeDirectionType : int { Right = 1, Left = 2, RightAndLeft = 3 };
FLAGS(TrafficNodeDirectionType);
// Where the paths of a node have waypoints at which cars may spawn; a set.
enum class TrafficNodeSubNodeType : int { None = 0, Inner = 1, Outer = 2 };
FLAGS(TrafficNodeSubNodeType);

enum class PathConnectionType : int { TrafficNode, PathPoint };
// Control nodes for each section: 2, 3 (a quadratic curve), 4 (a cubic curve).
enum class PathCurveType : int { StraightLine, BezierCube, BezierQuad };
enum class PathRoadType : int { StraightRoad, TurnRoad };
enum class PathForwardType : int { Backward = -1, Forward = 0 };

enum class PedestrianNodeType : int {
    Default,
    Sit,
    House,
    Idle,
    CarParking,
    TalkArea,
    TrafficPublicStopStation,
    TrafficPublicEntry,
};
enum class NodeShapeType : int { Circle, Square, Rectangle };
enum class PedestrianAreaShapeType : int { Square, Circle };

}  // namespace city
