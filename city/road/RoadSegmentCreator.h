#pragma once

#include "city/road/DrawnStreet.h"
#include "city/road/LaneRules.h"
#include "city/road/Path.h"
#include "city/road/RoadSegmentCreatorConfig.h"
#include "city/road/SegmentCrosswalks.h"
#include "city/road/SegmentLights.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"

#include <array>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace city {

class ParkingLineBuilder;

enum class RoadSegmentType : int {
    DefaultCrossRoad,
    TurnRoad,
    StraightRoad,
    MergeCrossRoad,              // the side road has a lane count of its own
    MergeStraightRoad,           // the lane count changes on the way
    MergeCrossRoadToOneWayRoad,  // the side road is one-way
    OneWayStraight,
    OneWayTurn,
    CustomStraightRoad,  // a drawn street: its lanes follow a line
    CustomSegment,       // nodes are placed by hand
};

// Which lanes of a crossroad's arm may turn. Lane 0 lies at the middle of the road.
struct CustomTurnData {
    int LeftTurnCount = 1;                // that many, from the middle on
    int RightTurnCount = 1;               // that many, from the kerb on
    int LaneLeftTurnConnectionCount = 1;  // lanes of the other road that each of them leads to
    int LaneRightTurnConnectionCount = 1;
};

// Builds a road segment from a few numbers: its traffic nodes with their lanes, and the paths between them. What else a
// segment has is made by its own builders: `lights`, `crosswalks`, the line of a `drawnStreet`, and Parking(). Lies on the
// segment's object, beside RoadSegment and TrafficLightCrossroad.
//
// Every node has a local index, its direction from the centre: 0 is -z, 1 is -x, 2 is z, 3 is x. Settings for single
// nodes are stored by it; "position" is a node's place in `createdTrafficNodes`.
class RoadSegmentCreator : public Component, public RoadSegmentSettings {
public:
    static constexpr int MinCrossRoadDirectionCount = 3;
    static constexpr int MaxCrossRoadDirectionCount = 4;
    enum class NewNodeSettingsType : int { Prefab, Unique, CopyLast, CopySelected };
    enum class PathDirectionType : int { Left, Forward, Right };

    Ref<SceneObject> trafficNodeParent;
    Ref<TrafficLightCrossroad> trafficLightCrossroad;  // that of the same object when unset
    Ref<RoadSegmentCreatorConfig> roadSegmentCreatorConfig;

    RoadSegmentType roadSegmentType = RoadSegmentType::DefaultCrossRoad;
    int laneCount = 1;
    int subLaneCount = 1;  // of the side road
    float dividerWidth = 0;
    float customLaneWidth = 4;
    int directionCount = 4;  // arms of a crossroad
    float trafficNodeOffset1 = 0;
    float trafficNodeOffset2 = 0;
    float trafficNodeHeight1 = 0;
    float trafficNodeHeight2 = 0;
    float additionalLocalAngle1 = 0;  // degrees; turns only
    float additionalLocalAngle2 = 0;
    bool customTrafficNodeSettings = false;
    NewNodeSettingsType newNodeSettingsType = NewNodeSettingsType::Prefab;
    int copySelectedIndex = 0;

    // Of a drawn street: all that makes its lanes.
    auto LaneSettings() {
        return std::tie(laneCount, customLaneWidth, dividerWidth, drawnStreet.oneWay, shouldRevertDirection);
    }
    // What else two streets in line may differ in.
    auto LimitsAndFootpaths() {
        return std::tie(straightRoadPathSpeedLimit, straightRoadPriority, drawnStreet.addAlongLine, drawnStreet.lineNodeOffset);
    }

    std::vector<bool> isEnterOfOneWay = {true, false};
    bool shouldRevertDirection = false;
    std::vector<CustomTurnData> customTurnDatas = std::vector<CustomTurnData>(4);
    bool customNodeTurnSettings = false;  // otherwise the first entry counts for all
    int straightRoadPriority = 0;
    int turnRoadPriority = -1;
    bool isOnRoundabout = false;  // so its lights went; a designer may switch them on again

    std::vector<Vec3> bendBefore;  // of the drawn street in which it was laid, in its own space. Empty: that was straight

