/*
 * Keeps the lanes of a traffic node and joins the node to the one that faces it on the next
 * segment. The right lanes are in lanes and the left ones in externalLanes, and a lane is known by
 * its index, so an empty lane in the middle keeps its place. ConnectSegments looks for the facing
 * node with rays, replaces the external paths by new ones and hands the old settings on to them.
 * autoPathIsCreated tells it that the present paths may stay, and lockPathAutoCreation keeps it
 * away from the node. Bake then computes lengths and ids and reports what is incomplete.
 */
#include "city/road/TrafficNode.h"

#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/road/UniqueIdUtils.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/render/DebugDraw.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

RECORD(LaneArray) {
    field("paths", &LaneArray::paths);
    field("UniqueID", &LaneArray::UniqueID).Hidden();
}

COMPONENT(TrafficNode) {
    field("trafficLightCrossroad", &TrafficNode::trafficLightCrossroad);
    field("trafficLightHandler", &TrafficNode::trafficLightHandler);
    field("trafficNodeCrosswalk", &TrafficNode::trafficNodeCrosswalk);
    field("pathPrefab", &TrafficNode::pathPrefab);
    field("pathParent", &TrafficNode::pathParent);
    field("lanes", &TrafficNode::lanes);
    field("externalLanes", &TrafficNode::externalLanes);
    field("laneCount", &TrafficNode::laneCount).Range(1, 20);
    field("laneWidth", &TrafficNode::laneWidth).Range(0.1, 100).Unit("m");
    field("dividerWidth", &TrafficNode::dividerWidth).Range(0, 1000).Unit("m");
    field("chanceToSpawn", &TrafficNode::chanceToSpawn).Range(0, 1);
    field("weight", &TrafficNode::weight).Range(0, 1);
    field("customAchieveDistance", &TrafficNode::customAchieveDistance)
        .Range(0, 1000)
        .Unit("m")
        .Help(
            "Distance at which a car has reached the node; 0: the usual one. From 7 m on, cars leave their lane and may touch");
    field("lightType", &TrafficNode::lightType);
    field("trafficNodeType", &TrafficNode::trafficNodeType);
    field("hasCrosswalk", &TrafficNode::hasCrosswalk);
    field("isOneWay", &TrafficNode::isOneWay);
    field("isEndOfOneWay", &TrafficNode::isEndOfOneWay).ShowIf("isOneWay");
    field("lockPathAutoCreation", &TrafficNode::lockPathAutoCreation);
    field("autoPathIsCreated", &TrafficNode::autoPathIsCreated).Hidden();
    field("goesWithStreet", &TrafficNode::goesWithStreet).Hidden();
    field("continuesStreet", &TrafficNode::continuesStreet).Hidden();
    field("hasLostStreet", &TrafficNode::hasLostStreet).Hidden();
    field("subNodeType", &TrafficNode::subNodeType).Hidden();
    field("tempCreatorLocalIndex", &TrafficNode::tempCreatorLocalIndex).Hidden();
}

// The width from the middle of the road to one side. Two lanes of 3.5 m each way with a divider of
// 1 m give 7.5; one way, the two lanes lie around the middle and give 3.5.
float TrafficNode::CalculatedRouteWidth() const {
    return isOneWay ? laneWidth * 0.5f * laneCount : laneWidth * laneCount + dividerWidth * 0.5f;
}

// 1 stands for the right side and -1 for the left; another number names no side. A handler on an
// inactive object counts as no light.
bool TrafficNode::HasLight(int laneDirection) const {
    const auto side = laneDirection == 1    ? TrafficNodeDirectionType::Right
                      : laneDirection == -1 ? TrafficNodeDirectionType::Left
                                            : TrafficNodeDirectionType{};
    const TrafficLightHandler* handler = trafficLightHandler.Get();
    return handler && HasAny(lightType, side) && handler->HasLight() && handler->Owner().IsActive();
}

std::string TrafficNode::CrossroadName() const { return trafficLightCrossroad ? trafficLightCrossroad->Name() : "NaN"; }

bool IsStop(const TrafficNode* node) { return node && node->trafficNodeType == TrafficNodeType::TrafficPublicStop; }

