/*
 * Turns a draft into a row of real places with their paths and pedestrian nodes, and turns such a
 * row back into a draft. CreateParkingLine lays the places one by one from the templates and
 * records in lineDatas all that is needed to draft them again. EditParkingLine goes the other way:
 * it reads what has changed on the road, removes the row and restores the draft, which PutLineBack
 * can create again as it was. CreateFrom lays a row directly from such a record. The order within
 * these steps matters, because discarding a draft clears its templates, offsets and edited line.
 */
#include "city/road/ParkingLineBuilder.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/parking/PavementDetour.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

// One waypoint of a template, with its position local to the owner.
RECORD(TempParkingPathNodeData) {
    field("LocalPosition", &TempParkingPathNodeData::LocalPosition);
    field("SpeedLimit", &TempParkingPathNodeData::SpeedLimit).Unit("km/h");
    field("BackwardDirection", &TempParkingPathNodeData::BackwardDirection);
    field("TrafficGroupMask", &TempParkingPathNodeData::TrafficGroupMask);
}

RECORD(TempParkingPathData) {
    field("Nodes", &TempParkingPathData::Nodes);
    field("trafficGroupMask", &TempParkingPathData::trafficGroupMask);
}

// The offsets are indexed by node and may be shorter than the path. The turn is read from the
// entries of the way in alone.
RECORD(TempParkingPathOffsetData) {
    field("Offsets", &TempParkingPathOffsetData::Offsets);
    field("Turn", &TempParkingPathOffsetData::Turn).Unit("degrees");
}

// MakeDetour returns it when a row is created, and CloseDetour gets it back when the row is
// cleared.
RECORD(PavementDetour) {
    field("From", &PavementDetour::From);
    field("To", &PavementDetour::To);
    field("Bypassed", &PavementDetour::Bypassed);
    field("Added", &PavementDetour::Added);
}

// Holds the whole draft besides the places made from it, so that DraftOf can restore the row
// without looking at the road.
RECORD(ParkingLineData) {
    field("ParkingLineSettings", &ParkingLineData::ParkingLineSettings);
    field("SourceType", &ParkingLineData::SourceType);
    field("SourceTrafficNode", &ParkingLineData::SourceTrafficNode);
    field("TargetTrafficNode", &ParkingLineData::TargetTrafficNode);
    field("ConnectionLaneIndex", &ParkingLineData::ConnectionLaneIndex).Range(0, 19);
    field("SourcePath", &ParkingLineData::SourcePath);
    field("SavedEnterPath", &ParkingLineData::SavedEnterPath);
    field("SavedExitPath", &ParkingLineData::SavedExitPath);
    field("EnterPathOffsets", &ParkingLineData::EnterPathOffsets);
    field("ExitPathOffsets", &ParkingLineData::ExitPathOffsets);
    field("LineData", &ParkingLineData::LineData);
    field("Detour", &ParkingLineData::Detour);
}

COMPONENT(ParkingLineBuilder) {
    using T = ParkingLineBuilder;
    field("parkingBuilderMode", &T::parkingBuilderMode).Hidden();
    // A change here or of the type below is passed on to the templates at once.
    field("tempParkingLineSettings", &T::tempParkingLineSettings).OnChange<&T::ParkingConfigChanged>();
    field("parkingConfigType", &T::parkingConfigType).OnChange<&T::ParkingConfigChanged>();
    field("parkingConnectionSourceType", &T::parkingConnectionSourceType);
    field("parkingSourcePath", &T::parkingSourcePath);
    field("sourceTrafficNode", &T::sourceTrafficNode);
    field("targetTrafficNode", &T::targetTrafficNode);
    field("connectionLaneIndex", &T::connectionLaneIndex).Range(0, 19);
    field("autoRecalculateParkingPaths", &T::autoRecalculateParkingPaths).Help("The paths follow the line when it is moved");
    field("configName", &T::configName).Help("The name under which the settings are saved as a preset");
    field("enterPathOffsets", &T::enterPathOffsets).Hidden();
    field("exitPathOffsets", &T::exitPathOffsets).Hidden();
    field("lineDatas", &T::lineDatas).Hidden();
    field("editedLine", &T::editedLine).Hidden();
}