    // How nodes and posts are dragged and turned.
    bool autoSnapPosition = true;
    float autoSnapCustomSize = 1;
    int roundAngle = 10;

    // What was built.
    std::vector<Ref<TrafficNode>> createdTrafficNodes;
    std::vector<Ref<TrafficNode>> createdSubLaneTrafficNodes;
    std::vector<Ref<Path>> tempCustomPaths;  // switched off, and in no lane: a drawn road's line, or a parking line's templates

    SegmentLights lights{*this};
    SegmentCrosswalks crosswalks{*this};
    DrawnStreet drawnStreet{*this};

    // Takes over what the generators' shared settings say for new segments.
    void InstallSettings(const RoadSegmentCreatorConfig& config);

    // From scratch.
    void Create(RoadSegmentType segmentType);
    void Create();
    // After a setting changed. Nodes that were placed by hand stay where they are.
    void Recalculate();
    void Clear();
    void ConvertToCustom();
    TrafficNode* AddTrafficNode();  // to a custom segment
    // To any segment but a drawn street, with all that belongs to it: on the side of that point, or in the widest gap. Null,
    // after a line in the log, where the arms on that side leave no room.
    TrafficNode* AddArm(const std::optional<Vec3>& towards = std::nullopt);
    // The paths between the arms of a custom segment, their lights, crosswalks and pavements.
    void RebuildJunction();
    void SpreadArms();  // outwards, until their lanes and crosswalks keep clear of each other
    // A node of the next junction or street with parking places, if that lies too near to spread the arms; else null.
    const TrafficNode* FindRoadInTheWay() const;
    // In metres. In a bend, the middle lines of the arms do not meet in one point, and an arm may need more.
    float RoomThatLacksAt(const TrafficNode& arm, bool inBend = true) const;
    void JoinLanesLeftOver();             // each lane that has lost all of its ways gets the gentlest one
    void OpenDeadEnds();                  // cars vanish at the end of a street that leads nowhere, and at no other
    TrafficNode* CreateSimpleNode();      // the same without light and crosswalk
    void DestroyNode(TrafficNode& node);  // with the paths and walkways that lead to it
    void DestroyArm(TrafficNode& arm);    // the same. Lanes that only led there get another way, if there is one
    ParkingLineBuilder& Parking();        // is added to the segment on first use
    bool IsParkingPlace(const TrafficNode& node) const;
    bool HasParkingPlaces() const;  // new lanes would get new paths, in place of those into the places
    void SetTrafficNodeSettings(int index, TrafficNode& node, bool changePositionAndRotation);
    void UpdateNames();
    void ClearNullNodes();
    void Rotate(float angle);
    // Keeps it as a template named after the segment. The folder is that of the road templates.
    bool SaveToPrefab();
    std::string PrefabPath() const;                        // where that saves it
    static std::string FileNameOf(std::string_view name);  // one that cannot lead out of its folder

    int GetNodeIndex(const TrafficNode& node) const;  // -1 when it is not ours
    int GetInternalIndex(int position) const;         // the local index of the node there, or -1
    TrafficNode* TryToGetNode(int position) const;
    TrafficNode* FindNode(int index) const;  // by its local index
    std::vector<TrafficNode*> Arms() const;  // without parking places
    TrafficLightCrossroad* FindCrossroad();
    int GetLaneCount(int index) const;
    bool GetEnterFlagOfOneWay(int index);
    void SetEnterFlagOfOneWay(int index, bool value);

    // A setting of the node with that local index. The list grows, like its first entry, when it is too short.
    static bool FlagAt(std::vector<bool>& flags, int index);
    void SetFlag(std::vector<bool>& flags, int index, bool value);  // -1: those of all nodes
    static void DestroyChildren(SceneObject* parent);

    int GetDirectionCount() const;  // nodes of this kind of segment
    int CreateTrafficNodeCount() const;
    bool IsCrossRoad() const;
    bool IsStraightRoad() const;
    bool IsTurnRoad() const;
    bool IsCustom(bool includeStraight) const;
    bool IsSubLane(int index) const;
    bool IsOneWayRoad(int index) const;
    bool IsSubLaneTrafficNode(const TrafficNode& node) const;
    bool HasLights() const;

