#pragma once

#include "city/road/ParkingLineSettings.h"
#include "engine/scene/Component.h"

#include <optional>
#include <string>
#include <vector>

namespace city {

class RoadSegmentCreator;

enum class ParkingConfigType : int { Temp, Selected };  // the builder's own settings, or the selected preset
// Where cars come from and go to: a path of the road, two nodes, or one node for both.
enum class ParkingConnectionSourceType : int { Path, Node, SingleNode };
// Of the two template paths. The numbers are their places among the generator's temporary paths.
enum class ParkingWay : int { Enter, Exit };
enum class ParkingStyle : int {
    Parallel,  // in and out forwards
    Across,    // in forwards, out backwards
};
// Metres to leave between two places, so that a van gets in between two vans.
constexpr float RoomBeside(ParkingStyle style) { return style == ParkingStyle::Across ? 1.3f : 6; }

struct TempParkingPathNodeData {
    Vec3 LocalPosition{0, 0, 0};  // in the segment's space
    float SpeedLimit = 0;         // km/h
    bool BackwardDirection = false;
    city::TrafficGroupMask TrafficGroupMask;
};
// A template path that was put away.
struct TempParkingPathData {
    std::vector<TempParkingPathNodeData> Nodes;
    TrafficGroupMask trafficGroupMask;
};
// How one place's path differs from the template: a vector for each control node. Missing ones are zero. Where the way in
// ends, there the place lies.
struct TempParkingPathOffsetData {
    std::vector<Vec3> Offsets;
    float Turn = 0;  // degrees, of the place; only beside its way in
};

// The part of a pavement that a line's own pedestrian nodes stand in for.
struct PavementDetour {
    Ref<PedestrianNode> From, To;
    std::vector<Ref<PedestrianNode>> Bypassed;  // those between the two, which are switched off
    std::vector<Ref<PedestrianNode>> Added;     // where walkers leave a pavement without nodes nearby
};

// A created line, with all that is needed to edit it again.
struct ParkingLineData {
    city::ParkingLineSettings ParkingLineSettings;
    ParkingConnectionSourceType SourceType = ParkingConnectionSourceType::Path;
    Ref<TrafficNode> SourceTrafficNode, TargetTrafficNode;
    int ConnectionLaneIndex = 0;
    Ref<Path> SourcePath;
    TempParkingPathData SavedEnterPath, SavedExitPath;
    std::vector<TempParkingPathOffsetData> EnterPathOffsets, ExitPathOffsets;
    std::vector<Ref<TrafficNode>> LineData;  // the places
    PavementDetour Detour;
};

// Lays rows of parking places in a custom segment; RoadSegmentCreator::Parking() gives the segment's. A line is first a
// draft: settings, a source and two template paths, into the first place and out of it. CreateParkingLine copies those for
// each place, and EditParkingLine makes a draft of a line again.
//
//     ParkingLineBuilder& parking = creator.Parking();
//     parking.tempParkingLineSettings.placeCount = 4;
//     parking.DraftBeside(lane, point, ParkingStyle::Across);
//     parking.CreateParkingLine();
class ParkingLineBuilder : public Component {
public:
    bool parkingBuilderMode = false;  // there is a draft
    ParkingConfigType parkingConfigType = ParkingConfigType::Temp;
    ParkingLineSettings tempParkingLineSettings;
    ParkingConnectionSourceType parkingConnectionSourceType = ParkingConnectionSourceType::Path;
    Ref<Path> parkingSourcePath;
    Ref<TrafficNode> sourceTrafficNode, targetTrafficNode;
    int connectionLaneIndex = 0;              // of those nodes
    bool autoRecalculateParkingPaths = true;  // the templates follow the start point
    std::string configName;                   // under which SaveParkingConfig keeps the settings
    std::vector<TempParkingPathOffsetData> enterPathOffsets, exitPathOffsets;  // for each place
    std::vector<ParkingLineData> lineDatas;
    std::vector<ParkingLineData> editedLine;  // what the draft was before, if it was one

    // Settings. Null when a preset is wanted and there is none; the line's geometry then is that of the builder's own.
    ParkingLineSettings* CurrentParkingLineSettings();
    bool HasParkingConnectionData() const;
    void ParkingConfigChanged();  // hands rails, mask and speed limit on to the templates
    void PlaceCountChanged();
    bool SaveParkingConfig();
    std::string PresetPath() const;  // where that keeps them