bool IsParkingPlace(const TrafficNode* node) {
    const auto* street = node ? node->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
    return street && street->IsParkingPlace(*node);
}

std::string TrafficNode::GetHeader() const { return fmt::format("TrafficNode {0}", PathInScene(*this)); }

// Lanes and their paths.

bool TrafficNode::LaneExist(int laneIndex, bool external) const {
    return laneIndex >= 0 && laneIndex < static_cast<int>(Lanes(external).size());
}

const LaneArray* TrafficNode::TryToGetLaneData(int laneIndex, bool external) const {
    return LaneExist(laneIndex, external) ? &Lanes(external)[laneIndex] : nullptr;
}

LaneArray* TrafficNode::TryToGetLaneData(int laneIndex, bool external) {
    return LaneExist(laneIndex, external) ? &Lanes(external)[laneIndex] : nullptr;
}

static int IndexOf(const LaneArray& lane, const Path& path) {
    const auto found = std::ranges::find(lane.paths, &path, &Ref<Path>::Get);
    return found == lane.paths.end() ? -1 : static_cast<int>(found - lane.paths.begin());
}

int TrafficNode::GetLaneIndexOfPath(const Path& path, bool external) const {
    const auto& side = Lanes(external);
    const auto lane = std::ranges::find_if(side, [&](const LaneArray& lane) { return IndexOf(lane, path) != -1; });
    return lane == side.end() ? -1 : static_cast<int>(lane - side.begin());
}

int TrafficNode::GetLaneIndexOfPathCheckAll(const Path& path) const {
    const int own = GetLaneIndexOfPath(path, /*external=*/false);
    return own != -1 ? own : GetLaneIndexOfPath(path, /*external=*/true);
}

// When the path is in no lane, the index is -1, which TryToGetLaneData answers with null.
int TrafficNode::GetLocalLaneIndexOfPath(const Path& path, bool external) const {
    const LaneArray* lane = TryToGetLaneData(GetLaneIndexOfPath(path, external), external);
    return lane ? IndexOf(*lane, path) : -1;
}

Path* TrafficNode::TryToGetPath(int sourceLaneIndex, int targetLaneIndex, const TrafficNode& targetNode, bool external) const {
    const LaneArray* lane = TryToGetLaneData(sourceLaneIndex, external);
    if (!lane) return nullptr;
    for (const Ref<Path>& path : lane->paths) {
        if (path && path->connectedTrafficNode == &targetNode && path->connectedLaneIndex == targetLaneIndex) {
            return path.Get();
        }
    }
    return nullptr;
}

// The iteration runs through the whole side, so this is the last path. It suits callers that ask
// whether there is a path or where the street leads.
Path* TrafficNode::GetAnyPath(bool external) const {
    Path* last = nullptr;
    TrafficNodeExtension::IteratePaths(*this, external, [&](Path& path) { last = &path; });
    return last;
}

bool TrafficNode::HasAtleastOneLane() const { return !lanes.empty() && !lanes[0].paths.empty() && lanes[0].paths[0]; }

// A node without right lanes is not meant here. Otherwise there must be as many lanes as the node
// should have, and a path in each.
bool TrafficNode::HasLaneWithoutWay() const {
    const auto isEmpty = [](const LaneArray& lane) { return lane.paths.empty(); };
    return !lanes.empty() && (std::ssize(lanes) < GetLaneCount(/*external=*/false) || std::ranges::any_of(lanes, isEmpty));
}

// True only when the path is new in that lane. For a path that is already there the flags and the
// parent are still set. A side that a one-way node doesn't have takes no paths.
bool TrafficNode::AddPath(Path& path, int laneIndex, bool reparent, bool external, bool lockAutoPath) {
    if (external ? !HasLeftLanes() : !HasRightLanes()) {
        Log::Error("Trying to add '{}' type path '{}' to an IsOneWay {} & IsEndOfOneWay {} TrafficNode '{}'",
                   external ? "ExternalLane" : "DefaultLane", path.Name(), isOneWay ? "True" : "False",
                   isEndOfOneWay ? "True" : "False", PathInScene(*this));
        return false;
    }
    if (laneIndex < 0) return false;

    auto& side = Lanes(external);
    // May leave gaps: lane 2 added to a side with one lane makes three, and lane 1 stays empty.
    if (laneIndex >= static_cast<int>(side.size())) side.resize(laneIndex + 1);
    // 0 makes GenerateIds give out new ids the next time the node is baked.
    for (LaneArray& lane : side) lane.UniqueID = 0;

    const bool isNew = IndexOf(side[laneIndex], path) == -1;
    if (isNew) side[laneIndex].paths.push_back(&path);
    if (external) {
        // ConnectSegments now takes the external path as laid and keeps it while it leads to its
        // place; with lockAutoPath it no longer touches the node at all.
        autoPathIsCreated = true;
        lockPathAutoCreation |= lockAutoPath;
    }
    if (reparent) path.Owner().SetParent(pathParent ? pathParent.Get() : &Owner());
    return isNew;
}