    // Snapping
    void TryToSnapSegmentPosition();
    void SnapToSurface(SceneObject& object, float surfaceOffset, bool includeRotation = false,
                       const SceneObject* customSnapObject = nullptr) const;
    void SnapNodes();  // moves the segment to the mean height of its nodes, which stay

    // Paths
    // With `autoIndex` every lane goes where its kind of segment leads; otherwise wherever the angles allow.
    void CreateAutoPaths(bool autoIndex);
    void ClearAutoPaths();
    Path* CreatePath(PathDirectionType direction, TrafficNode& source, TrafficNode& target);
    Path* CreatePath(PathDirectionType direction, TrafficNode& source, TrafficNode& target, TurnCurveType curve);
    void SetPathConnection(int position, int nextPosition, int laneIndex, int nextLaneIndex, Path& path, bool bezier);
    // Its posts go with it, and the ends of the paths that leave it or lead to it.
    void MoveTrafficNode(TrafficNode& node, const Vec3& position, const Quat& rotation);
    void UpdatePaths(TrafficNode& node);  // after it moved: the ends of those paths return to their lanes
    // Degrees from the way in to the way out: 0 is straight ahead, a right turn is positive.
    float GetSignedAngleRelativeNextTrafficNode(int position, int nextPosition) const;
    CustomTurnData GetTurnData(int position) const;
    bool CanConnectTurnLaneIndex(int position, int laneIndex, int currentLaneCount, bool isLeft) const;
    Vec3 GetCornerPointRelativeCenter(const Vec3& point1, const Vec3& point2) const;
    void GeneratePathSpawnNodes();
    void GeneratePathSpawnNodes(float minSpawnNodeOffset);
    void ClearPathSpawnNodes();
    static void SetSpawnNodes(Path& path, float minSpawnNodeOffset);

    // Temporary paths
    Path* GetTempPath(int index) const;                                      // null when there is none
    Path* AddTempPath(TrafficNode& source, TrafficNode* target, int index);  // in place of the one that is there
    void DestroyTempPath(int index);                                         // -1: all

private:
    struct TurnPoints {
        Vec3 Corner1, Corner2;
    };
    // Of the ways from one arm to the other and back, by their local indices, since their nodes may be made anew.
    struct WayRules {
        int From, To;
        LaneRules Lanes;
        LaneLimits Usual;
    };
    LaneLimits UsualLimitsBetween(const TrafficNode& arm, const TrafficNode& other) const;
    std::vector<WayRules> RulesOfWays() const;
    void GiveRules(const std::vector<WayRules>& rules);
    std::optional<float> FindGap(const std::vector<TrafficNode*>& arms, const std::optional<Vec3>& towards) const;
    int GetEmptyIndex() const;
    TrafficNode* CopyNodeTemplate(int index);
    TrafficNode* CreateTrafficNode(int index, int side);
    void SetNodePositionAndRotation(TrafficNode& node, int index) const;
    void TryToInitializeOneWaySettings(int index, TrafficNode& node);
    void InitializeCrossroad();

    using Paths = std::vector<Ref<Path>>;
    void FanOut(int from);
    void TryToCreateStraightPath(int position, int laneIndex, int customNext, Paths& paths);
    void TryToCreateLeftTurnPath(int position, int laneIndex, int customNext, Paths& paths);
    void TryToCreateRightPath(int position, int laneIndex, int customNext, Paths& paths);
    void PlaceTurnNodes(Path& path, const TrafficNode& source, const TrafficNode& target, const Vec3& start,
                        const Vec3& end) const;
    void FitToLanes(Path& path) const;
    void MakeStraightAhead(Path& path, int laneIndex) const;
    Path* Join(PathDirectionType direction, int position, int target, int laneIndex, int targetLane, Paths& paths);
    TurnPoints FindTurnPoints(const TrafficNode& source, const TrafficNode& target, const Vec3& start, const Vec3& end) const;
    bool LeadsOn(const TrafficNode& source, const TrafficNode& target) const;
    float AngleBetween(const TrafficNode& node, const TrafficNode& next) const;  // in degrees, over the middle

    // (position, next position, lane, next lane) of the paths made by the present CreateAutoPaths.
    std::set<std::array<int, 4>> addedConnections_;
};

}  // namespace city
