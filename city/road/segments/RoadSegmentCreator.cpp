/*
 * Builds a road segment out of traffic nodes, lanes, crosswalks, lights and paths, as its type and
 * settings ask. Create tears the segment down and builds it anew, carrying over what the user had
 * set on arms and ways, while Recalculate applies changed settings to the nodes that exist. A node
 * is known both by its position in createdTrafficNodes, which shifts when another is removed, and
 * by its local index, which stays and by which flags are stored. Mixing up the two gives a node
 * the settings of another.
 */
#include "city/road/RoadSegmentCreator.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PositionHelper.h"
#include "city/road/SnapUtils.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

using Kind = RoadSegmentType;

// Drops control characters, characters that file systems reserve, and leading dots, so the result
// stays within one folder and is not hidden. "../Main: 1" becomes "Main 1". A name of which
// nothing remains becomes "RoadSegment".
std::string RoadSegmentCreator::FileNameOf(std::string_view name) {
    std::string result;
    for (const char c : name) {
        // The cast matters for letters beyond ASCII: their bytes are negative where char is signed
        // and would count as control characters.
        const bool unsafe =
            static_cast<unsigned char>(c) < ' ' || std::string_view("/\\:*?\"<>|").find(c) != std::string_view::npos;
        if (!unsafe && !(c == '.' && result.empty())) result += c;
    }
    return result.empty() ? "RoadSegment" : result;
}

// Reading can lengthen the list: entries up to the index are filled with the first flag, or with
// true if there is none. From [false], index 3 gives four times false. The index must not be
// negative.
bool RoadSegmentCreator::FlagAt(std::vector<bool>& flags, int index) {
    const bool fill = flags.empty() || flags[0];
    if (index >= static_cast<int>(flags.size())) flags.resize(index + 1, fill);
    return flags[index];
}

// A negative index sets the flag for all existing nodes, each by its local index, which for that
// reason must never be negative itself.
void RoadSegmentCreator::SetFlag(std::vector<bool>& flags, int index, bool value) {
    if (index >= 0) {
        // Called for its growth alone. Setting index 2 to false in [true] gives [true, true,
        // false]: the gap takes the first flag, not the new value.
        FlagAt(flags, index);
        flags[index] = value;
        return;
    }
    for (const auto& node : createdTrafficNodes) {
        if (node) SetFlag(flags, node->tempCreatorLocalIndex, value);
    }
}

void RoadSegmentCreator::DestroyChildren(SceneObject* parent) {
    if (parent) DestroyChildrenNow(*parent);
}

// A crossroad has either the smallest or the largest number of directions; a directionCount in
// between counts as the smallest. The other types are built from two.
int RoadSegmentCreator::GetDirectionCount() const {
    if (!IsCrossRoad()) return 2;
    return directionCount < MaxCrossRoadDirectionCount ? MinCrossRoadDirectionCount : MaxCrossRoadDirectionCount;
}

int RoadSegmentCreator::CreateTrafficNodeCount() const {
    return IsCustom(/*includeStraight=*/true) ? static_cast<int>(createdTrafficNodes.size()) : GetDirectionCount();
}

bool RoadSegmentCreator::IsCrossRoad() const {
    return roadSegmentType == Kind::DefaultCrossRoad || roadSegmentType == Kind::MergeCrossRoad ||
           roadSegmentType == Kind::MergeCrossRoadToOneWayRoad;
}

bool RoadSegmentCreator::IsStraightRoad() const {
    return roadSegmentType == Kind::StraightRoad || roadSegmentType == Kind::MergeStraightRoad ||
           roadSegmentType == Kind::OneWayStraight || roadSegmentType == Kind::CustomStraightRoad;
}

bool RoadSegmentCreator::IsTurnRoad() const { return roadSegmentType == Kind::TurnRoad || roadSegmentType == Kind::OneWayTurn; }

bool RoadSegmentCreator::IsCustom(bool includeStraight) const {
    return roadSegmentType == Kind::CustomSegment || (includeStraight && roadSegmentType == Kind::CustomStraightRoad);
}