// If there are no settings or no room, nothing is created and the draft stays open. PutLineBack
// and CreateFrom rely on this to tell whether it worked.
void ParkingLineBuilder::CreateParkingLine(bool bakes) {
    const ParkingLineSettings* settings = CurrentParkingLineSettings();
    if (!settings) return;
    const int count = CountPlacesBesideLane();
    if (count < settings->placeCount) {
        Log::Warning("{}: the lane's straight part is too short for {} parking places, or has others. The row gets {}",
                     PathInScene(*this), settings->placeCount, count);
    }
    if (count <= 0) return;
    Creator().ConvertToCustom();
    // Taken while the templates and offsets still exist, as DiscardDraft clears them below.
    ParkingLineData line = LineOfDraft();
    // The record has to hold the real number of places: TakeHandOffsets compares it with the
    // places it finds.
    line.ParkingLineSettings.placeCount = count;
    std::vector<PedestrianNode*> pavement;
    for (int i = 0; i < count; ++i) {
        TrafficNode* place = CreatePlace(i);
        if (!place) return;
        line.LineData.push_back(place);
        // Without a connection, the places are created with no way in or out.
        if (HasParkingConnectionData()) CreateParkingPaths(i, *place);
        PedestrianNode* node = settings->addParkingPedestrianNodes ? AddPedestrianNodes(*place) : nullptr;
        if (node) pavement.push_back(node);
    }
    if (settings->autoConnectNodes && !pavement.empty()) {
        // Runs from the first place's pavement node to the last one's. With a single place, both
        // are the same node.
        line.Detour = MakeDetour(Creator(), *pavement.front(), *pavement.back(), GetLineDirection());
        for (size_t i = 1; i < pavement.size(); ++i) pavement[i - 1]->AddConnection(pavement[i]);
    }
    lineDatas.push_back(std::move(line));
    // The new row is in the list by now, so its ways out are included.
    ReattachExitParkingPaths();
    // Not before this point, since each place has been cloned from the templates. It also ends the
    // builder mode, which marks success.
    DiscardDraft();
    // A caller that lays several rows can turn baking off and bake once at the end.
    if (auto* segment = Owner().Get<RoadSegment>(); segment && bakes) segment->BakeData();
}

// Without its places.
ParkingLineData ParkingLineBuilder::LineOfDraft() {
    return {.ParkingLineSettings = Settings(),
            .SourceType = parkingConnectionSourceType,
            .SourceTrafficNode = sourceTrafficNode,
            .TargetTrafficNode = targetTrafficNode,
            .ConnectionLaneIndex = connectionLaneIndex,
            .SourcePath = parkingSourcePath,
            .SavedEnterPath = GetParkingPathData(Template(ParkingWay::Enter)),
            .SavedExitPath = GetParkingPathData(Template(ParkingWay::Exit)),
            .EnterPathOffsets = enterPathOffsets,
            .ExitPathOffsets = exitPathOffsets};
}

// Null when the creator makes no node.
TrafficNode* ParkingLineBuilder::CreatePlace(int index) {
    TrafficNode* place = Creator().CreateSimpleNode();
    if (!place) return nullptr;
    const ParkingLineSettings& settings = Settings();
    place->trafficNodeType = settings.placeTrafficNodeType;
    place->laneCount = 1;
    place->laneWidth = settings.placeSize.x;
    place->weight = settings.parkingTrafficNodeWeight;
    place->customAchieveDistance = settings.nodeCustomAchieveDistance;
    place->isOneWay = place->lockPathAutoCreation = true;
    // Position and turn include the hand offsets of this place.
    place->Owner().SetPositionAndRotation(GetPlacePosition(index), GetPlaceRotation(index));
    place->SetColliderSize(settings.placeSize);
    return place;
}