bool TrafficNode::TryToRemovePath(const Path& path) {
    bool removed = false;
    for (const bool external : {false, true}) {
        auto& side = Lanes(external);
        const int laneIndex = GetLaneIndexOfPath(path, external);
        if (laneIndex == -1) continue;
        auto& paths = side[laneIndex].paths;
        paths.erase(paths.begin() + IndexOf(side[laneIndex], path));
        removed = true;
        // Other lanes keep their index.
        if (paths.empty() && laneIndex + 1 == static_cast<int>(side.size())) side.pop_back();
        // Empty lanes may remain before the one just dropped. If lane 2 held the last path, lanes
        // 0 and 1 go here.
        if (!GetAnyPath(external)) side.clear();
    }
    return removed;
}

bool TrafficNode::DestroyPath(int sourceLaneIndex, int targetLaneIndex, const TrafficNode& targetNode, bool external) {
    Path* path = TryToGetPath(sourceLaneIndex, targetLaneIndex, targetNode, external);
    PathHelper::DestroyPath(path);
    return path != nullptr;
}

void TrafficNode::ClearPaths(std::vector<LaneArray>& lanes) {
    for (LaneArray& lane : lanes) {
        // The list is taken out of the lane first, so the loop runs over its own list whatever
        // happens to the lane while a path is destroyed.
        for (const Ref<Path>& path : std::exchange(lane.paths, {})) PathHelper::DestroyPath(path.Get());
    }
}

void TrafficNode::ClearExternalPaths() {
    ClearPaths(externalLanes);
    externalLanes.clear();
    if (trafficNodeCrosswalk) trafficNodeCrosswalk->ClearPavement();
}

// Takes out references to paths that no longer exist, then drops empty lanes from the end. Those
// in between stay, because the index of a lane is its place on the road.
void TrafficNode::ForgetLostPaths() {
    for (std::vector<LaneArray>* side : {&lanes, &externalLanes}) {
        for (LaneArray& lane : *side) CollectionExtension::ClearNullObjects(lane.paths);
        while (!side->empty() && side->back().paths.empty()) side->pop_back();
    }
}

// For a node that became one-way or changed its end: the side that it no longer has loses its
// paths.
void TrafficNode::ClearEmptyLanes() {
    if (!HasLeftLanes()) ClearExternalPaths();
    if (HasRightLanes()) return;
    ClearPaths(lanes);
    lanes.clear();
}

void TrafficNode::SetPathParent(SceneObject& newParent) {
    TrafficNodeExtension::IteratePaths(*this, /*external=*/false, [&](Path& path) { path.Owner().SetParent(&newParent); });
}

// The node itself.

void TrafficNode::OnCreate() {
    // It is there for connecting segments only.
    if (auto* collider = Owner().Get<BoxCollider>()) collider->SetEnabled(false);
}

// Fits the collider to the road. The route width reaches from the middle to one side, so it is
// doubled; height and depth stay as they were. Without a collider the size calls do nothing.
void TrafficNode::Resize() {
    Vec3 size = GetColliderSize();
    size.x = 2 * CalculatedRouteWidth();
    SetColliderSize(size);
    if (trafficNodeCrosswalk) trafficNodeCrosswalk->SetCrosswalkPosition(*this);
}

void TrafficNode::SetColliderSize(const Vec3& size) {
    if (auto* collider = Owner().Get<BoxCollider>()) collider->SetSize(size);
}