// Tells whether a node belongs to the smaller road. In merging crossroads these are the side arms
// 1 and 3, in a merging straight road the end with index 0. In a custom segment it follows from
// the nodes themselves: with 3, 3 and 1 lanes only the last one is a sub lane node, and with equal
// counts there is none.
bool RoadSegmentCreator::IsSubLane(int index) const {
    switch (roadSegmentType) {
        case Kind::MergeCrossRoad:
        case Kind::MergeCrossRoadToOneWayRoad:
            return index % 2 != 0;
        case Kind::MergeStraightRoad:
            return index == 0;
        case Kind::CustomSegment: {
            const TrafficNode* node = FindNode(index);
            return node && std::ranges::any_of(createdTrafficNodes, [&](const Ref<TrafficNode>& other) {
                       return other && other->laneCount > node->laneCount;
                   });
        }
        default:
            return false;
    }
}

bool RoadSegmentCreator::IsOneWayRoad(int index) const {
    return roadSegmentType == Kind::OneWayStraight || roadSegmentType == Kind::OneWayTurn ||
           (roadSegmentType == Kind::MergeCrossRoadToOneWayRoad && index % 2 != 0) ||
           (roadSegmentType == Kind::CustomStraightRoad && drawnStreet.oneWay);
}

// Asks the list filled at creation, not the present type or lane counts, so the answer can differ
// from IsSubLane once lanes have been changed.
bool RoadSegmentCreator::IsSubLaneTrafficNode(const TrafficNode& node) const {
    const auto end = createdSubLaneTrafficNodes.end();
    return std::find(createdSubLaneTrafficNodes.begin(), end, &node) != end;
}

bool RoadSegmentCreator::HasLights() const { return IsCrossRoad() || roadSegmentType == Kind::CustomSegment; }

int RoadSegmentCreator::GetNodeIndex(const TrafficNode& node) const {
    const auto found = std::find(createdTrafficNodes.begin(), createdTrafficNodes.end(), &node);
    return found == createdTrafficNodes.end() ? -1 : static_cast<int>(found - createdTrafficNodes.begin());
}

// Turns a position into a local index. If nodes had the local indexes 0, 1 and 2 and the middle
// one was removed, position 1 now gives 2.
int RoadSegmentCreator::GetInternalIndex(int position) const {
    const TrafficNode* node = TryToGetNode(position);
    return node ? node->tempCreatorLocalIndex : -1;
}

TrafficNode* RoadSegmentCreator::TryToGetNode(int position) const {
    return position >= 0 && position < static_cast<int>(createdTrafficNodes.size()) ? createdTrafficNodes[position].Get()
                                                                                    : nullptr;
}

TrafficNode* RoadSegmentCreator::FindNode(int index) const {
    for (const auto& node : createdTrafficNodes) {
        if (node && node->tempCreatorLocalIndex == index) return node.Get();
    }
    return nullptr;
}

int RoadSegmentCreator::GetLaneCount(int index) const { return IsSubLane(index) ? subLaneCount : laneCount; }

// Not const, since FlagAt may extend the list.
bool RoadSegmentCreator::GetEnterFlagOfOneWay(int index) { return FlagAt(isEnterOfOneWay, index); }

void RoadSegmentCreator::SetEnterFlagOfOneWay(int index, bool value) { SetFlag(isEnterOfOneWay, index, value); }

// Only the part shared with the config is overwritten. Lane width and crosswalk offset are kept
// under other names and are copied one by one. Existing nodes do not change until Create or
// Recalculate runs.
void RoadSegmentCreator::InstallSettings(const RoadSegmentCreatorConfig& config) {
    static_cast<RoadSegmentSettings&>(*this) = config;
    customLaneWidth = config.laneWidth;
    crosswalks.customCrossWalkOffset = config.crossWalkOffset;
}

void RoadSegmentCreator::Create(RoadSegmentType segmentType) {
    roadSegmentType = segmentType;
    Create();
}