// The caller must have checked the connection, as the source node is used without a test. A way
// without a template is left out.
void ParkingLineBuilder::CreateParkingPaths(int index, TrafficNode& place) {
    constexpr auto Straight = RoadSegmentCreator::PathDirectionType::Forward;
    TrafficNode& source = *EnterNode();
    if (Path* enter = Template(ParkingWay::Enter) ? Creator().CreatePath(Straight, source, place) : nullptr) {
        enter->Owner().SetName(GetPathName("EnterPath", source, place));
        enter->connectedLaneIndex = 0;
        source.AddPath(*enter, EnterLane(), /*reparent=*/false, /*external=*/false);
        // Comes after the path is connected, because CloneTempPath finishes by putting the ends on
        // their lanes.
        CloneTempPath(index, ParkingWay::Enter, *enter);
    }
    if (Path* exit = Template(ParkingWay::Exit) ? Creator().CreatePath(Straight, place, source) : nullptr) {
        exit->Owner().SetName("ExitPath");
        // The path was created towards the source node; here it gets its real target, which is
        // null when it leads back onto a path.
        exit->connectedTrafficNode = ExitNode();
        exit->connectedLaneIndex = EnterLane();
        // With no node at its end, the way out joins the lane that the row lies beside.
        if (!ExitNode()) {
            exit->pathConnectionType = PathConnectionType::PathPoint;
            exit->connectedPath = parkingSourcePath;
        }
        // A place has a single lane, so the index is 0.
        place.AddPath(*exit, 0, /*reparent=*/false, /*external=*/false);
        CloneTempPath(index, ParkingWay::Exit, *exit);
    }
}

// Copies the settings of the template, then its points as shifted for this place, and last the
// values of each waypoint.
void ParkingLineBuilder::CloneTempPath(int index, ParkingWay way, Path& target) {
    const Path& source = *Template(way);
    target.pathCurveType = source.pathCurveType;
    target.pathRoadType = source.pathRoadType;
    target.priority = source.priority;
    target.wayPointsCountPerCurve = source.wayPointsCountPerCurve;
    target.pathSpeedLimit = source.pathSpeedLimit;
    target.rail = source.rail;
    target.trafficGroupMask = source.trafficGroupMask;

    std::vector<Vec3> points;
    for (int i = 0; i < std::ssize(source.nodes); ++i) points.push_back(GetPathPoint(way, index, i));
    // When the end at a node has moved along with the place, one more point leads to the node's lane.
    const bool leadsIn = way == ParkingWay::Enter && Distance(points.front(), source.StartPosition()) > 0.01f;
    // This applies just to a way out that ends at a node. One that ends on a lane is meant to
    // reach it further along for each place.
    const bool leadsOut = way == ParkingWay::Exit && ExitNode() && Distance(points.back(), source.EndPosition()) > 0.01f;
    // If no nodes are shared, the way in of place 1 would begin one step away from the node. The
    // template's own start goes before it.
    if (leadsIn) points.insert(points.begin(), source.StartPosition());
    if (leadsOut) points.push_back(source.EndPosition());
    target.SetShape(points);
    // A point added in front moves the waypoints up by one, which leadsIn adds as 0 or 1. The
    // added waypoint itself gets no values from the template.
    source.IterateWaypoints([&](const PathNode& waypoint, int i) { target.wayPoints[i + leadsIn]->Copy(waypoint); });
    PathHelper::PutEndsOnLanes(target);
}

// Nodes are numbered from 1 in the name: indices 0 and 4 give EnterPath_1_5.
std::string ParkingLineBuilder::GetPathName(std::string_view name, const TrafficNode& source, const TrafficNode& target) const {
    return fmt::format("{}_{}_{}", name, Creator().GetNodeIndex(source) + 1, Creator().GetNodeIndex(target) + 1);
}

