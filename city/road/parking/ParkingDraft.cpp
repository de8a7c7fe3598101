/*
 * Builds and edits the draft of a row of parking places: settings, one template path into the
 * first place and one out of it, and per place the offsets and turns made by hand. DraftBeside
 * picks a free spot beside a lane and shapes both templates there; moving, turning or changing the
 * settings adjusts that draft. GetPathPoint then derives the ways of the other places by shifting
 * the template along the line. Positions are stored local to the owner and handed out in world
 * space. Settings and connection must be in place before a template is created, and a new template
 * resets the hand offsets of its way.
 */
#include "city/road/ParkingLineBuilder.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PositionHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/parking/ParkedRows.h"
#include "engine/scene/SceneObject.h"

#include <ranges>
#include <span>

// A line before it is created: its settings, its geometry and its two template paths.
namespace city {

using Source = ParkingConnectionSourceType;

// The value of each way is also the index under which its template is stored among the creator's
// temporary paths.
constexpr ParkingWay Ways[] = {ParkingWay::Enter, ParkingWay::Exit};

// The creator is expected as a component of the same object.
RoadSegmentCreator& ParkingLineBuilder::Creator() const { return *Ref(Owner().Get<RoadSegmentCreator>()); }

// Null when the type is not Temp and there is no segment config, or that has no parking preset.
// CreateParkingLine gives up then, while Settings() falls back to the temporary ones.
ParkingLineSettings* ParkingLineBuilder::CurrentParkingLineSettings() {
    if (parkingConfigType == ParkingConfigType::Temp) return &tempParkingLineSettings;
    const RoadSegmentCreatorConfig* config = Creator().roadSegmentCreatorConfig.Get();
    ParkingLineSettingsContainer* preset = config ? config->GetParkingLineConfig() : nullptr;
    return preset ? &preset->parkingLineSettings : nullptr;
}

// What is written through this reference lands in the preset itself unless the type is Temp, or no
// preset is found. DraftBeside therefore works on a copy.
ParkingLineSettings& ParkingLineBuilder::Settings() {
    ParkingLineSettings* current = CurrentParkingLineSettings();
    return current ? *current : tempParkingLineSettings;
}

// Saves the temporary settings, even while a preset is the current one. False means there was no
// name or config, or that writing failed.
bool ParkingLineBuilder::SaveParkingConfig() {
    RoadSegmentCreatorConfig* config = Creator().roadSegmentCreatorConfig.Get();
    if (configName.empty() || !config) return false;
    const std::string path = PresetPath();
    // A preset of that name is replaced.
    auto* preset = Assets::Exists(path) ? Assets::Load<ParkingLineSettingsContainer>(path) : nullptr;
    if (!preset) preset = &Assets::Create<ParkingLineSettingsContainer>(configName);
    preset->parkingLineSettings = tempParkingLineSettings;
    if (!Assets::Save(*preset, path)) return false;
    config->CheckForNullConfigs();
    config->AddParkingConfig(preset);
    // A config that has no path of its own is not written, and this counts as success.
    return config->Path().empty() || Assets::Save(*config, config->Path());
}

std::string ParkingLineBuilder::PresetPath() const {
    return CityEditorBookmarks::PARKING_PRESETS_PATH + RoadSegmentCreator::FileNameOf(configName);
}

// The source.

bool ParkingLineBuilder::HasParkingConnectionData() const {
    // For a path as source, a result of true also means that parkingSourcePath is set, which
    // EnterLane relies on. The way out needs a check of its own just for Source::Node, where it
    // leads to another node.
    return EnterNode() && (parkingConnectionSourceType != Source::Node || targetTrafficNode);
}

TrafficNode* ParkingLineBuilder::EnterNode() const {
    if (parkingConnectionSourceType != Source::Path) return sourceTrafficNode.Get();
    return parkingSourcePath ? parkingSourcePath->sourceTrafficNode.Get() : nullptr;
}

// Call it after HasParkingConnectionData has returned true, since the source path is used without
// a check.
int ParkingLineBuilder::EnterLane() const {
    return parkingConnectionSourceType == Source::Path ? parkingSourcePath->SourceLaneIndex() : connectionLaneIndex;
}

// Null for a path as source: the way out then ends at a point of that path instead of at a node.
// Apart from Source::Node, the other sources lead back to the node the car came from.
TrafficNode* ParkingLineBuilder::ExitNode() const {
    if (parkingConnectionSourceType == Source::Path) return nullptr;
    return parkingConnectionSourceType == Source::Node ? targetTrafficNode.Get() : sourceTrafficNode.Get();
}

// Geometry.

Vec3 ParkingLineBuilder::LineStartPointWorld() { return Owner().ToWorld(Settings().lineStartPointLocal); }

Vec3 ParkingLineBuilder::GetLineDirection() { return Owner().Rotation() * Normalized(Settings().lineDirection); }

Vec3 ParkingLineBuilder::GetNodeDirection() { return Owner().Rotation() * Normalized(Settings().NodeDirection()); }

// A place looks against the node direction. That is why the pedestrian offsets are subtracted
// below: an offset of 2 along Forward ends up 2 metres along the node direction.
Quat ParkingLineBuilder::GetNodeRotation() { return LookRotation(-GetNodeDirection()); }

// With a start offset of 1 and a step of 3, place 0 lies 1 metre along the line and place 2 lies 7
// metres along it.
Vec3 ParkingLineBuilder::GetLineOffset(int place) {
    const ParkingLineSettings& settings = Settings();
    return GetLineDirection() * (settings.parkingPlaceStartOffset + static_cast<float>(place) * settings.Step());
}

// The place lies where its way in ends, so a hand offset on the last node moves the place as well.
// Without a template, it lies on the bare line.
Vec3 ParkingLineBuilder::GetPlacePosition(int place) {
    const Path* enter = Template(ParkingWay::Enter);
    return enter ? GetPathPoint(ParkingWay::Enter, place, static_cast<int>(enter->nodes.size()) - 1)
                 : LineStartPointWorld() + GetLineOffset(place);
}

Quat ParkingLineBuilder::GetPlaceRotation(int place) {
    // A place beyond the end of the list has not been turned by hand.
    const bool isTurned = place < std::ssize(enterPathOffsets);
    return GetNodeRotation() * AngleAxis(isTurned ? enterPathOffsets[place].Turn : 0, Up);
}

Vec3 ParkingLineBuilder::GetParkingPedestrianNodePosition(const Vec3& nodePosition) {
    return nodePosition - GetNodeRotation() * Settings().parkingNodeOffset;
}

Vec3 ParkingLineBuilder::GetEnterParkingPedestrianNodePosition(const Vec3& nodePosition) {
    return nodePosition - GetNodeRotation() * Settings().parkingEnterNodeOffset;
}

void ParkingLineBuilder::MoveLineStartPoint(const Vec3& position) {
    ParkingLineSettings& settings = Settings();
    Vec3 snapped = position;
    if (settings.positionSnapType == ParkingPositionSnapType::Custom)
        snapped = PositionHelper::RoundPositionToTile(position, {1, 1}, settings.positionSnap) + settings.snapOffset;
    // Measured before the start point is overwritten, or the offset would be zero and the inner
    // nodes of the templates would stay behind.
    const Vec3 offset = snapped - LineStartPointWorld();
    settings.lineStartPointLocal = Owner().ToLocal(snapped);
    // With the offset, the nodes that belong to the places move along. Without it, just the end at
    // the place follows, and the rest of each way keeps its shape.
    if (autoRecalculateParkingPaths) RecalcuteParkingPaths(offset);
    else RecalcuteParkingPaths();
}

void ParkingLineBuilder::TurnLine(float degrees) {
    ParkingLineSettings& settings = Settings();
    if (settings.rotationSnapType != ParkingRotationSnapType::Disabled) {
        const bool isCustom = settings.rotationSnapType == ParkingRotationSnapType::Custom;
        const float step = isCustom ? static_cast<float>(settings.rotationSnapAngle) : 90;
        // Rounds to the nearest step: at 90 degrees, a turn of 50 becomes 90 and one of 40 becomes
        // 0.
        degrees = std::round(degrees / step) * step;
    }
    const Quat turn = AngleAxis(degrees, Up);
    // With another handle, the line keeps its direction and the places alone turn on it.
    if (settings.lineHandleObjectType == LineHandleObjectType::ParkingLine)
        settings.lineDirection = turn * settings.lineDirection;
    settings.nodeDirection = turn * settings.NodeDirection();
}

// Templates.

Path* ParkingLineBuilder::Template(ParkingWay way) const { return Creator().GetTempPath(static_cast<int>(way)); }

// Gives a template its first shape, a straight line between road and place. Returns null without a
// complete connection or when the creator adds no path. It reads the start point and source, so
// those must be set before.
Path* ParkingLineBuilder::CreateTempParkingPaths(ParkingWay way) {
    if (!HasParkingConnectionData()) return nullptr;
    Creator().ConvertToCustom();
    Path* path = Creator().AddTempPath(*EnterNode(), way == ParkingWay::Exit ? ExitNode() : nullptr, static_cast<int>(way));
    if (!path) return nullptr;
    // Set once there is a path, because DiscardDraft destroys temporary paths only in this mode.
    parkingBuilderMode = true;
    const Vec3 start = LineStartPointWorld();
    if (way == ParkingWay::Enter) {
        path->Owner().SetName("TempEnterPath");
        Shape(way, {TrafficNodeExtension::GetLanePosition(*EnterNode(), EnterLane(), /*leftLane=*/false), start});
    } else {
        path->Owner().SetName("TempExitPath");
        path->priority = Creator().turnRoadPriority;  // who leaves a place gives way
        // Without an exit node, the way out runs from the place to a point of attachment on the
        // source path.
        Shape(way,
              {start, ExitNode() ? TrafficNodeExtension::GetLanePosition(*ExitNode(), connectionLaneIndex, /*leftLane=*/true)
                                 : PathHelper::GetAttachPoint(*parkingSourcePath, start)});
    }
    InitConfig(*path, way);
    // One empty entry for each place. Offsets from before are lost, so DraftOf puts the saved ones
    // in after it has created the templates.
    OffsetsOf(way).assign(Settings().placeCount, {});
    return path;
}

// The template must exist already.
void ParkingLineBuilder::Shape(ParkingWay way, const std::vector<Vec3>& points) { Template(way)->SetShape(points); }

void ParkingLineBuilder::InitConfig(Path& path, ParkingWay way) {
    const ParkingLineSettings& settings = Settings();
    path.rail = settings.IsRail(way == ParkingWay::Exit);
    path.trafficGroupMask = settings.trafficGroupMask;
    if (std::exchange(path.pathSpeedLimit, settings.initialPathSpeedLimit) != path.pathSpeedLimit) path.ResetSpeedLimit();
}

// Brings an existing draft in line with its settings: the paths take the new limits and masks, the
// offset lists get the new number of places, and the ends move to the start point.
void ParkingLineBuilder::ParkingConfigChanged() {
    for (const ParkingWay way : Ways) {
        if (Path* path = Template(way)) InitConfig(*path, way);
    }
    PlaceCountChanged();
    RecalcuteParkingPaths();
}

// The two templates meet at the start point of the line: it is the last node of the way in and the
// first of the way out. A missing template is skipped.
void ParkingLineBuilder::RecalcuteParkingPaths() {
    for (const ParkingWay way : Ways) {
        Path* path = Template(way);
        if (!path) continue;
        (way == ParkingWay::Enter ? path->nodes.back() : path->nodes.front())->SetPosition(LineStartPointWorld());
        path->CreatePath(/*createNewWaypoints=*/false);
    }
}

// Shifts the nodes that belong to the place and leaves those on the road. With a clone count of 2,
// nodes 0 and 1 of a way in with five nodes stay and nodes 2 to 4 move.
void ParkingLineBuilder::RecalcuteParkingPaths(const Vec3& offset) {
    const auto move = [&](ParkingWay way, int fixedFirst, int fixedLast) {
        const Path* path = Template(way);
        for (int i = fixedFirst; path && i < std::ssize(path->nodes) - fixedLast; ++i)
            path->nodes[i]->SetPosition(path->nodes[i]->Position() + offset);
    };
    // The first node stays even if no nodes are shared, as it lies on the lane of the source node.
    move(ParkingWay::Enter, std::max(1, Settings().nodeCloneCount), 0);
    // A way out that ends at a node keeps at least that end. One that ends on a path moves as a
    // whole unless some last nodes are to be skipped.
    move(ParkingWay::Exit, 0, std::max(ExitNode() ? 1 : 0, Settings().nodeSkipLastCount));
    // Puts the ends exactly on the new start point, which the caller has stored by now, and
    // creates both paths anew from their nodes.
    RecalcuteParkingPaths();
}

// Settings and source stay for the next draft. The copy of the edited line goes too, so after this
// PutLineBack has nothing to put back.
void ParkingLineBuilder::DiscardDraft() {
    if (std::exchange(parkingBuilderMode, false)) Creator().DestroyTempPath(-1);
    enterPathOffsets.clear();
    exitPathOffsets.clear();
    editedLine.clear();
}

// Local positions let the saved path move and turn with the owner. No path gives an empty result,
// which RestoreSavedPath in turn takes as no path.
TempParkingPathData ParkingLineBuilder::GetParkingPathData(const Path* path) const {
    if (!path) return {};
    TempParkingPathData saved{.trafficGroupMask = path->trafficGroupMask};
    path->IterateWaypoints([&](const PathNode& waypoint) {
        saved.Nodes.push_back({Owner().ToLocal(waypoint.Owner().Position()), waypoint.speedLimit, waypoint.backwardDirection,
                               waypoint.trafficGroupMask});
    });
    return saved;
}

// Fewer than two saved points make no path. The connection of the line must be restored first,
// since the template is created from it.
void ParkingLineBuilder::RestoreSavedPath(const TempParkingPathData& saved, ParkingWay way) {
    Path* path = saved.Nodes.size() >= 2 ? CreateTempParkingPaths(way) : nullptr;
    if (!path) return;
    std::vector<Vec3> points;
    for (const TempParkingPathNodeData& node : saved.Nodes) points.push_back(Owner().ToWorld(node.LocalPosition));
    Shape(way, points);
    // Saved entries and waypoints share their index, which relies on Shape making one waypoint for
    // each point. The values are set after it so that they apply to the final waypoints.
    path->IterateWaypoints([&](PathNode& waypoint, int i) {
        waypoint.speedLimit = saved.Nodes[i].SpeedLimit;
        waypoint.backwardDirection = saved.Nodes[i].BackwardDirection;
        waypoint.trafficGroupMask = saved.Nodes[i].TrafficGroupMask;
    });
}

// A draft that cars can drive.

namespace {

// Metres to the right of the lane's middle (x), and along it from the first place (y).
struct Manoeuvre {
    // The origin is the point on the lane's middle beside the first place, so the place itself is
    // at {aside, 0}.
    std::vector<Vec2> In, Out;  // `In` begins on the lane and `Out` ends there
    int Reversing = 0;          // leading stretches of `Out` that are driven backwards
};

// An S-curve from the lane into the place, and another one back.
Manoeuvre ParallelManoeuvre(float aside) {
    constexpr int Steps = 4;
    constexpr float Length = 9;
    Manoeuvre way{.Out = {{aside, 0}}};
    for (int i = 0; i <= Steps; ++i) {
        // Eases in and out, so the curve leaves the lane and reaches the place parallel to the
        // road. At t = 0.25 the car has moved 0.16 of the way aside, at 0.5 half of it.
        const float t = static_cast<float>(i) / Steps, eased = t * t * (3 - 2 * t);
        // Runs from 10 metres before the place to 1 metre before it. The last metre, added after
        // the loop, is straight.
        way.In.push_back({aside * eased, Length * (t - 1) - 1});
        // The point for i = 0 is left out because `Out` already begins in the place. The curve
        // ends on the lane, 9.5 metres further on.
        if (i > 0) way.Out.push_back({aside * (1 - eased), Length * t + 0.5f});
    }
    way.In.push_back({aside, 0});
    return way;
}

// A quarter circle into the place. The car backs out the same way, and drives on.
Manoeuvre AcrossManoeuvre(float aside) {
    constexpr int Steps = 4;
    constexpr float Radius = 4.5f;
    Manoeuvre way;
    for (int i = 0; i <= Steps; ++i) {
        const float angle = Pi / 2 * static_cast<float>(i) / Steps;
        // Starts on the lane 4.5 metres before the place and ends at {4.5, 0}, heading straight at
        // it. The rest of the way to `aside` is a straight line.
        way.In.push_back({Radius * (1 - std::cos(angle)), Radius * (std::sin(angle) - 1)});
    }
    way.In.push_back({aside, 0});
    way.Out.assign(way.In.rbegin(), way.In.rend());
    // The car backs 2 metres past the start of the circle, to y = -6.5, so that it stands straight
    // on the lane before it drives on.
    way.Out.push_back({0, -Radius - 2});
    // Counted before the last point is added, as that stretch is driven forwards. `Out` has seven
    // points here, which makes six stretches in reverse.
    way.Reversing = static_cast<int>(way.Out.size()) - 1;
    way.Out.push_back({0, 0});
    return way;
}

// Of the lane, in which nobody comes back onto it. Behind places across the road, people come round the row there. Before lanes
// merge, a car needs to see those beside it.
float LastMetres(const Path& lane, bool across) {
    constexpr float BeforeMerging = 15;
    const TrafficNode* end = lane.connectedTrafficNode.Get();
    const TrafficNode* next = end ? EndOfStreet(*end) : nullptr;
    // A lane that ends at no node, or whose next node has no fewer lanes, keeps 6 metres free
    // behind places across the road and 2 behind parallel ones.
    return next && next->laneCount < end->laneCount ? BeforeMerging : across ? 6 : 2;
}

// The straight part of a line that a point lies beside: metres to where it begins and ends.
std::pair<float, float> StraightPart(std::span<const Vec3> line, const Vec3& point) {
    constexpr float Straight = 0.9998f;  // the cosine of a degree
    const auto along = [&](int stretch) { return Normalized(line[stretch + 1] - line[stretch]); };
    // `first` counts stretches and `last` points, so at the start they are the two ends of the
    // stretch nearest to the point. Neighbouring stretches alone are compared, so a long bend in
    // tiny turns counts as straight.
    int first = PathHelper::NearestStretch(line, point), last = first + 1;
    while (first > 0 && Dot(along(first), along(first - 1)) > Straight) --first;
    while (last + 1 < std::ssize(line) && Dot(along(last), along(last - 1)) > Straight) ++last;
    return {PathHelper::MetresAlong(line, line[first]), PathHelper::MetresAlong(line, line[last])};
}

}  // namespace

// Drafts a row whose first place lies as near to the point as the lane's ends, its bends and other
// rows allow. It settles the spot in metres along the lane, then writes the settings, and last
// shapes the templates that depend on them.
void ParkingLineBuilder::DraftBeside(Path& lane, const Vec3& point, ParkingStyle style) {
    constexpr float Aisle = 3.5f;  // metres in which a car turns before a place across the road
    constexpr float KerbToWalkway = 2.6f, KerbToDoor = 1.4f;
    const std::vector<Vec3> road = lane.WaypointPositions();
    // Leaves before anything of the current draft has changed.
    if (road.size() < 2 || !lane.sourceTrafficNode || lane.IsExternal()) return;

    // A preset is shared, and where a line lies is the line's own business.
    ParkingLineSettings& settings = tempParkingLineSettings = Settings();
    // This has to follow the copy above: with Temp set earlier, Settings() would have returned the
    // old temporary settings instead of the preset.
    parkingConfigType = ParkingConfigType::Temp;
    parkingConnectionSourceType = Source::Path;
    parkingSourcePath = lane;
    if (settings.trafficGroupMask == TrafficGroupMask()) settings.trafficGroupMask = TrafficGroupMask::OfCars();
    if (settings.nodeCustomAchieveDistance == 0) settings.nodeCustomAchieveDistance = 1;  // it is off the lane when it arrives

    const bool across = style == ParkingStyle::Across;
    // Half of what a place takes up at right angles to the road: its length when it lies across,
    // its width when it is parallel.
    const float halfDepth = (across ? settings.placeSize.z : settings.placeSize.x) / 2;
    // From the lane's middle to the middle of the place. For a lane 3 metres wide and a place of
    // 2.5 by 5, that is 1.5 + 0.15 + 1.25 = 2.9 when parallel and 1.5 + 3.5 + 2.5 = 7.5 across.
    const float aside = lane.sourceTrafficNode->laneWidth / 2 + (across ? Aisle : 0.15f) + halfDepth;
    const Manoeuvre way = across ? AcrossManoeuvre(aside) : ParallelManoeuvre(aside);
    // The rearmost point of both manoeuvres, a negative number: -10 for parallel places, and -6.5
    // across the road, where backing out reaches further than driving in.
    const float behind = std::min(way.In.front().y, std::ranges::min(way.Out, {}, [](Vec2 point) { return point.y; }).y);
    // The range for the first place, such that both manoeuvres stay on the lane. For parallel
    // places on a lane of 60 metres with the usual 2 at its end, it runs from 11 to 48.5.
    const float first = 1 - behind, last = lane.GetPathLength() - way.Out.back().y - LastMetres(lane, across);
    // Who parks leaves a straight lane, or he would cut the bend before it. The place may come to lie behind the next bend.
    const auto straightOn = [&](float metres) {
        constexpr float ClosesUp = 13;  // metres behind a bend in which a lane still comes back to its street's middle
        for (float next = 0; metres < last; metres = next) {
            const auto [start, end] = StraightPart(road, PathHelper::PointAlong(road, metres));
            // Leaves room for the manoeuvre after the bend: on a straight part from 40 to 80 with
            // `behind` at -10, the place comes to 50 at the earliest. A part from 40 to 50 is too
            // short and is passed over, which gives 60.
            next = (end - start < ClosesUp ? end : start) - behind;
            // The place already lies far enough behind the bend. Going on only for real progress
            // also makes the loop end.
            if (next < metres + 0.01f) break;
        }
        return metres;
    };
    float wanted = straightOn(std::max(first, PathHelper::MetresAlong(road, point)));
    // What one place takes up along the road, in contrast to halfDepth.
    const float step = (across ? settings.placeSize.x : settings.placeSize.z) + settings.parkingPlaceSpacingOffset;
    while (const auto free = FindRoomAfterOthers(lane, wanted, step, /*own=*/nullptr)) wanted = straightOn(*free);
    // On a short lane `first` can exceed `last`, and then `first` wins. CountPlacesBesideLane
    // decides later how many places really fit.
    const Vec3 foot = PathHelper::PointAlong(road, std::max(first, std::min(last, wanted)));
    // At least 1, so there is a point before it for the direction.
    const int next = PathHelper::NearestStretch(road, foot) + 1;
    const Vec3 along = Normalized(road[next] - road[next - 1]), right = Normalized(Cross(Up, along));
    const Quat toLocal = Conjugate(Owner().Rotation());
    settings.lineStartPointLocal = Owner().ToLocal(foot + right * aside);
    settings.lineDirection = toLocal * along;
    settings.nodeDirection = toLocal * (across ? right : along);
    // The place looks away from the walkway when across, and against the traffic when parallel, so
    // its Right then points to the road. As the offset is subtracted, both cases end up on the far
    // side of the place.
    settings.parkingNodeOffset = (across ? Forward : Right) * (halfDepth + KerbToDoor);
    settings.parkingEnterNodeOffset = (across ? Forward : Right) * (halfDepth + KerbToWalkway);
    // The start point must be stored by now, because the templates are laid to it.
    if (!CreateTempParkingPaths(ParkingWay::Enter) || !CreateTempParkingPaths(ParkingWay::Exit)) return;

    const auto place = [&](Vec2 at) { return foot + right * at.x + along * at.y; };
    // Until it swings in, a car keeps to the lane.
    Vec3 swingsIn = place(way.In[0]);
    // LaneBefore may move swingsIn further along, so the point is added to the way only after this
    // call.
    std::vector<Vec3> in = LaneBefore(road, swingsIn, place(way.In[1])), out;
    // These points lie on the lane and are the same for all places. GetPathPoint does not shift
    // them along the row.
    settings.nodeCloneCount = static_cast<int>(in.size());
    // Each way out gets back onto the lane at a point of its own, so none of its nodes are shared.
    settings.nodeSkipLastCount = 0;
    in.push_back(swingsIn);
    // The first point is swingsIn, which is in the list already.
    std::ranges::transform(way.In | std::views::drop(1), std::back_inserter(in), place);
    std::ranges::transform(way.Out, std::back_inserter(out), place);
    Shape(ParkingWay::Enter, in);
    Shape(ParkingWay::Exit, out);
    TakeSpeedOfLane(*Template(ParkingWay::Enter), lane, settings.nodeCloneCount);
    // After the shape is set, since the flags belong to its waypoints. A flag holds for the
    // stretch that begins at its waypoint.
    for (int i = 0; i < way.Reversing; ++i) Template(ParkingWay::Exit)->wayPoints[i]->backwardDirection = true;
}

// Counts from the first place and stops at the first that does not fit, so a row has no gaps.
// Without a source path or a way out there is nothing to measure, and the full count is returned.
int ParkingLineBuilder::CountPlacesBesideLane() {
    const int count = Settings().placeCount;
    const Path* exit = Template(ParkingWay::Exit);
    if (parkingConnectionSourceType != Source::Path || !parkingSourcePath || !exit) return count;
    const std::vector<Vec3> road = parkingSourcePath->WaypointPositions();
    if (road.size() < 2) return count;
    constexpr float MostDrift = 1;  // metres that the row, which is straight, leaves a lane that bends
    // Nothing stores the style, so it is read from the directions: at right angles their product
    // is 0, for parallel places it is 1.
    const bool across = std::abs(Dot(Settings().lineDirection, Settings().nodeDirection)) < 0.5f;
    // The centimetre keeps rounding from turning away a place that lies exactly at the limit.
    const float last = parkingSourcePath->GetPathLength() - LastMetres(*parkingSourcePath, across) + 0.01f;
    const auto endOf = [&](int place) {
        return GetPathPoint(ParkingWay::Exit, place, static_cast<int>(exit->nodes.size()) - 1);
    };
    const auto aside = [&](int place) {
        return Distance(endOf(place), PathHelper::PointAlong(road, PathHelper::MetresAlong(road, endOf(place))));
    };
    for (int place = 0; place < count; ++place) {
        // The limit applies to the end of the way out, not to the place. If that end is at 39.5
        // for the first place and `last` is 58.01, a step of 6 gives 45.5, 51.5, 57.5 and 63.5, so
        // four places fit.
        if (PathHelper::MetresAlong(road, endOf(place)) > last || std::abs(aside(place) - aside(0)) > MostDrift) return place;
        const float metres = PathHelper::MetresAlong(road, GetPlacePosition(place));
        if (FindRoomAfterOthers(*parkingSourcePath, metres, Settings().Step(), /*own=*/nullptr)) return place;
    }
    return count;
}

// Nothing means the spot is free. Otherwise the result is the nearest spot behind the place that
// is in the way, which may itself be taken, so the caller has to ask again. Rows along other lanes
// are not looked at.
std::optional<float> ParkingLineBuilder::FindRoomAfterOthers(const Path& lane, float metres, float step,
                                                             const ParkingLineData* own) const {
    constexpr float Rounding = 0.05f;
    const std::vector<Vec3> road = lane.WaypointPositions();
    for (const ParkingLineData& line : lineDatas) {
        if (&line == own || line.SourceType != Source::Path || line.SourcePath != &lane) continue;
        // Half a place of each row: steps of 6 and 3 need 4.5 metres between the middles.
        const float room = (step + line.ParkingLineSettings.Step()) / 2;
        for (const Ref<TrafficNode>& place : line.LineData) {
            if (!place) continue;
            const float taken = PathHelper::MetresAlong(road, place->Owner().Position());
            // A place at exactly this distance is no conflict, or the returned spot would be
            // refused the next time. Each answer lies more than 5 centimetres further on, so
            // asking repeatedly comes to an end.
            if (std::abs(metres - taken) < room - Rounding) return taken + room;
        }
    }
    return std::nullopt;
}

const TrafficNode* ParkingLineBuilder::FindPlaceInOtherRow() const {
    constexpr float Squeeze = 2;  // metres: who dragged two rows that much closer may have meant it
    for (const ParkingLineData& line : lineDatas) {
        if (line.SourceType != Source::Path || !line.SourcePath) continue;
        const std::vector<Vec3> road = line.SourcePath->WaypointPositions();
        for (const Ref<TrafficNode>& place : line.LineData) {
            if (!place) continue;
            const float metres = PathHelper::MetresAlong(road, place->Owner().Position());
            // The room is the mean of both steps, so it shrinks by half of this: two rows with
            // steps of 6 conflict below about 5 metres instead of 6.
            const float step = line.ParkingLineSettings.Step() - Squeeze;
            // Without its own row left out, a place would find itself in the way.
            if (FindRoomAfterOthers(*line.SourcePath, metres, step, &line)) return place.Get();
        }
    }
    return nullptr;
}

// Hand offsets.

std::vector<TempParkingPathOffsetData>& ParkingLineBuilder::OffsetsOf(ParkingWay way) {
    return way == ParkingWay::Enter ? enterPathOffsets : exitPathOffsets;
}

// The first places keep their offsets, those beyond the new count lose theirs, and added ones
// start without.
void ParkingLineBuilder::PlaceCountChanged() {
    for (const ParkingWay way : Ways) OffsetsOf(way).resize(Settings().placeCount);
}

// The template must exist. The point is the template's node, moved along the line unless it is
// shared, plus what was dragged by hand.
Vec3 ParkingLineBuilder::GetPathPoint(ParkingWay way, int place, int node) {
    const Path& path = *Template(way);
    const int count = static_cast<int>(path.nodes.size());
    // The end at the place is kept out of the shared nodes, whatever the setting says, or all
    // places would lie on top of each other. With a clone count of 3, nodes 0 to 2 of the way in
    // stay put.
    const bool isShared = way == ParkingWay::Enter ? node < std::min(Settings().nodeCloneCount, count - 1)
                                                   : count - 1 - node < std::min(Settings().nodeSkipLastCount, count - 1);
    return path.nodes[node]->Position() + (isShared ? Zero : GetLineOffset(place)) + GetHandleOffset(way, place, node);
}

// The lists are only as long as the last node that was dragged, so a missing entry means no
// offset.
Vec3 ParkingLineBuilder::GetHandleOffset(ParkingWay way, int place, int node) const {
    const auto& places = way == ParkingWay::Enter ? enterPathOffsets : exitPathOffsets;
    const bool exists = place < std::ssize(places) && node < std::ssize(places[place].Offsets);
    return exists ? Owner().Rotation() * places[place].Offsets[node] : Zero;
}

void ParkingLineBuilder::SetHandleOffset(ParkingWay way, int place, int node, const Vec3& offset) {
    // Makes sure that there is an entry for each place. A place beyond the count still makes at()
    // throw.
    PlaceCountChanged();
    std::vector<Vec3>& offsets = OffsetsOf(way).at(place).Offsets;
    if (node >= std::ssize(offsets)) offsets.resize(node + 1, Zero);
    // Stored in the owner's directions, so that the offset turns with the road.
    offsets[node] = Conjugate(Owner().Rotation()) * offset;
}

// This also drops the turn of each place, which is kept in the entries of the way in.
void ParkingLineBuilder::ResetOffsets(ParkingWay way) {
    for (TempParkingPathOffsetData& place : OffsetsOf(way)) place = {};
}

// Call it for a node added to a template, so that offsets stay with their nodes. Paths that are
// not templates are ignored.
void ParkingLineBuilder::ParkingAddPathNode(const Path& path, int index) {
    for (const ParkingWay way : Ways) {
        if (&path != Template(way)) continue;
        // The nodes from the index on move up by one, and so do their offsets. A shorter list
        // needs no entry, since what is missing counts as zero.
        for (auto& [offsets, turn] : OffsetsOf(way))
            if (index < std::ssize(offsets)) offsets.insert(offsets.begin() + index, Zero);
        // A node put in among the shared ones is shared too. Otherwise the last of them would
        // begin to move with the places.
        if (way == ParkingWay::Enter && index < Settings().nodeCloneCount) ++Settings().nodeCloneCount;
    }
}

// The reverse of ParkingAddPathNode: the offset goes with its node, and the shared part shrinks if
// the node lay in it.
void ParkingLineBuilder::ParkingRemovePathNode(const Path& path, int index) {
    for (const ParkingWay way : Ways) {
        if (&path != Template(way)) continue;
        for (auto& [offsets, turn] : OffsetsOf(way))
            if (index < std::ssize(offsets)) offsets.erase(offsets.begin() + index);
        if (way == ParkingWay::Enter && index < Settings().nodeCloneCount) --Settings().nodeCloneCount;
    }
}

}  // namespace city