// Create and Recalculate call each other without going in circles: Create hands over only if there
// is a drawn path, and Recalculate hands back only if there is none.
void RoadSegmentCreator::Create() {
    if (drawnStreet.CustomPath()) return Recalculate();  // what was drawn stays
    // Nodes are placed along the world's axes, then the segment turns with them.
    const Quat rotation = Owner().Rotation();
    // The rotation comes back in the last line, so a return in between would leave the segment
    // unturned.
    Owner().SetRotation(Identity);

    // What the user has set must be read before Clear destroys its holders. It is kept by index
    // and not by reference, because the nodes made below are different objects.
    std::vector<std::pair<int, TrafficNode::KeptRole>> roles;  // by the arm's local index
    for (TrafficNode* arm : Arms()) roles.emplace_back(arm->tempCreatorLocalIndex, arm->Role());
    const std::vector<WayRules> rules = RulesOfWays();
    const std::vector<SegmentLights::ArrowPlace> arrows = lights.TakeArrows();
    Clear();
    InitializeCrossroad();  // crosswalks ask whether it has lights
    // Crossroads and turns: one direction after the other; straights: the opposite one.
    const int step = IsStraightRoad() || roadSegmentType == Kind::CustomSegment ? 2 : 1;
    // Straight roads get the indexes 0 and 2, turns 0 and 1, and crossroads count up from 0.
    // Without a template the first attempt fails and ends the loop.
    for (int i = 0; i < GetDirectionCount(); ++i) {
        if (!CreateTrafficNode(i * step % 4, -1)) break;
    }
    for (const auto& [index, role] : roles) {
        // If the new shape has fewer arms, the roles of those that are gone are dropped.
        if (TrafficNode* arm = FindNode(index)) arm->Role() = role;
    }
    const bool isDrawn = roadSegmentType == Kind::CustomStraightRoad;
    if (IsCrossRoad() || IsTurnRoad()) SpreadArms();
    // A drawn street gets its paths from GenerateCustomTempPath instead, after the crosswalks have
    // been updated.
    if (!isDrawn) CreateAutoPaths(/*autoIndex=*/true);
    GiveRules(rules);
    crosswalks.UpdateCrosswalk();
    if (isDrawn) drawnStreet.GenerateCustomTempPath();
    // The first call handed over an empty list. Only now does the crossroad learn of the new
    // nodes, which it needs before arrows and lights are given.
    InitializeCrossroad();
    lights.GiveArrows(arrows);
    lights.TryToAddLights();

    Owner().SetRotation(rotation);
}

// Keeps the nodes where they are and renews their lanes, crosswalks and lights. A segment that is
// neither custom nor drawn is built anew instead. A drawn street must have both of its end nodes,
// as they are dereferenced without a test.
void RoadSegmentCreator::Recalculate() {
    if (roadSegmentType == Kind::CustomSegment) ConvertToCustom();
    else if (!drawnStreet.CustomPath()) return Create();
    // An end where no lane begins any more loses its lanes at once.
    const LaneRules rules =
        drawnStreet.CustomPath() ? LaneRules(*TryToGetNode(0), *TryToGetNode(1)).ForLanes(laneCount) : LaneRules();
    // The rules of a drawn street's lanes have been read above, before this loop changes the lane
    // counts, and are given back once its path is recalculated. Nodes of parking lines are left
    // out, so the segment's lane settings do not replace theirs.
    for (const auto& node : createdTrafficNodes) {
        if (node && !IsParkingPlace(*node))
            SetTrafficNodeSettings(node->tempCreatorLocalIndex, *node, /*changePositionAndRotation=*/false);
    }
    crosswalks.UpdateCrosswalk();
    if (!drawnStreet.CustomPath()) return lights.TryToAddLights();
    drawnStreet.RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
    rules.GiveTo({TryToGetNode(0), TryToGetNode(1)});
}

// Everything that refers to the nodes goes along with them: parking lines, paths, lights and
// corner nodes, then both node lists and the crossroad's own list. Whoever adds another list of
// nodes has to empty it here too.
void RoadSegmentCreator::Clear() {
    if (auto* parking = Owner().Get<ParkingLineBuilder>()) {
        parking->DiscardDraft();
        parking->ClearParkingLine(-1);
    }
    DestroyTempPath(-1);
    drawnStreet.customRoadSegmentCreated = false;
    crosswalks.ClearCornerNodes();
    lights.ClearLights();
    DestroyChildren(trafficNodeParent.Get());
    DestroyChildren(crosswalks.cornerNodes.Get());
    createdTrafficNodes.clear();
    createdSubLaneTrafficNodes.clear();
    if (TrafficLightCrossroad* crossroad = FindCrossroad()) {
        crossroad->ClearHandlers();
        crossroad->Initialize({});
    }
}

// Nodes keep their own lanes from here on, because customTrafficNodeSettings makes
// SetTrafficNodeSettings leave them alone. A segment that is already custom and was not drawn
// returns at once, so its temporary paths stay.
void RoadSegmentCreator::ConvertToCustom() {
    if (roadSegmentType == Kind::CustomSegment && !drawnStreet.customRoadSegmentCreated) return;
    DestroyTempPath(-1);
    drawnStreet.customRoadSegmentCreated = false;
    roadSegmentType = Kind::CustomSegment;
    customTrafficNodeSettings = true;
}

