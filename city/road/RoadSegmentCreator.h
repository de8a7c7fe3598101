#pragma once

#include "city/road/Path.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegmentCreatorConfig.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficNode.h"

#include <optional>
#include <set>
#include <span>
#include <string>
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

enum class LightLocation : int { Right, Left, RightLeft };  // seen along the node's forward axis
enum class LightType : int { Traffic = 1, Pedestrian = 2 };

// The lights of one arm.
struct LightObjectData {
    bool Enabled = true;
    LightPrefabType SelectedLightPrefabType = LightPrefabType::FourWay;
    city::LightLocation LightLocation = city::LightLocation::Right;
    Vec3 TrafficLightOffset{0, 0, 0};  // x: away from the road; z: out of the segment
    Vec3 PedestrianLightOffset{0, 0, 0};
    std::vector<float> AngleOffsets;     // degrees, one for each post
    std::vector<bool> FlipAngleOffsets;  // half a turn more
    int PedestrianAngleOffset = 90;

    int LocalLightCount() const { return LightLocation == city::LightLocation::RightLeft ? 2 : 1; }
    void Init();
};

// What a created post stands for.
struct LightObjectBindingData {
    int Index = -1;  // of the node
    int Side = 0;
    city::LightType LightType = city::LightType::Traffic;
};