// One is where the driver gets in, and the other where he leaves the pavement to do so. Both move and go with their place.
PedestrianNode* ParkingLineBuilder::AddPedestrianNodes(TrafficNode& place) {
    const auto add = [&](const char* name, const Vec3& position) {
        PedestrianNode* node = Creator().crosswalks.CreatePedestrianNode();
        if (!node) return node;
        node->Owner().SetName(name);
        // As children of the place, both nodes follow it and are removed with it.
        node->Owner().SetParent(&place.Owner());
        node->Owner().SetPosition(position);
        return node;
    };
    const Vec3 position = place.Owner().Position();
    PedestrianNode* door = add("ParkingPedestrianNode", GetParkingPedestrianNodePosition(position));
    if (!door) return nullptr;
    door->ChangeNodeType(Settings().parkingPedestrianNodeType);
    door->connectedTrafficNode = place;
    door->priorityWeight = Settings().parkingPedestrianNodeWeight;
    door->chanceToSpawn = 0;
    door->hasMovementRandomOffset = false;
    PedestrianNode* pavement = add("EnterParkingPedestrianNode", GetEnterParkingPedestrianNodePosition(position));
    door->AddConnection(pavement);
    // The caller links these nodes along the row, while the door hangs on its own pavement node.
    return pavement;
}

// Passes the lane's speed to the part of each way in that runs along it. The nodes beyond the
// shared ones keep their own speed.
void ParkingLineBuilder::FollowSpeedOf(const Path& lane) {
    for (const ParkingLineData& line : lineDatas) {
        if (line.SourcePath != &lane || !lane.sourceTrafficNode) continue;
        TrafficNodeExtension::IteratePaths(*lane.sourceTrafficNode, /*external=*/false, [&](const Path& way) {
            // The source node has other paths as well; a way in is known by ending at a place of
            // the row.
            if (std::ranges::count(line.LineData, way.connectedTrafficNode) > 0)
                TakeSpeedOfLane(way, lane, line.ParkingLineSettings.nodeCloneCount);
        });
    }
}

// The lane may have changed since the line was created, and with it the part of the ways in that runs along it.
void ParkingLineBuilder::FollowLane(ParkingLineData& line) const {
    std::vector<TempParkingPathNodeData>& saved = line.SavedEnterPath.Nodes;
    // The clone count may exceed the number of saved points, so the smaller one holds.
    const size_t shared = std::min<size_t>(line.ParkingLineSettings.nodeCloneCount, saved.size());
    for (const Path* enter : Owner().GetAllInChildren<Path>()) {
        // The first place speaks for the row, since the shared points are the same for all but for
        // hand offsets.
        if (line.LineData.empty() || enter->connectedTrafficNode != line.LineData.front()) continue;
        const std::vector<Vec3> points = enter->WaypointPositions();
        // With a different number of points, the indices no longer match, and the saved path stays
        // as it was.
        for (size_t i = 0; i < shared && points.size() == saved.size(); ++i) {
            saved[i].SpeedLimit = enter->wayPoints[i]->speedLimit;
            const bool hasOffset = !line.EnterPathOffsets.empty() && i < line.EnterPathOffsets[0].Offsets.size();
            // The saved points are those of the template, to which the offset is added again
            // later. A point at 2.5 with an offset of 0.5 is therefore saved as 2.
            saved[i].LocalPosition = Owner().ToLocal(points[i]) - (hasOffset ? line.EnterPathOffsets[0].Offsets[i] : Zero);
        }
    }
}