// The crossroad is remembered after the first find. While there is none, each call looks again, so
// one added later is still noticed.
TrafficLightCrossroad* RoadSegmentCreator::FindCrossroad() {
    if (!trafficLightCrossroad) trafficLightCrossroad = Owner().Get<TrafficLightCrossroad>();
    return trafficLightCrossroad.Get();
}

void RoadSegmentCreator::InitializeCrossroad() {
    TrafficLightCrossroad* crossroad = FindCrossroad();
    if (!crossroad) {
        Log::Warning("RoadSegmentCreator. '{}' has no crossroad", PathInScene(*this));
        return;
    }
    // On a roundabout the crossroad stays without lights even if its type would have them.
    crossroad->hasLights = HasLights() && !isOnRoundabout;
    crossroad->Initialize(createdTrafficNodes);
}

// Gives the lowest free index, so gaps are filled first: with 0, 1 and 3 in use the result is 2.
int RoadSegmentCreator::GetEmptyIndex() const {
    int index = 0;
    while (FindNode(index)) ++index;
    return index;
}

// The common start of new nodes. It appends the copy to createdTrafficNodes, so its position is
// the last one whatever its local index is. Without a config or template it logs an error and
// returns null, which callers must check.
TrafficNode* RoadSegmentCreator::CopyNodeTemplate(int index) {
    const TrafficNode* prefab = roadSegmentCreatorConfig ? roadSegmentCreatorConfig->trafficNodePrefab.Get() : nullptr;
    if (!prefab) {
        Log::Error("RoadSegmentCreator. '{}' has no traffic node template", PathInScene(*this));
        return nullptr;
    }
    TrafficNode& node = GetStage().Copy(*prefab, trafficNodeParent ? trafficNodeParent.Get() : &Owner());
    node.tempCreatorLocalIndex = index;
    createdTrafficNodes.push_back(node);
    UpdateNames();
    return &node;
}

TrafficNode* RoadSegmentCreator::CreateTrafficNode(int index, int side) {
    TrafficNode* node = CopyNodeTemplate(index);
    if (!node) return nullptr;
    // Has to come before the node's settings, which look in this list to choose the lane width.
    if (IsSubLane(index)) createdSubLaneTrafficNodes.push_back(node);
    // The handler first: the crosswalk obeys the handlers of the other roads.
    lights.SetLightSettings(index, side, *node);
    SetTrafficNodeSettings(index, *node, /*changePositionAndRotation=*/true);
    return node;
}

// Makes a node without a crosswalk. Position, lanes and paths are left to the caller, since
// SetTrafficNodeSettings is not called.
TrafficNode* RoadSegmentCreator::CreateSimpleNode() {
    TrafficNode* node = CopyNodeTemplate(GetEmptyIndex());
    if (!node) return nullptr;
    node->hasCrosswalk = false;
    // The node lets go of the crosswalk before it is destroyed. The pedestrian nodes go first,
    // because their references are read from the crosswalk.
    if (TrafficNodeCrosswalk* crosswalk = std::exchange(node->trafficNodeCrosswalk, nullptr).Get()) {
        for (const auto& end : {crosswalk->pedestrianNode1, crosswalk->pedestrianNode2})
            if (end) DestroyNow(&end->Owner());
        DestroyNow(crosswalk);
    }
    node->trafficLightCrossroad = FindCrossroad();
    if (trafficLightCrossroad) trafficLightCrossroad->AddNode(node);
    return node;
}