// Builds a road segment from a few numbers: its traffic nodes with their lanes, the paths between them, crosswalks,
// pedestrian nodes and lights. Lies on the segment's object, beside RoadSegment and TrafficLightCrossroad.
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
    Ref<SceneObject> cornerNodes;
    Ref<SceneObject> trafficLights;
    Ref<SceneObject> pedestrianLights;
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
    Vec3 customCrossWalkOffset{1, 0, 0};
    bool customTrafficNodeSettings = false;
    NewNodeSettingsType newNodeSettingsType = NewNodeSettingsType::Prefab;
    int copySelectedIndex = 0;

    bool addPedestrianNodes = true;
    bool customCrossWalk = false;  // the two lists below count, not only their first entries
    std::vector<bool> customPedestrianNodesData = std::vector<bool>(4, true);
    std::vector<bool> customCrossWalksData = std::vector<bool>(4, true);
    bool connectCrosswalks = false;
    bool loopPedestrianConnection = true;  // closes the ring of pavements at a T-junction

    std::vector<bool> isEnterOfOneWay = {true, false};
    bool shouldRevertDirection = false;
    std::vector<CustomTurnData> customTurnDatas = std::vector<CustomTurnData>(4);
    bool customNodeTurnSettings = false;  // otherwise the first entry counts for all
    int straightRoadPriority = 0;
    int turnRoadPriority = -1;

    // Of a drawn street.
    bool oneWay = false;
    bool generateSpawnNodes = false;
    bool addAlongLine = false;  // a footpath on either side
    float lineNodeOffset = 0;   // moves the footpaths away from the road
    float nodeSpacing = 10;
    int straightRoadSelectedNodeIndex = 0;  // the ends that snap to a surface: 0 both, 1 the first, 2 the second

    // How nodes and posts are dragged and turned.
    bool autoSnapPosition = true;
    float autoSnapCustomSize = 1;
    int roundAngle = 10;

    int minTrafficNodesCountForAddLight = 3;
    int selectedLightNodeIndex = -1;  // whose lights AddLightOffset and AddLightRotation change; -1: what all have in common
    LightObjectData commonLightObjectData;  // its offsets count for all nodes
    std::vector<LightObjectData> lightObjectDatas;

    // What was built.
    std::vector<Ref<TrafficNode>> createdTrafficNodes;
    std::vector<Ref<TrafficNode>> createdSubLaneTrafficNodes;
    std::vector<Ref<PedestrianNode>> cornerPedestrianNodes;
    // A drawn street lists the nodes of its left footpath and then those of the right one. These are their control nodes.
    std::vector<int> cornerPedestrianNodesBinding;
    bool customRoadSegmentCreated = false;  // the first temporary path is a drawn street's line
    std::vector<Ref<TrafficLightObject>> createdLights;
    std::vector<LightObjectBindingData> lightBinding;  // of the lights, in the same order

    std::vector<Ref<Path>> tempCustomPaths;  // switched off, and in no lane: a drawn road's line, or a parking line's templates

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
    TrafficNode* AddArm();          // to any segment but a drawn street, with all that belongs to it
    // The paths between the arms of a custom segment, their lights, crosswalks and pavements.
    void RebuildJunction();
    TrafficNode* CreateSimpleNode();      // the same without light and crosswalk
    void DestroyNode(TrafficNode& node);  // with the paths and walkways that lead to it
    ParkingLineBuilder& Parking();        // is added to the segment on first use
    bool IsParkingPlace(const TrafficNode& node) const;
    void SetTrafficNodeSettings(int index, TrafficNode& node, bool changePositionAndRotation);
    void UpdateNames();
    void ClearNullNodes();
    void Rotate(float angle);
    // Keeps it as a template named after the segment. The folder is that of the road templates.
    bool SaveToPrefab();
    static std::string FileNameOf(std::string_view name);  // one that cannot lead out of its folder

    int GetNodeIndex(const TrafficNode& node) const;  // -1 when it is not ours
    int GetInternalIndex(int position) const;         // the local index of the node there, or -1
    TrafficNode* TryToGetNode(int position) const;
    int GetLaneCount(int index) const;
    bool GetEnterFlagOfOneWay(int index);
    void SetEnterFlagOfOneWay(int index, bool value);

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

    // A drawn street. Its custom path is the middle of the road, and each lane has a control node for each of that path's.
    Path* CustomPath() const;  // null when this is no drawn street
    // Makes this a drawn street through two or more points. Its ends look along the first and the last stretch.
    void SetCustomPath(std::span<const Vec3> points);
    void ContinuePath(const Vec3& position);  // from the nearer end
    void RoundCustomPath();                   // cuts every corner once
    // Makes two streets of it, with a gap at the point that the next connection closes. Gives the second one, or null, after a
    // line in the log, too near an end.
    RoadSegmentCreator* CutCustomPath(const Vec3& point);
    void StripNodes();
    int StripNodes(float maxStripAngle, float minStripDistance);  // gives how many went
    void SnapToSurfaceCustomPath(const SceneObject* customSnapObject = nullptr);
    void RecalculateCustomPath(bool recreatePath, bool attachExternalPaths);  // after any change; lanes and footpaths are new
    void SetOffsetLanes(int localIndex);  // after that control node moved; lanes and footpaths follow
    void RecalculateCustomPaths();        // the same for all of them
    void CreateOffsetPaths();
    void ClearOffsetPaths();
    Vec3 GetLaneOffset(int laneIndex, int side, const Vec3& cross) const;

    // Temporary paths
    Path* GetTempPath(int index) const;                                      // null when there is none
    Path* AddTempPath(TrafficNode& source, TrafficNode* target, int index);  // in place of the one that is there
    void DestroyTempPath(int index);                                         // -1: all

    // Crosswalks and pedestrian nodes
    bool GetPedestrianNodeEnabledState(int index);
    bool GetCrosswalkEnabledState(int index, bool relativePedestrianNodes);
    bool HasCrossWalkConnection(int index);
    void SetPedestrianEnabledState(int index, bool value);  // -1: of all nodes
    void SetCrosswalkEnabledState(int index, bool value);
    void UpdateCrosswalk();
    void ProcessCrosswalkConnections();
    PedestrianNode* CreatePedestrianNode();

    // Lights
    void TryToAddLights();  // anew
    void GiveArrow(Path& path);
    void RemoveArrow(Path& path);
    void ClearLights();
    void CheckLightData();
    LightObjectData& GetLightData(int position);
    LightObjectData& GetLightSettings(int position);               // -1: what all have in common
    void AddLightOffset(const Vec3& offset, LightType lightType);  // these two count when the lights are next made
    void AddLightRotation(const Quat& rotation, LightType lightType);
    static float ClampAngle(float angle);
    // Both change the settings of the post's node, and at once the posts that share them. False for a post of someone else.
    bool MoveLight(const TrafficLightObject& post, const Vec3& position);
    bool TurnLight(const TrafficLightObject& post, float degrees);