// Reads the shapes from the road, so it must run before the row is cleared. A way that is not
// found gives an empty list of points.
std::vector<ParkingLineBuilder::PlaceShape> ParkingLineBuilder::ShapesOf(const ParkingLineData& line) const {
    std::vector<PlaceShape> places;
    const std::vector<Path*> paths = Owner().GetAllInChildren<Path>();
    for (const Ref<TrafficNode>& place : line.LineData) {
        // A lost place makes the result shorter than the place count, and TakeHandOffsets then
        // takes nothing over.
        if (!place) continue;
        const auto enter =
            std::ranges::find(paths, place.Get(), [](const Path* path) { return path->connectedTrafficNode.Get(); });
        const Path* exit = place->GetAnyPath(/*external=*/false);
        places.push_back({enter == paths.end() ? std::vector<Vec3>() : PathHelper::ControlPoints(**enter),
                          exit ? PathHelper::ControlPoints(*exit) : std::vector<Vec3>(), place->Owner().Rotation()});
    }
    return places;
}

// What was dragged since the line was created. The ends on the road lie where the lanes want them.
void ParkingLineBuilder::TakeHandOffsets(const std::vector<PlaceShape>& places) {
    constexpr float Least = 0.01f;  // metres, and degrees
    // Entries are matched by index, so with a place missing the offsets could go to the wrong
    // ones.
    if (std::ssize(places) != Settings().placeCount) return;
    const auto take = [&](ParkingWay way, int place, std::span<const Vec3> points) {
        const bool isEnter = way == ParkingWay::Enter;
        const int count = Template(way) ? static_cast<int>(Template(way)->nodes.size()) : 0;
        // Drops the point that leads to the node's lane. If the template has six nodes and the way
        // seven, the way in loses its first and the way out its last.
        if (std::ssize(points) == count + 1) points = isEnter ? points.subspan(1) : points.first(count);  // see CloneTempPath
        if (std::ssize(points) != count) {
            return Log::Warning("{}: the way {} place {} takes the shape of the others, since it has not as many nodes",
                                PathInScene(*this), isEnter ? "into" : "out of", place + 1);
        }
        // Leaves out the end on the road, which is the first node of the way in and the last of
        // the way out.
        for (int i = isEnter ? 1 : 0; i < count - (isEnter ? 0 : 1); ++i) {
            const Vec3 offset = points[i] - GetPathPoint(way, place, i);
            // GetPathPoint already includes the present offset, so only the difference is added:
            // at 0.5 and dragged to 0.8, it finds 0.3 and stores 0.8.
            if (Length(offset) > Least) SetHandleOffset(way, place, i, GetHandleOffset(way, place, i) + offset);
        }
    };
    for (int place = 0; place < std::ssize(places); ++place) {
        take(ParkingWay::Enter, place, places[place].Enter);
        take(ParkingWay::Exit, place, places[place].Exit);
        // The direction of the place as seen from an unturned one. Straight ahead is {0, 0, 1} and
        // gives 0 degrees, {1, 0, 0} gives 90.
        const Vec3 look = Conjugate(GetNodeRotation()) * (places[place].Rotation * Forward);
        const float turn = std::atan2(look.x, look.z) * RadiansToDegrees;
        // The entry exists because DraftOf has sized the list to the place count, which was
        // compared above. Tiny turns are rounding and become 0.
        enterPathOffsets[place].Turn = std::abs(turn) > Least ? turn : 0;
    }
}

void ParkingLineBuilder::EditParkingLine(int index) {
    if (index < 0 || index >= std::ssize(lineDatas)) return;
    // A copy, since clearing the row erases the entry.
    ParkingLineData line = lineDatas[index];
    // This and the next step read the paths on the road, which are gone once the row is cleared.
    FollowLane(line);
    const std::vector<PlaceShape> places = ShapesOf(line);
    ClearParkingLine(index);
    DraftOf(line);
    // Needs the restored templates, as it measures how far each place differs from them.
    TakeHandOffsets(places);
    // Set last, because DraftOf discards the old draft and this copy with it.
    editedLine = {LineOfDraft()};
}