// The reference is dead after this call. The steps before the final destruction untie the node
// from paths, pavements, parking, crossroad and lights, several of which need it alive.
void RoadSegmentCreator::DestroyNode(TrafficNode& node) {
    // The whole stage is searched, as streets from other segments may end at this node. They are
    // removed together with the paths that leave it.
    for (TrafficNode* other : GetStage().FindAll<TrafficNode>()) {
        std::vector<Ref<Path>> lost;
        const auto collect = [&](Path& path) {
            if (other == &node || path.connectedTrafficNode == &node) lost.push_back(&path);
        };
        TrafficNodeExtension::IterateAllPaths(*other, collect, /*includeExternal=*/true);
        // Paths are collected first and removed afterwards, because removal changes the lanes that
        // the walk goes through.
        for (const Ref<Path>& path : lost) {
            // The arrow is looked up by its path, so it has to go while the path still exists.
            if (path && path->HasCustomLight()) lights.RemoveArrow(*path);
            if (path) PathHelper::RemovePath(*path);
        }
    }
    for (PedestrianNode* end : node.Owner().GetAllInChildren<PedestrianNode>(/*includeInactive=*/true)) end->Disconnect();
    if (node.trafficNodeCrosswalk) node.trafficNodeCrosswalk->ClearPavement();
    if (auto* parking = Owner().Get<ParkingLineBuilder>()) parking->TryToRemoveNodeFromParkingLine(node);
    if (TrafficLightCrossroad* crossroad = FindCrossroad()) crossroad->RemoveNode(&node, /*includeRemoveFromAllNodes=*/true);
    // Must stay above the removal from createdTrafficNodes: after it GetNodeIndex would return -1
    // and the node's lights would not be found.
    lights.ForgetLightsOf(GetNodeIndex(node));
    CollectionExtension::TryToRemove(createdTrafficNodes, &node);
    CollectionExtension::TryToRemove(createdSubLaneTrafficNodes, &node);
    DestroyNow(&node.Owner());
    UpdateNames();
}

// Adds the builder if there is none. IsParkingPlace and HasParkingPlaces only look for it, so that
// a mere question does not change the segment.
ParkingLineBuilder& RoadSegmentCreator::Parking() {
    ParkingLineBuilder* parking = Owner().Get<ParkingLineBuilder>();
    return parking ? *parking : Owner().Add<ParkingLineBuilder>();
}

bool RoadSegmentCreator::IsParkingPlace(const TrafficNode& node) const {
    const ParkingLineBuilder* parking = Owner().Get<ParkingLineBuilder>();
    return parking && parking->FindLine(node) >= 0;
}

bool RoadSegmentCreator::HasParkingPlaces() const {
    const ParkingLineBuilder* parking = Owner().Get<ParkingLineBuilder>();
    return parking && !parking->lineDatas.empty();
}

void RoadSegmentCreator::SetTrafficNodeSettings(int index, TrafficNode& node, bool changePositionAndRotation) {
    if (changePositionAndRotation) SetNodePositionAndRotation(node, index);
    // Nodes of a custom segment keep lane count, width and direction when settings are merely
    // renewed. A node being placed still gets the segment's values as a start.
    const bool keepsItsLanes =
        roadSegmentType == Kind::CustomSegment && customTrafficNodeSettings && !changePositionAndRotation;
    if (!keepsItsLanes) {
        node.laneCount = GetLaneCount(index);
        node.laneWidth = customSubLaneWidth && IsSubLaneTrafficNode(node) ? subLaneWidth : customLaneWidth;
        TryToInitializeOneWaySettings(index, node);
        // Depends on isOneWay, which the line above has just set. Outside custom segments and
        // drawn streets there is no divider.
        node.dividerWidth = IsCustom(/*includeStraight=*/true) && !node.isOneWay ? dividerWidth : 0;
    }
    node.ClearEmptyLanes();
    crosswalks.InitializeTrafficNodeCrosswalk(node);
    node.Resize();
    if (TrafficNodeCrosswalk* crosswalk = node.trafficNodeCrosswalk.Get()) {
        // The switches are read by local index, so they outlast the node: one created later with
        // the same index takes them over.
        crosswalk->SwitchConnectionState(crosswalks.HasCrossWalkConnection(index));
        crosswalk->SwitchEnabledState(crosswalks.GetPedestrianNodeEnabledState(index));
    }
}