Vec3 TrafficNode::GetColliderSize() const {
    const auto* collider = Owner().Get<BoxCollider>();
    return collider ? collider->Size() : Zero;
}

// Connecting segments.

// The nearest node on a ray, and how far it is. Streets pass the places that others have beside them.
static std::pair<TrafficNode*, float> CastToNode(const Vec3& from, const Vec3& direction, float length) {
    constexpr float Behind = 0.01f;  // metres: a ray doesn't hit what it begins in
    // After a hit on a parking place the next ray starts 1 cm behind it, so that it doesn't meet
    // the same collider again. A hit at 4 m goes on from 4.01 m with the rest of the length, and
    // the distance returned still counts from the first origin.
    for (float passed = 0; passed < length; passed += Behind) {
        const auto hit = CastRay(from + direction * passed, direction, length - passed, {Layers::MaskOf("TrafficNode")});
        if (!hit) break;
        passed += hit->Distance;
        auto* node = hit->Object->Get<TrafficNode>();
        // Something in that layer without a TrafficNode ends the search with null, just as a node
        // would end it.
        if (!node || !IsParkingPlace(node)) return {node, passed};
    }
    return {};
}

// Returns the nearer of the nodes met from two places, or null. The settings come by value, since
// the search over several angles changes them.
TrafficNode* TrafficNode::CastConnectedNode(AutoConnectionSettings settings, bool flipDirection) const {
    const Vec3 ahead = flipDirection ? -Owner().Forward() : Owner().Forward();
    // Turning about the node's right axis tilts the ray up or down, for neighbours on a slope.
    const Vec3 direction = AngleAxis(settings.Angle, Owner().Right()) * ahead;
    float length = settings.MaxConnectionLength == 0 ? Endless : settings.MaxConnectionLength;
    TrafficNode* nearest = nullptr;
    // From the first lane and from the middle: a road of one lane one way is narrower than the strip between two others.
    for (const Vec3& place : {TrafficNodeExtension::GetLeftSidePoint(*this, 0), Owner().Position()}) {
        const Vec3 origin = place + Up * 0.5f;
        DebugDraw::Ray(origin, direction * 5.0f, {1, 0, 1, 1}, 2);
        const auto [found, distance] = CastToNode(origin, direction, length);
        if (!found || found == this) continue;
        nearest = found;
        // The second ray is no longer than the first hit, so it can only find something nearer.
        length = distance;
    }
    if (nearest) return nearest;
    if (settings.MultiAngleRaycast) {
        // Switched off so that the calls below don't start a search over angles of their own.
        settings.MultiAngleRaycast = false;
        // Tried from -10 to 9, and the first angle that meets a node wins, even if another would
        // meet a nearer one.
        for (int angle = -10; angle < 10; ++angle) {
            settings.Angle = static_cast<float>(angle);
            if (TrafficNode* found = CastConnectedNode(settings, flipDirection)) return found;
        }
    }
    return nullptr;
}

// What a designer set at the waypoints of the path before stays.
static void TakeOver(Path& path, const Path& old) {
    for (size_t i = 0; i < std::min(path.wayPoints.size(), old.wayPoints.size()); ++i) {
        const PathNode* from = old.wayPoints[i].Get();
        PathNode* to = path.wayPoints[i].Get();
        if (!from || !to) continue;
        to->customGroup = from->customGroup;
        // Without a custom group the waypoint keeps the mask that it got with the new path.
        if (from->customGroup) to->trafficGroupMask = from->trafficGroupMask;
        to->speedLimit = from->speedLimit;
    }
}

// The neighbour is gone or became the end of a one-way street, or one of the two was moved or copied to another place.
static bool LeadsAstray(const Path& path) {
    // A path that has a connection but no node at its end is not judged further and counts as
    // good.
    if (!path.HasConnection()) return true;
    const TrafficNode* end = path.connectedTrafficNode.Get();
    if (end && (!end->HasRightLanes() || IsParkingPlace(end))) return true;
    // The end of a lane lies within the route width from the middle of its node, and a metre is
    // allowed on top. With a width of 7 m, a path that ends more than 8 m away belongs to a place
    // where the node no longer is.
    return end && Distance(path.EndPosition(), end->Owner().Position()) > end->CalculatedRouteWidth() + 1;
}

