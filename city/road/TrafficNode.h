#pragma once

#include "city/road/IBakeRoad.h"
#include "city/road/RoadTypes.h"
#include "engine/scene/Component.h"

#include <string>
#include <tuple>
#include <vector>

namespace city {

struct LaneArray {
    std::vector<Ref<Path>> paths;
    int UniqueID = 0;  // of the lane's entity; 0 until baked
};

// How external paths are made, see TrafficNode::ConnectSegments.
struct AutoConnectionSettings {
    float WaypointStepOffset = 0;    // metres between inner waypoints; 0: none
    bool MultiAngleRaycast = false;  // when nothing lies straight ahead, look a little up and down
    float Angle = 0;                 // degrees about the node's right axis
    float MaxConnectionLength = 0;   // metres; 0: any distance
    bool ConnectCrosswalks = false;
    bool ExternalSubNodes = false;     // cars may spawn at the inner waypoints
    TrafficNode* Neighbour = nullptr;  // where it is known, none is looked for
};

// Where cars enter and leave a segment. Stands on its border and looks out, towards the neighbour.
class TrafficNode : public Component, public IBakeRoad {
public:
    Ref<TrafficLightCrossroad> trafficLightCrossroad;
    Ref<TrafficLightHandler> trafficLightHandler;
    Ref<TrafficNodeCrosswalk> trafficNodeCrosswalk;
    Ref<Path> pathPrefab;  // copied for automatic external paths
    Ref<SceneObject> pathParent;
    std::vector<LaneArray> lanes;
    std::vector<LaneArray> externalLanes;
    int laneCount = 1;  // on each side
    float laneWidth = 3.8f;
    float dividerWidth = 0;
    float chanceToSpawn = 1;
    float weight = 1;  // when a car picks its next node
    float customAchieveDistance = 0;
    TrafficNodeDirectionType lightType = TrafficNodeDirectionType::Right;
    TrafficNodeType trafficNodeType = TrafficNodeType::Default;
    bool hasCrosswalk = true;
    bool isOneWay = false;
    bool isEndOfOneWay = false;  // with isOneWay: traffic leaves the segment here
    bool lockPathAutoCreation = false;
    bool autoPathIsCreated = false;
    bool goesWithStreet = false;   // an arm that its junction only has for the street that was drawn there
    bool continuesStreet = false;  // one of two arms between which a street led on before another one joined it there
    // Somebody deleted it, or an import found none. So none joins two such nodes with a gap between them by itself.
    bool hasLostStreet = false;
    TrafficNodeSubNodeType subNodeType = TrafficNodeSubNodeType::None;
    int tempCreatorLocalIndex = 0;  // scratch of the generator

    // A one-way start node has only own lanes, a one-way end node only external ones.
    bool HasRightLanes() const { return !isOneWay || !isEndOfOneWay; }
    bool HasLeftLanes() const { return !isOneWay || isEndOfOneWay; }
    bool AvailableForOuterConnection() const { return HasRightLanes(); }
    bool AvailableForInnerConnection() const { return HasLeftLanes(); }
    int GetLaneCount(bool external) const { return (external ? HasLeftLanes() : HasRightLanes()) ? laneCount : 0; }
    float DividerWidth() const { return isOneWay ? 0 : dividerWidth; }
    float CalculatedRouteWidth() const;  // half the road
    bool IgnoreEmptyLanes() const { return trafficNodeType == TrafficNodeType::DestroyVehicle; }
    bool HasSubNodes() const { return subNodeType != TrafficNodeSubNodeType::None; }
    // Its type, such as that of a stop, with what belongs to that, and whether a street was deleted there. All of it goes along
    // where another node takes its place.
    using KeptRole = std::tuple<TrafficNodeType, float, float, float, bool>;
    auto Role() { return std::tie(trafficNodeType, customAchieveDistance, chanceToSpawn, weight, hasLostStreet); }
    // Side 1: own lanes, -1: external lanes.
    bool HasLight(int laneDirection) const;
    std::string CrossroadName() const;  // "NaN" without crossroad
    std::string GetHeader() const;      // how log lines begin

    std::vector<LaneArray>& Lanes(bool external) { return external ? externalLanes : lanes; }
    const std::vector<LaneArray>& Lanes(bool external) const { return external ? externalLanes : lanes; }
    bool LaneExist(int laneIndex, bool external) const;
    LaneArray* TryToGetLaneData(int laneIndex, bool external);
    const LaneArray* TryToGetLaneData(int laneIndex, bool external) const;
    int GetLaneIndexOfPath(const Path& path, bool external) const;  // -1 when none holds it
    int GetLaneIndexOfPathCheckAll(const Path& path) const;
    int GetLocalLaneIndexOfPath(const Path& path, bool external) const;
    bool IsExternalPath(const Path& path) const { return !HasPath(path, /*external=*/false); }
    bool HasPath(const Path& path, bool external) const { return GetLaneIndexOfPath(path, external) != -1; }
    Path* TryToGetPath(int sourceLaneIndex, int targetLaneIndex, const TrafficNode& targetNode, bool external) const;
    Path* GetAnyPath(bool external) const;
    bool HasAtleastOneLane() const;
    bool HasLaneWithoutWay() const;  // into its segment. False where no lane leads on, so that cars vanish

    // False when the lane holds the path already, or when a one-way node has no lanes on that side. Lane ids are given
    // anew by the next bake.
    bool AddPath(Path& path, int laneIndex, bool reparent, bool external, bool lockAutoPath = false);
    bool TryToRemovePath(const Path& path);
    bool DestroyPath(int sourceLaneIndex, int targetLaneIndex, const TrafficNode& targetNode, bool external);
    static void ClearPaths(std::vector<LaneArray>& lanes);  // destroys them
    void ClearExternalPaths();
    void ForgetLostPaths();  // what the lanes list of paths that are gone
    void ClearEmptyLanes();  // those that a one-way node cannot have, with their paths
    void SetPathParent(SceneObject& newParent);

    void Resize();  // collider and crosswalk follow the road's width
    void SetColliderSize(const Vec3& size);
    Vec3 GetColliderSize() const;

    // The node of the neighbouring segment that it looks at.
    TrafficNode* CastConnectedNode(AutoConnectionSettings settings, bool flipDirection = false) const;
    TrafficNode* FindNodeToJoin(const AutoConnectionSettings& settings) const;  // to which a street leads once it is connected
    // Makes one external path for each lane to the facing node, unless there are some that still lead to their neighbour.
    // What the paths they replace allowed stays allowed. Paths and pavements to a neighbour that has left are removed.
    void ConnectSegments(const AutoConnectionSettings& settings = {});
    void ForceConnectSegments(bool report = true);
    void LeaveNeighbour();                 // the street to it goes, in both directions
    void ResetNode();                      // lets the next connection make the external paths anew
    bool CheckExternalConnection() const;  // false, after a log line, when a locked node leads nowhere
    static bool CanConnectCrosswalk(const TrafficNode* node);
    bool CanConnectCrosswalkTo(const TrafficNode* other) const;

    void Bake() override;
    void GenerateIds();              // of lanes that have none
    void CheckForNullPaths() const;  // only reports
    void WarnOfDeadEnd() const;      // where cars would come to a stand. Baking does so, too

    void OnCreate() override;
};

bool IsStop(const TrafficNode* node);          // of buses, trams or trains; null is none
bool IsParkingPlace(const TrafficNode* node);  // of its street; null is none

}  // namespace city