    // The draft's geometry, in the world.
    Vec3 LineStartPointWorld();
    void MoveLineStartPoint(const Vec3& position);  // snaps as the settings say
    void TurnLine(float degrees);                   // the line, or the places in it, as the settings say
    Vec3 GetLineDirection();
    Vec3 GetNodeDirection();
    Quat GetNodeRotation();  // of a place's node, which looks against its car
    Vec3 GetLineOffset(int place);
    Vec3 GetPlacePosition(int place);  // with what a hand has changed
    Quat GetPlaceRotation(int place);
    int CountPlacesBesideLane();  // that cars can leave before the source path ends, and before another row begins
    Vec3 GetParkingPedestrianNodePosition(const Vec3& nodePosition);
    Vec3 GetEnterParkingPedestrianNodePosition(const Vec3& nodePosition);

    // Templates.
    Path* Template(ParkingWay way) const;
    // A straight one between the source and the start point. Null without a source.
    Path* CreateTempParkingPaths(ParkingWay way);
    // A whole draft that cars can drive: to the right of this lane, beginning beside the point.
    void DraftBeside(Path& lane, const Vec3& point, ParkingStyle style);
    void RecalcuteParkingPaths();                    // their ends go to the start point
    void RecalcuteParkingPaths(const Vec3& offset);  // all of them moves that is not fixed to the road
    void DiscardDraft();
    bool PutLineBack();  // in place of the draft that EditParkingLine made of it; false when it made none

    // Where a control node of a template lies for one place, and what a hand has added to that.
    Vec3 GetPathPoint(ParkingWay way, int place, int node);
    Vec3 GetHandleOffset(ParkingWay way, int place, int node) const;
    void SetHandleOffset(ParkingWay way, int place, int node, const Vec3& offset);
    void ResetOffsets(ParkingWay way);
    void ParkingAddPathNode(const Path& path, int index);  // after a template got a control node, or lost one
    void ParkingRemovePathNode(const Path& path, int index);

    // Lines.
    void CreateParkingLine(bool bakes = true);
    void CreateFrom(const ParkingLineData& line);
    void EditParkingLine(int index);
    void ClearParkingLine(int index);              // -1: all
    bool CanBeLaidAgain() const;                   // all of them, beside another lane
    int FindLine(const TrafficNode& place) const;  // -1: it is no place
    const TrafficNode* FindPlaceInOtherRow() const;
    void TryToRemoveNodeFromParkingLine(const TrafficNode& place);
    void ReattachExitParkingPaths();       // after the road has changed its shape
    void FollowSpeedOf(const Path& lane);  // the ways into the places beside it, after it got another limit

private:
    RoadSegmentCreator& Creator() const;
    ParkingLineSettings& Settings();
    std::vector<TempParkingPathOffsetData>& OffsetsOf(ParkingWay way);
    TrafficNode* EnterNode() const;  // where cars come from
    int EnterLane() const;
    TrafficNode* ExitNode() const;  // null: they join the source path
    // Beside a lane and so many metres along it, a place would lie in one of another row, or in the way of its cars. Gives
    // where that row leaves room again. None: there is room.
    std::optional<float> FindRoomAfterOthers(const Path& lane, float metres, float step, const ParkingLineData* own) const;

    void InitConfig(Path& path, ParkingWay way);
    void Shape(ParkingWay way, const std::vector<Vec3>& points);
    TempParkingPathData GetParkingPathData(const Path* path) const;
    void RestoreSavedPath(const TempParkingPathData& saved, ParkingWay way);
    ParkingLineData LineOfDraft();
    void DraftOf(const ParkingLineData& line);
    void FollowLane(ParkingLineData& line) const;
    struct PlaceShape {
        std::vector<Vec3> Enter, Exit;
        Quat Rotation;
    };
    std::vector<PlaceShape> ShapesOf(const ParkingLineData& line) const;
    void TakeHandOffsets(const std::vector<PlaceShape>& places);

    TrafficNode* CreatePlace(int index);
    void CreateParkingPaths(int index, TrafficNode& place);
    void CloneTempPath(int index, ParkingWay way, Path& target);
    std::string GetPathName(std::string_view name, const TrafficNode& source, const TrafficNode& target) const;
    PedestrianNode* AddPedestrianNodes(TrafficNode& place);  // gives the one on the pavement
};

}  // namespace city