static bool IsOfDrawnStreet(const TrafficNode& node) {
    const auto* creator = node.Owner().GetInParents<RoadSegmentCreator>();
    return creator && !creator->IsParkingPlace(node) && !creator->drawnStreet.Line().empty();
}

// Whoever drew a street wanted it to end there.
static bool IsTooFarFromDrawn(const TrafficNode& node, const TrafficNode& facing) {
    constexpr float Farthest = 100;  // metres, to a segment of another kind
    const float distance = Distance(node.Owner().Position(), facing.Owner().Position());
    // Close nodes, and those that a street was drawn to, may join whatever their kind.
    if (distance <= DrawnStreet::WidestGap || EndOfStreet(node) == &facing || EndOfStreet(facing) == &node) return false;
    // Counts how many of the two belong to a drawn street. Two don't join over a gap wider than
    // WidestGap, one joins a segment of another kind up to 100 m away, and without a drawn street
    // the distance doesn't matter here.
    const int drawn = IsOfDrawnStreet(node) + IsOfDrawnStreet(facing);
    return drawn == 2 || (drawn == 1 && distance > Farthest);
}

// The node to connect to, or null. A neighbour named in the settings spares the ray and the tests
// for facing, lost streets and distance, but the directions must still fit and the two must not
// belong to the same crossroad.
TrafficNode* TrafficNode::FindNodeToJoin(const AutoConnectionSettings& settings) const {
    constexpr float Aside = -0.5f;  // the cosine from which on a ray has met the side of a node
    TrafficNode* facing = settings.Neighbour ? settings.Neighbour : CastConnectedNode(settings);
    // Nodes that face each other look in opposite directions, with a cosine near -1. A node met
    // from the side, at a right angle, gives 0 and is refused; the limit of -0.5 is reached at 120
    // degrees.
    if (facing && !settings.Neighbour && Dot(Owner().Forward(), facing->Owner().Forward()) > Aside) return nullptr;
    if (!facing || !TrafficNodeExtension::IsCorrectDirConnection(*this, *facing)) return nullptr;
    if (!settings.Neighbour && hasLostStreet && facing->hasLostStreet) return nullptr;
    if (!settings.Neighbour && IsTooFarFromDrawn(*this, *facing)) return nullptr;
    // Two nodes without a crossroad also have equal pointers, so the first test is needed to let
    // them join.
    return trafficLightCrossroad && facing->trafficLightCrossroad == trafficLightCrossroad ? nullptr : facing;
}

// The pavements that ran along a path go with it.
static void DisconnectCrosswalks(const TrafficNode& node, const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    if (end && node.trafficNodeCrosswalk && end->trafficNodeCrosswalk)
        node.trafficNodeCrosswalk->Disconnect(*end->trafficNodeCrosswalk);
}

static void RemoveStrayPaths(TrafficNode& node) {
    // Gathered first, because removing a path changes the lanes that the iteration goes through.
    std::vector<Path*> stray;
    TrafficNodeExtension::IterateExternalPaths(node, [&](Path& path) {
        if (LeadsAstray(path)) stray.push_back(&path);
    });
    for (Path* path : stray) {
        // The path still has to know its end here, so the pavements come before its removal.
        DisconnectCrosswalks(node, *path);
        node.TryToRemovePath(*path);
        PathHelper::DestroyPath(path);
    }
}