// Settings and source come first, since the templates are created from them. The offsets come
// last, since creating a template empties them.
void ParkingLineBuilder::DraftOf(const ParkingLineData& line) {
    DiscardDraft();
    parkingBuilderMode = true;
    parkingConfigType = ParkingConfigType::Temp;
    tempParkingLineSettings = line.ParkingLineSettings;
    parkingConnectionSourceType = line.SourceType;
    sourceTrafficNode = line.SourceTrafficNode;
    targetTrafficNode = line.TargetTrafficNode;
    connectionLaneIndex = line.ConnectionLaneIndex;
    parkingSourcePath = line.SourcePath;
    RestoreSavedPath(line.SavedEnterPath, ParkingWay::Enter);
    RestoreSavedPath(line.SavedExitPath, ParkingWay::Exit);
    enterPathOffsets = line.EnterPathOffsets;
    exitPathOffsets = line.ExitPathOffsets;
    // A row may have got fewer places than were drafted, so the saved lists can be longer than its
    // count.
    PlaceCountChanged();
}

bool ParkingLineBuilder::PutLineBack() {
    if (editedLine.empty()) return false;
    // Works on a copy, as DraftOf clears editedLine and would lose the line it is reading.
    DraftOf(ParkingLineData(editedLine.front()));
    CreateParkingLine();
    // The mode is still on if there was no room, and the draft then stays open.
    return !parkingBuilderMode;
}

// Baking is left to the caller.
void ParkingLineBuilder::CreateFrom(const ParkingLineData& line) {
    DraftOf(line);
    CreateParkingLine(/*bakes=*/false);
    DiscardDraft();  // there was room for none
}

// Rows at nodes do not qualify, nor do those without a way out, by which CountPlacesBesideLane
// measures the room. True when there are no rows.
bool ParkingLineBuilder::CanBeLaidAgain() const {
    return std::ranges::all_of(lineDatas, [](const ParkingLineData& line) {
        return line.SourceType == ParkingConnectionSourceType::Path && line.SourcePath && !line.SavedExitPath.Nodes.empty();
    });
}

// A negative index clears all rows, from the last to the first. An index past the end does
// nothing.
void ParkingLineBuilder::ClearParkingLine(int index) {
    if (index < 0) {
        while (!lineDatas.empty()) ClearParkingLine(static_cast<int>(lineDatas.size()) - 1);
    } else if (index < std::ssize(lineDatas)) {
        // Taken out of the list before its nodes are destroyed, so that
        // TryToRemoveNodeFromParkingLine cannot change the places while the loop runs over them.
        // CloseDetour then sees just the rows that remain.
        const ParkingLineData line = std::move(lineDatas[index]);
        lineDatas.erase(lineDatas.begin() + index);
        for (const Ref<TrafficNode>& place : line.LineData) {
            if (place) Creator().DestroyNode(*place);
        }
        CloseDetour(Creator(), line.Detour, lineDatas);
    }
}

// The index of the row that holds the place, or -1. Test for -1 before passing it to
// ClearParkingLine, which would clear everything.
int ParkingLineBuilder::FindLine(const TrafficNode& place) const {
    const auto holds = [&](const ParkingLineData& line) {
        return std::ranges::count(line.LineData, &place, &Ref<TrafficNode>::Get);
    };
    const auto found = std::ranges::find_if(lineDatas, holds);
    return found == lineDatas.end() ? -1 : static_cast<int>(found - lineDatas.begin());
}

// The row stays in the list, even with no places left, and keeps its place count. When it is
// edited later, the draft has the full number again.
void ParkingLineBuilder::TryToRemoveNodeFromParkingLine(const TrafficNode& place) {
    for (ParkingLineData& line : lineDatas) std::erase_if(line.LineData, [&](const auto& node) { return node == &place; });
}

// Covers the rows of this builder, and skips lost places and those without a way out.
void ParkingLineBuilder::ReattachExitParkingPaths() {
    for (const ParkingLineData& line : lineDatas) {
        for (const Ref<TrafficNode>& place : line.LineData) {
            if (Path* exit = place ? place->GetAnyPath(/*external=*/false) : nullptr) PathHelper::PutEndsOnLanes(*exit);
        }
    }
}

}  // namespace city