private:
    struct TurnPoints {
        Vec3 Corner1, Corner2;
    };
    // An arrow light belongs to a path, and those are made anew with most changes. The lanes that it joins find it again.
    struct ArrowPlace {
        int From, FromLane, To, ToLane;  // nodes by their local indexes
        float StartTimeOffset, EnabledDuration;
    };

    // Grows the list, like its first entry, when it is too short.
    static bool FlagAt(std::vector<bool>& flags, int index);
    void SetFlag(std::vector<bool>& flags, int index, bool value);  // -1: those of all nodes
    static void DestroyChildren(SceneObject* parent);

    TrafficNode* FindNode(int index) const;
    std::vector<TrafficNode*> Arms() const;  // without parking places
    static float FindWidestGap(const std::vector<TrafficNode*>& arms);
    void SpreadArms();
    std::vector<ArrowPlace> TakeArrows();
    void GiveArrows(const std::vector<ArrowPlace>& arrows);
    int GetEmptyIndex() const;
    TrafficNode* CopyNodeTemplate(int index);
    TrafficNode* CreateTrafficNode(int index, int side);
    void SetNodePositionAndRotation(TrafficNode& node, int index) const;
    void TryToInitializeOneWaySettings(int index, TrafficNode& node);
    void InitializeCrossroad();
    void InitializeTrafficNodeCrosswalk(TrafficNode& node);
    void SetLightSettings(int index, int side, TrafficNode& node);
    TrafficLightCrossroad* FindCrossroad();

    using Paths = std::vector<Ref<Path>>;
    void TryToCreateStraightPath(int position, int laneIndex, int customNext, Paths& paths);
    void TryToCreateLeftTurnPath(int position, int laneIndex, int customNext, Paths& paths);
    void TryToCreateRightPath(int position, int laneIndex, int customNext, Paths& paths);
    void PlaceTurnNodes(Path& path, const TrafficNode& source, const TrafficNode& target, const Vec3& start,
                        const Vec3& end) const;
    void FitToLanes(Path& path) const;
    void MakeStraightAhead(Path& path, int laneIndex) const;
    void JoinLanesLeftOver();
    Path* Join(PathDirectionType direction, int position, int target, int laneIndex, int targetLane, Paths& paths);
    static TurnPoints FindTurnPoints(const TrafficNode& source, const TrafficNode& target, const Vec3& start, const Vec3& end);

    void GenerateCustomTempPath();
    void AlignCustomPath(bool recreatePath);
    template <typename Action>
    void IterateOffsetLanes(Action&& action);
    void CreateLanes(int position);
    void SetPathNodeOffset(int position, int laneIndex, Path& lane, int localIndex) const;
    void FollowControlNodes(int first, int last);

    template <typename Action>
    void IterateNeighbours(Action&& action);
    void PartCorners();
    void ConnectClosestNode(const TrafficNode& source, PedestrianNode* node, const PedestrianNode* opposite);
    void ConnectStraightRoadCrosswalks();
    void CreateCornerNodes();
    std::vector<Vec3> FindCornerPoints(const PedestrianNode& end, const PedestrianNode& next) const;
    void ClearCornerNodes();
    void TryToCreatePedestrianLoopedConnection();
    void CreateOffsetPedestrianNodes();
    PedestrianNode* CreateOffsetNode(int index, int side);
    void SetPedestrianNodeOffset(PedestrianNode& node, int index, int side) const;

    std::optional<LightObjectBindingData> SelectLight(const TrafficLightObject& post);
    template <typename Action>
    void IterateLights(int position, Action&& action) const {  // action(SceneObject& post, const LightObjectBindingData&)
        for (size_t i = 0; i < std::min(createdLights.size(), lightBinding.size()); ++i) {
            if (createdLights[i] && lightBinding[i].Index == position) action(createdLights[i]->Owner(), lightBinding[i]);
        }
    }
    void ForgetLightsOf(int position);
    void CreatePedestrianLights();
    void CreateTrafficLights();
    void CreateArrowLights();
    TrafficLightObject* PlaceLight(const TrafficLightObject* prefab, SceneObject* parent, const Vec3& position,
                                   const Quat& rotation, int handlerIndex, const LightObjectBindingData& binding);

    // (position, next position, lane, next lane) of the paths made by the present CreateAutoPaths.
    std::set<std::array<int, 4>> addedConnections_;
};

}  // namespace city