// Can be called repeatedly: a street that already leads to its place is left alone, and otherwise
// the external paths are laid anew. Paths that someone locked, and nodes without left lanes, are
// not touched.
void TrafficNode::ConnectSegments(const AutoConnectionSettings& settings) {
    if (lockPathAutoCreation || !HasLeftLanes()) return;
    TrafficNode* facing = FindNodeToJoin(settings);
    // Without a neighbour, paths that still lead to a proper place stay.
    if (!facing) return RemoveStrayPaths(*this);
    hasLostStreet = facing->hasLostStreet = false;

    const Path* present = GetAnyPath(/*external=*/true);
    const bool isJoined = autoPathIsCreated && present && !LeadsAstray(*present);
    // The pavement goes where the street does. The ray passes below a neighbour that was raised, and finds another node.
    const TrafficNode* end = isJoined ? present->connectedTrafficNode.Get() : facing;
    // Stands before the return for joined nodes, so that pavements are also connected along a
    // street that is already there.
    if (settings.ConnectCrosswalks && CanConnectCrosswalkTo(end)) trafficNodeCrosswalk->Connect(*end->trafficNodeCrosswalk);
    if (isJoined) return;
    if (!pathPrefab) {
        Log::Information("{0} has no path template and stays unconnected.", GetHeader());
        return;
    }

    // The street is about to lead to another node, so the pavements to the former one are given up
    // while the old path still names it.
    if (present && present->connectedTrafficNode != facing) DisconnectCrosswalks(*this, *present);
    const TrafficNode* endBefore = present ? present->connectedTrafficNode.Get() : nullptr;
    // The gap between two drawn streets was like both of them. The street that comes in its place takes nothing from the
    // farther of the two.
    const bool wasGap = endBefore && endBefore != facing && DrawnEnd::Of(this) && DrawnEnd::Of(endBefore);
    const std::optional<LaneRules> ofGap = endBefore == facing ? std::nullopt : LaneRules::OfGap(*this, *facing);
    // The rules of the gap come first, if there are any. Otherwise the new paths follow this node
    // and the neighbour it had before, or the new neighbour when there was none or the former
    // street was just a gap.
    const LaneRules rules = ofGap ? *ofGap : LaneRules(*this, endBefore && !wasGap ? *endBefore : *facing);
    // Emptied before the loop, because CreateConnectedStraightPath adds the new paths to
    // externalLanes. The old ones live on until their settings have been taken over.
    std::vector<LaneArray> old = std::exchange(externalLanes, {});
    // One path for each lane of the wider side. With three lanes here and two there they run from
    // 0 to 0, 1 to 1 and 2 to 1; with one here and two there, from 0 to 0 and 0 to 1.
    for (int i = 0; i < std::max(laneCount, facing->laneCount); ++i) {
        Path& path = GetStage().Copy(*pathPrefab);
        path.Owner().SetName(fmt::format("PathExt{0}", i));
        // Where the road narrows, the outer lanes merge into its last one. Where it widens, the last one fans out.
        const int lane = std::min(i, laneCount - 1), target = std::min(i, facing->laneCount - 1);
        PathHelper::CreateConnectedStraightPath(path, *this, *facing, lane, target, settings.WaypointStepOffset);
        if (settings.WaypointStepOffset > 0 && settings.ExternalSubNodes) {
            // The first and the last waypoint lie at the nodes themselves and are left out.
            for (size_t i = 1; i + 1 < path.wayPoints.size(); ++i) path.wayPoints[i]->spawnNode = true;
        }
        // The rules go first, so that what was set by hand at the old waypoints overrides them in
        // TakeOver.
        rules.GiveTo(path, /*isForward=*/true);
        // Where a lane fans out, each of its new paths takes over from the same first path of the
        // old lane.
        const bool replaces =
            !ofGap && !wasGap && lane < static_cast<int>(old.size()) && !old[lane].paths.empty() && old[lane].paths[0];
        if (replaces) TakeOver(path, *old[lane].paths[0]);
        BendToNeighbour(path, PathHelper::ControlPoints(path));
    }
    ClearPaths(old);
    autoPathIsCreated = true;
}

// Cuts the street between this node and its neighbour in both directions; a path that leads to
// some other node stays.
void TrafficNode::LeaveNeighbour() {
    TrafficNode* neighbour = NeighbourOf(*this);
    if (!neighbour) return;
    for (const auto& [from, to] : {std::pair(this, neighbour), {neighbour, this}}) {  // a one-way street leads only one way
        const Path* street = from->GetAnyPath(/*external=*/true);
        if (!street || street->connectedTrafficNode != to) continue;
        // Reads the end of the street, which ClearExternalPaths destroys right after.
        DisconnectCrosswalks(*from, *street);
        from->ClearExternalPaths();
    }
}