// Puts the arms around the centre, facing outward. With a crossroadWidth of 10 and no offsets,
// node 0 lies at z -10 with yaw 180, node 2 at z 10 with yaw 0 and node 3 at x 10 with yaw 90.
// Node 1 lies opposite node 3. Only the side arms 1 and 3 move to the shorter or longer distance
// of sub lanes.
void RoadSegmentCreator::SetNodePositionAndRotation(TrafficNode& node, int index) const {
    SceneObject& object = node.Owner();
    const SceneObject& segment = Owner();
    const bool straight = IsStraightRoad();
    const float sideDistance = IsSubLane(index) ? subTrafficNodeDistanceFromCenter : crossroadWidth;
    float yaw = 0;
    switch (index) {
        case 0:
            object.SetPosition(segment.ToWorld({trafficNodeOffset1, 0, -crossroadWidth}) +
                               segment.Rotation() * Vec3(0, straight ? trafficNodeHeight1 : 0, 0));
            yaw = 180 + (IsTurnRoad() ? additionalLocalAngle1 : 0);
            break;
        case 1:
            object.SetPosition(segment.ToWorld({trafficNodeOffset2 - sideDistance, 0, 0}));
            // With an offset along x this arm may change sides, so its direction is taken from
            // where it really lies. The look rotation is in world space, and the yaw is then read
            // back in local space.
            object.SetRotation(LookRotation(object.Position() - segment.Position()));
            yaw = ToEuler(object.LocalRotation()).y + (IsTurnRoad() ? additionalLocalAngle2 : 0);
            break;
        case 2:
            object.SetPosition(segment.ToWorld({trafficNodeOffset2, 0, crossroadWidth}) +
                               segment.Rotation() * Vec3(0, straight ? trafficNodeHeight2 : 0, 0));
            break;
        case 3:
            object.SetPosition(segment.ToWorld({sideDistance, 0, 0}));
            yaw = 90;
            break;
        // Custom segments can have higher indexes. Such a node starts at the origin of its parent
        // and keeps the rotation of the template.
        default:
            object.SetLocalPosition(Zero);
            return;
    }
    object.SetLocalRotation(AngleAxis(yaw, Up));
}

// A two-way node leaves early and keeps its isEndOfOneWay as it was.
void RoadSegmentCreator::TryToInitializeOneWaySettings(int index, TrafficNode& node) {
    node.isOneWay = IsOneWayRoad(index);
    if (!node.isOneWay) return;
    // Only the side arms are one-way in a crossroad, and their flags are stored without gaps: arm
    // 1 reads flag 0 and arm 3 reads flag 1.
    if (GetDirectionCount() != 2) {
        if (index == 1) node.isEndOfOneWay = GetEnterFlagOfOneWay(0);
        if (index == 3) node.isEndOfOneWay = GetEnterFlagOfOneWay(1);
    } else {
        // The two ends always get opposite values, so that traffic enters at one and leaves at the
        // other. The far end has index 1 in a turn and index 2 in a straight road.
        if (index == 0) node.isEndOfOneWay = shouldRevertDirection;
        if (index == 1 || index == 2) node.isEndOfOneWay = !shouldRevertDirection;
    }
}

// Adds one node to the existing ones, with settings copied from another node, taken from the
// config or left as CreateTrafficNode gives them.
TrafficNode* RoadSegmentCreator::AddTrafficNode() {
    std::optional<TempNodeSettings> settings;
    const int last = static_cast<int>(createdTrafficNodes.size()) - 1;
    // The source is a position in the list. CopyLast needs at least two nodes; with a single one
    // the source is -1, no node is found and nothing is copied.
    const int source = newNodeSettingsType == NewNodeSettingsType::CopySelected            ? copySelectedIndex
                       : newNodeSettingsType == NewNodeSettingsType::CopyLast && last >= 1 ? last
                                                                                           : -1;
    if (const TrafficNode* node = TryToGetNode(source)) {
        // Pedestrian flags are stored by local index, so the position must not be used for them.
        settings = TempNodeSettings::Of(*node, crosswalks.GetPedestrianNodeEnabledState(node->tempCreatorLocalIndex));
    } else if (newNodeSettingsType == NewNodeSettingsType::Unique && roadSegmentCreatorConfig) {
        settings = roadSegmentCreatorConfig->newNodeSettings;
    }

    const int index = GetEmptyIndex();
    TrafficNode* node = CreateTrafficNode(index, -1);
    if (!node) return nullptr;
    if (TrafficLightCrossroad* crossroad = FindCrossroad()) crossroad->AddNode(node);
    if (settings) {
        // Overrides what CreateTrafficNode has just set. The flags are also stored under the new
        // index, or the next Recalculate would bring back the old state of the crosswalk.
        settings->InstallSettings(*node);
        SetEnterFlagOfOneWay(index, settings->IsEndOfOneWay);
        crosswalks.SetPedestrianEnabledState(index, settings->HasPedestrianNodes);
        crosswalks.SetCrosswalkEnabledState(index, settings->HasCrosswalk);
        node->Resize();
        if (TrafficNodeCrosswalk* crosswalk = node->trafficNodeCrosswalk.Get()) {
            crosswalk->SwitchConnectionState(settings->HasCrosswalk);
            crosswalk->SwitchEnabledState(settings->HasPedestrianNodes);
        }
    }
    return node;
}