// Resetting autoPathIsCreated makes ConnectSegments lay the paths anew even if they are good. A
// locked node is only checked, and report decides whether that ends with a message of its own.
void TrafficNode::ForceConnectSegments(bool report) {
    if (!lockPathAutoCreation) {
        autoPathIsCreated = false;
        ConnectSegments({.MultiAngleRaycast = true});
    } else if (!CheckExternalConnection() && report) {
        Log::Information("TrafficNode auto-path creation is locked");
    }
}

// The next ConnectSegments then replaces the external paths if it finds a neighbour.
void TrafficNode::ResetNode() {
    if (!lockPathAutoCreation) autoPathIsCreated = false;
}

// Asks only locked nodes with left lanes, since ConnectSegments takes care of the others; those
// count as good.
bool TrafficNode::CheckExternalConnection() const {
    if (!lockPathAutoCreation || !HasLeftLanes()) return true;
    bool good = true;
    TrafficNodeExtension::IterateExternalPaths(*this, [&](Path& path) {
        if (path.HasConnection()) return;
        good = false;
        Log::Information(
            "Path '{0}' connection is null. Fix the connection for this path or uncheck 'Lock path auto creation' in the "
            "TrafficNode settings.",
            PathInScene(path));
    });
    // Nodes of other types may be locked without having a path.
    if (good && trafficNodeType == TrafficNodeType::Default && !GetAnyPath(/*external=*/true)) {
        good = false;
        Log::Information(
            "TrafficNode '{0}'. Has no paths, but external connection is locked. Uncheck 'Lock path auto creation' in the "
            "TrafficNode settings.",
            PathInScene(*this));
    }
    return good;
}

bool TrafficNode::CanConnectCrosswalk(const TrafficNode* node) {
    return node && node->hasCrosswalk && node->trafficNodeCrosswalk && node->trafficNodeCrosswalk->NodesEnabled();
}

bool TrafficNode::CanConnectCrosswalkTo(const TrafficNode* other) const {
    return CanConnectCrosswalk(this) && CanConnectCrosswalk(other);
}

// Baking.

void TrafficNode::GenerateIds() {
    TrafficNodeExtension::IterateAllLanes(
        *this,
        [this](LaneArray* lane, int index, bool external) {
            // A present id is kept, so baking again gives the same ones until AddPath clears them.
            if (lane->UniqueID) return;
            lane->UniqueID = UniqueIdUtils::GetUniqueID(*this, TrafficNodeExtension::GetLanePosition(*this, index, external));
        },
        /*includeExternal=*/true);
}

void TrafficNode::Bake() {
    // Built up anew from the waypoints, or a side whose spawn nodes were removed would stay
    // marked.
    subNodeType = TrafficNodeSubNodeType::None;
    TrafficNodeExtension::IterateAllPaths(
        *this,
        [this](Path& path) {
            path.BakePathLength();
            const auto side = path.IsExternal() ? TrafficNodeSubNodeType::Outer : TrafficNodeSubNodeType::Inner;
            path.IterateWaypoints([&](PathNode& waypoint) {
                if (!waypoint.spawnNode) return;
                subNodeType |= side;
                waypoint.GenerateId();
            });
        },
        /*includeExternal=*/true);
    GenerateIds();
    CheckForNullPaths();

    WarnOfDeadEnd();
    // Indexed by the external flag: 0 is the right side, 1 the left. A side without a single path
    // is not reported lane by lane below.
    const bool sideHasPaths[] = {GetAnyPath(/*external=*/false) != nullptr, GetAnyPath(/*external=*/true) != nullptr};
    TrafficNodeExtension::IterateAllLanes(
        *this,
        [&](const LaneArray* lane, int index, bool external) {
            if (!sideHasPaths[external] || (lane && !lane->paths.empty())) return;
            Log::Information("{0} {1} lane '{2}' null or empty.", GetHeader(), external ? "left" : "right", index);
        },
        /*includeExternal=*/true, /*includeNull=*/true);

    // Paths that lie under the node but in none of its lanes are only reported, since just the
    // designer can tell where they belong.
    for (const Path* path : Owner().GetAllInChildren<Path>()) {
        if (GetLaneIndexOfPathCheckAll(*path) != -1) continue;
        Log::Information(
            "{0} found not assigned path {1} delete this path or assign it in the Inspector in the correct lane field in the "
            "TrafficNode.",
            GetHeader(), path->Name());
    }
}

}  // namespace city