// Names follow the position and start at 1, so the nodes behind a removed one are renamed. A null
// entry still uses up its number.
void RoadSegmentCreator::UpdateNames() {
    for (size_t i = 0; i < createdTrafficNodes.size(); ++i) {
        if (createdTrafficNodes[i]) createdTrafficNodes[i]->Owner().SetName(fmt::format("TrafficNode{}", i + 1));
    }
}

void RoadSegmentCreator::ClearNullNodes() {
    CollectionExtension::ClearNullObjects(createdTrafficNodes);
    if (TrafficLightCrossroad* crossroad = FindCrossroad()) {
        CollectionExtension::ClearNullObjects(crossroad->trafficNodes);
    }
}

void RoadSegmentCreator::Rotate(float angle) { Owner().SetLocalRotation(Owner().LocalRotation() * AngleAxis(angle, Up)); }

// The saved segment has no neighbours, and so no streets to them.
bool RoadSegmentCreator::SaveToPrefab() {
    // Works on a copy, so the segment in the scene keeps its streets. The copy is destroyed
    // whether or not saving succeeds.
    SceneObject& copy = GetStage().Copy(Owner(), Owner().Parent());
    for (TrafficNode* node : copy.GetAllInChildren<TrafficNode>(/*includeInactive=*/true)) node->ClearExternalPaths();
    for (PedestrianNode* node : copy.GetAllInChildren<PedestrianNode>(/*includeInactive=*/true)) {
        std::vector<PedestrianNode*> outside;
        node->IterateConnectedNodes([&](PedestrianNode& next) {
            // Links that lead out of the copy are gathered first and cut afterwards, so the list
            // of connections does not change during the walk.
            if (!next.Owner().IsBelow(copy)) outside.push_back(&next);
        });
        for (PedestrianNode* next : outside) node->RemoveConnection(next);
    }
    const bool isSaved = Assets::SaveTemplate(copy, PrefabPath());
    DestroyNow(&copy);
    return isSaved;
}

// Different names can lead to the same file: "A:1" and "A1" both give "A1", and the later save
// then uses the path of the earlier one.
std::string RoadSegmentCreator::PrefabPath() const { return CityEditorBookmarks::ROADS_PATH + FileNameOf(Name()); }

void RoadSegmentCreator::TryToSnapSegmentPosition() {
    const RoadSegmentCreatorConfig* config = roadSegmentCreatorConfig.Get();
    if (!config || !config->snapSegmentPosition) return;
    PositionHelper::RoundObjectPositionToTile(Owner(), config->addHalfOffset ? Int2(2, 2) : Int2(1, 1), config->customSnapSize);
}

void RoadSegmentCreator::SnapToSurface(SceneObject& object, float surfaceOffset, bool includeRotation,
                                       const SceneObject* customSnapObject) const {
    // Without a config there is no layer mask to obey, so each layer counts as ground.
    const uint32_t layers = roadSegmentCreatorConfig ? roadSegmentCreatorConfig->snapLayerMask : Layers::All;
    SnapUtils::SnapToSurface(object, layers, surfaceOffset, includeRotation, customSnapObject);
}

// Moves the segment to the mean height of its nodes while these stay where they are in the world.
// With the segment at 2 and nodes at 5 and 7, the mean is 6 and the rise 4: the segment goes to 6,
// and the local heights 3 and 5 become -1 and 1. This holds as long as the nodes' parent is
// neither tilted nor scaled.
void RoadSegmentCreator::SnapNodes() {
    float sum = 0;
    int count = 0;
    for (const auto& node : createdTrafficNodes) {
        if (!node) continue;
        sum += node->Owner().Position().y;
        ++count;
    }
    // Without nodes there is no mean, and the division below would be by zero.
    if (count == 0) return;
    const Vec3 position = Owner().Position();
    const float rise = sum / static_cast<float>(count) - position.y;
    Owner().SetPosition(position + Vec3(0, rise, 0));
    for (const auto& node : createdTrafficNodes) {
        if (node) node->Owner().SetLocalPosition(node->Owner().LocalPosition() - Vec3(0, rise, 0));
    }
}

}  // namespace city
