#include "city/editor/roads/RoadTools.h"

#include "city/editor/roads/DrawnRing.h"
#include "city/editor/roads/ParkedStreets.h"
#include "city/editor/roads/PulledStreets.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/PositionHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/StreetJunctions.h"
#include "city/road/StreetSeam.h"
#include "city/road/TrafficNodeExtension.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <filesystem>

namespace city {

namespace {

template <typename T>
T* PartOf(Object& picked) {
    return ObjectOf(picked).Get<T>();
}

RoadSegmentCreator* CreatorOf(Object& picked) {
    return ObjectOf(picked).GetInParents<RoadSegmentCreator>(/*includeInactive=*/true);
}

// Only while it has a draft does the builder stand for something else than its segment.
ParkingLineBuilder* DraftOf(Object& picked) {
    auto* parking = dynamic_cast<ParkingLineBuilder*>(&picked);
    return parking && parking->parkingBuilderMode ? parking : nullptr;
}

struct ControlNode {
    Path* Line = nullptr;
    int Index = 0;
};

std::optional<ControlNode> ControlNodeOf(Object& picked) {
    const SceneObject& object = ObjectOf(picked);
    Path* path = object.GetInParents<Path>(/*includeInactive=*/true);
    if (!path) return std::nullopt;
    const auto found = std::ranges::find(path->nodes, &object, &Ref<SceneObject>::Get);
    if (found == path->nodes.end()) return std::nullopt;
    return ControlNode{path, static_cast<int>(found - path->nodes.begin())};
}

bool IsConnected(const SceneObject& segment) {
    return std::ranges::any_of(segment.GetStage().FindAll<Path>(), [&](const Path* path) {
        const TrafficNode* end = path->connectedTrafficNode.Get();
        return end && end->Owner().IsBelow(segment) != path->Owner().IsBelow(segment);
    });
}

// Whether the path's lane would lead nowhere without it, while others of its node still do.
bool IsOnlyWayOfItsLane(const Path& path) {
    const TrafficNode* node = path.sourceTrafficNode.Get();
    const LaneArray* lane = node ? node->TryToGetLaneData(path.SourceLaneIndex(), path.IsExternal()) : nullptr;
    return lane && lane->paths.size() == 1 && node->Lanes(path.IsExternal()).size() > 1;
}

// Nobody leaves a junction by the beginning of a one-way street, or enters one by its end. A parking place has its own ways.
void RemovePathsAgainst(const TrafficNode& node) {
    if (node.lockPathAutoCreation) return;
    for (const Ref<Path> path : node.GetStage().FindAll<Path>()) {
        if (path && path->connectedTrafficNode == &node && !(path->IsExternal() ? node.HasRightLanes() : node.HasLeftLanes()))
            PathHelper::RemovePath(*path);
    }
}

// Lanes that are laid anew keep the priority that they had. So all lanes of a drawn street get what is set for it.
void GivePriority(const RoadSegmentCreator& street) {
    for (const int end : {0, 1}) {
        const TrafficNode* node = street.drawnStreet.CustomPath() ? street.TryToGetNode(end) : nullptr;
        const auto give = [&](Path& lane) {
            const TrafficNode* next = lane.connectedTrafficNode.Get();
            if (next && !street.IsParkingPlace(*next)) lane.priority = street.straightRoadPriority;
        };
        if (node) TrafficNodeExtension::IteratePaths(*node, /*external=*/false, give);
    }
}

void TakeLaneChangeBack(TrafficNode& node, std::string_view field) {
    if (field == "laneCount")
        node.laneCount = std::max(static_cast<int>(std::max(node.lanes.size(), node.externalLanes.size())), 1);
    else if (field == "isOneWay") node.isOneWay = !node.isOneWay;
    else node.isEndOfOneWay = !node.isEndOfOneWay;
}

template <typename T>
T* LoadConfig(const char* name) {
    return Assets::Load<T>(fmt::format("{}{}", CityEditorBookmarks::CITY_EDITOR_CONFIGS_PATH, name));
}

}  // namespace

SceneObject& ObjectOf(Object& picked) {
    auto* component = dynamic_cast<Component*>(&picked);
    return component ? component->Owner() : dynamic_cast<SceneObject&>(picked);
}

Object* MainPartOf(Object* picked) {
    const auto* object = dynamic_cast<const SceneObject*>(picked);
    if (!object || object->Components().empty()) return picked;
    const std::initializer_list<Component*> parts = {object->Get<RoadSegmentCreator>(), object->Get<TrafficNode>(),
                                                     object->Get<PedestrianNode>()};
    const auto found = std::ranges::find_if(parts, [](const Component* part) { return part != nullptr; });
    return found != parts.end() ? *found : object->Components().front();
}

Vec3 PlaceOf(Object& picked) {
    if (ParkingLineBuilder* draft = DraftOf(picked)) return draft->LineStartPointWorld();
    const Path* path = PartOf<Path>(picked);
    const auto* street = PartOf<RoadSegmentCreator>(picked);
    if (street && street->drawnStreet.CustomPath()) path = street->drawnStreet.CustomPath();  // its object stays behind
    return path ? path->GetMiddlePosition() : ObjectOf(picked).Position();
}

Path* LineOf(Object& picked) {
    Path* path = ObjectOf(picked).GetInParents<Path>(/*includeInactive=*/true);
    const RoadSegmentCreator* creator = CreatorOf(picked);
    return creator && creator->drawnStreet.CustomPath() && !(path && path->Owner().IsActive() && path->IsExternal())
               ? creator->drawnStreet.CustomPath()
               : path;
}

bool IsLaneOfStreet(const Path& path) {
    return path.SourceLaneIndex() >= 0 && path.connectedTrafficNode && !path.EnterOfCrossroad() &&
           path.connectedTrafficNode->trafficNodeType != TrafficNodeType::Parking &&
           path.sourceTrafficNode->trafficNodeType != TrafficNodeType::Parking;
}

// The tools.

RoadTools::RoadTools(Scene& scene, SceneObject& shelf) : scene_(&scene), shelf_(shelf) {}

RoadSegmentPlacer& RoadTools::Placer() {
    if (!placer_) placer_ = GetStage().FindFirst<RoadSegmentPlacer>();
    if (placer_) return *placer_;
    placer_ = GetStage().Create("RoadSegmentPlacer", &shelf_).Add<RoadSegmentPlacer>();
    placer_->roadCreatorConfig = LoadConfig<RoadSegmentPlacerConfig>("RoadSegmentPlacerConfig");
    placer_->roadSegmentCreatorConfig = LoadConfig<RoadSegmentCreatorConfig>("RoadSegmentCreatorConfig");
    return *placer_;
}

PedestrianNodeCreator& RoadTools::Footpaths() {
    if (footpaths_) return *footpaths_;
    footpaths_ = GetStage().FindFirst<PedestrianNodeCreator>();
    if (!footpaths_) {
        footpaths_ = GetStage().Create("PedestrianNodes", &shelf_).Add<PedestrianNodeCreator>();
        footpaths_->defaultRouteColor = WalkColor;
        const SceneObject* prefab = Assets::LoadTemplate(CityEditorBookmarks::PEDESTRIAN_NODE_PREFAB_PATH);
        footpaths_->pedestrianNodePrefab = prefab ? prefab->Get<PedestrianNode>() : nullptr;
        footpaths_->pedestrianNodeCreatorConfig = LoadConfig<PedestrianNodeCreatorConfig>("PedestrianNodeCreatorConfig");
        footpaths_->pedestrianNodeHotkeyConfig = LoadConfig<PedestrianNodeHotkeyConfig>("PedestrianNodeHotkeyConfig");
    }
    footpaths_->OnSelected.Add(&shelf_, [this](PedestrianNode& node) { OnNodeSelected(node); });
    footpaths_->OnInspectorEnabled();
    return *footpaths_;
}

std::vector<SceneObject*> RoadTools::Unused() {
    std::vector<SceneObject*> tools{&Placer().Owner(), &Footpaths().Owner()};
    std::erase_if(tools, [this](const SceneObject* tool) { return tool->Parent() != &shelf_; });
    return tools;
}

Key RoadTools::SelectNodeKey() {
    const RoadSegmentCreatorConfig* config = Placer().roadSegmentCreatorConfig.Get();
    return config ? config->GetKey("SelectNode", Key::R) : Key::R;
}

void RoadTools::Use(Component& tool) {
    if (tool.Owner().Parent() == &shelf_) GetStage().MoveToScene(tool.Owner(), *scene_);
}

void RoadTools::EnsureRoads() {
    if (!GetStage().FindFirst<RoadParent>()) GetStage().Create("Roads").Add<RoadParent>().connectCrosswalks = true;
}

// Adding.

static const std::string PropsFolder = "Props/";

std::vector<std::string> RoadTools::TemplateNames() {
    std::vector<std::string> names = RoadSegmentPlacer::TemplateNames(), props;
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(Assets::Root() + "/" + PropsFolder, missing))
        if (file.path().extension() == ".template") props.push_back(PropsFolder + file.path().stem().string());
    std::ranges::sort(props);
    std::ranges::move(props, std::back_inserter(names));
    return names;
}

SceneObject* RoadTools::Place(std::string_view templateName, const Vec3& position) {
    if (templateName.starts_with(PropsFolder)) {
        const SceneObject* prop = Assets::LoadTemplate(std::string(templateName));
        if (!prop) return nullptr;
        SceneObject& object = GetStage().Copy(*prop);
        object.SetPosition(position);
        return &object;
    }
    EnsureRoads();
    RoadSegment* segment = Placer().AddRoadSegment(templateName, position);
    if (!segment) return nullptr;
    segment->Owner().SetPosition(Snapped(*segment, position, Zero));
    return &segment->Owner();
}

RoadSegmentCreator* RoadTools::AddGenerator(const Vec3& position) {
    EnsureRoads();
    return Placer().AddRoadSegmentCreator(position);
}

RoadSegmentCreator* RoadTools::AddStreet(std::span<const Vec3> points, const TrafficNode* like) {
    constexpr float Spacing = 3;  // metres, so that the footpaths follow every bend
    RoadSegmentCreator* street = AddGenerator(points.front());
    if (!street) return nullptr;
    street->Owner().SetName("Street");
    street->laneCount = 1;
    if (like) {
        street->laneCount = like->laneCount;
        street->customLaneWidth = like->laneWidth;
        street->dividerWidth = like->DividerWidth();
        const Vec3 place = like->Owner().Position();
        const bool beginsThere = Distance(points.front(), place) < Distance(points.back(), place);
        street->drawnStreet.oneWay = like->isOneWay;
        street->shouldRevertDirection = like->isOneWay && beginsThere != like->isEndOfOneWay;
    }
    street->drawnStreet.addAlongLine = street->drawnStreet.generateSpawnNodes = true;
    street->drawnStreet.nodeSpacing = Spacing;
    street->crosswalks.customCrossWalksData.assign(4, false);
    street->drawnStreet.SetCustomPath(points);
    return street;
}

void RoadTools::SpawnPedestrianNode(const PointerRay& pointer) {
    if (Footpaths().tempPedestrianNode) Use(Footpaths());
    Footpaths().Spawn(pointer);
}

SceneObject* RoadTools::AddControlNode(Path& path, const Vec3& near) {
    Path& line = *LineOf(path);
    const std::vector<Vec3> points = PathHelper::ControlPoints(line);
    if (line.pathCurveType != PathCurveType::StraightLine || points.size() < 2 || points.size() != line.nodes.size()) {
        Log::Information("A curve takes no further control node.");
        return nullptr;
    }
    const int index = PathHelper::NearestStretch(points, near) + 1;
    line.InsertNode(PathHelper::NearestPoint(points[index - 1], points[index], near), index, /*copyPreviousNodeSettings=*/true);
    RoadSegmentCreator* creator = CreatorOf(line);
    if (creator && creator->drawnStreet.CustomPath() == &line)
        creator->drawnStreet.RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
    if (auto* parking = creator ? creator->Owner().Get<ParkingLineBuilder>() : nullptr)
        parking->ParkingAddPathNode(line, index);
    return line.nodes[index].Get();
}

// Moving.

bool RoadTools::CanMove(Object& picked) { return !PartOf<Path>(picked); }

Vec3 RoadTools::Snapped(Object& picked, const Vec3& start, const Vec3& offset) {
    const RoadSegmentCreator* creator = CreatorOf(picked);
    float step = creator && creator->autoSnapPosition ? creator->autoSnapCustomSize : 0;
    if (DraftOf(picked) || PartOf<TrafficLightObject>(picked)) {
        step /= 4;
    } else if (PartOf<PedestrianNode>(picked)) {
        step = Footpaths().autoSnapPosition ? Footpaths().snapValue : 0;
    } else if (const RoadSegment* segment = PartOf<RoadSegment>(picked);
               segment && !(creator && creator->IsCustom(/*includeStraight=*/true))) {
        if (!Placer().roadSnapPosition) return start + offset;
        const Int2 size(Placer().evenSizeSnapPosition ? 2 : 1);
        return AlignedWithOthers(*segment, start + offset,
                                 PositionHelper::RoundPositionToTile(start + offset, size, Placer().customSnapSize));
    }
    // The way is snapped and not the place, so that what was in line stays so.
    return start + (step > 0 ? PositionHelper::RoundPositionToTile(offset, {1, 1}, step) : offset);
}

struct LineOfStreet {
    int Axis;  // across the street
    float Position;
};

// A segment cannot lie half on a street between two others. Where it comes so near, it belongs into its line.
static std::optional<LineOfStreet> FindStreetBelow(const RoadSegment& segment, const Vec3& place) {
    constexpr float Skew = 0.5f;  // metres by which a straight street may be off
    float size = 0;
    for (const TrafficNode* arm : segment.Owner().GetAllInChildren<TrafficNode>())
        size = std::max(size, Distance(arm->Owner().Position(), segment.Owner().Position()));
    for (const TrafficNode* node : segment.GetStage().FindAll<TrafficNode>()) {
        const TrafficNode* end = EndOfStreet(*node);
        if (!end || node->Owner().IsBelow(segment.Owner()) || end->Owner().IsBelow(segment.Owner())) continue;
        const Vec3 from = node->Owner().Position(), to = end->Owner().Position();
        for (const int across : {0, 2}) {
            const int along = 2 - across;
            const float room = std::min(std::abs(place[along] - from[along]), std::abs(place[along] - to[along]));
            const bool isBetween = (place[along] - from[along]) * (place[along] - to[along]) < 0 && room > size;
            if (std::abs(from[across] - to[across]) < Skew && isBetween &&
                std::abs(place[across] - from[across]) < size + node->CalculatedRouteWidth())
                return LineOfStreet{across, from[across]};
        }
    }
    return std::nullopt;
}

// Generated cities do not lie on the placer's grid, and a street that is off by a metre has a kink at both ends.
Vec3 RoadTools::AlignedWithOthers(const RoadSegment& segment, const Vec3& wanted, Vec3 snapped) const {
    Vec3 reach(placer_->customSnapSize / 2);
    for (const RoadSegment* other : GetStage().FindAll<RoadSegment>()) {
        const Vec3 position = other->Owner().Position();
        for (const int axis : {0, 2}) {
            const float distance = std::abs(position[axis] - wanted[axis]);
            if (other == &segment || distance >= reach[axis]) continue;
            reach[axis] = distance;
            snapped[axis] = position[axis];
        }
    }
    if (const auto street = FindStreetBelow(segment, wanted)) snapped[street->Axis] = street->Position;
    return snapped;
}

void RoadTools::Move(Object& picked, const Vec3& position) {
    SceneObject& object = ObjectOf(picked);
    RoadSegmentCreator* creator = CreatorOf(picked);
    if (creator) creator->drawnStreet.joinsLanes = false;
    if (ParkingLineBuilder* draft = DraftOf(picked)) return draft->MoveLineStartPoint(position);
    if (const auto control = ControlNodeOf(picked)) return MoveControlNode(*control->Line, control->Index, position);
    if (auto* node = object.Get<PedestrianNode>()) return MovePedestrianNode(*node, position);
    if (auto* post = object.Get<TrafficLightObject>(); post && creator && creator->lights.MoveLight(*post, position)) return;
    if (creator) std::ranges::move(GiveUpDrafts(object.GetStage()), std::back_inserter(lostDrafts_));
    if (auto* node = object.Get<TrafficNode>(); node && creator)
        return MoveAlongStreet(*node, *creator, position) ? void() : MoveArm(*node, *creator, position);
    const Vec3 offset = position - PlaceOf(picked);
    if (!creator || &creator->Owner() != &object) return object.SetPosition(object.Position() + offset);
    if (!movedSeam_ || !movedSeam_->IsOf(*creator)) movedSeam_ = DraggedSeam::Of(*creator);
    if (movedSeam_) movedSeam_->MoveTo(position);
    else MoveSegment(*creator, offset);
}

// Parking places fix the line of their street, so its ends only move along the straight part before them, and not up to them.
static Vec3 KeptInLine(const TrafficNode& end, const RoadSegmentCreator& street, const Vec3& wanted) {
    constexpr float BesidePlaces = DrawnStreet::RoomBesidePlaces - DrawnStreet::Gap, BehindBend = 15;  // metres
    constexpr float Straight = 0.999f;                                                                 // a cosine
    const std::optional<float> toPlaces = street.drawnStreet.MetresToPlaces(end);
    if (!toPlaces || street.IsParkingPlace(end)) return wanted;
    std::vector<Vec3> line = street.drawnStreet.Line();
    if (street.GetNodeIndex(end) != 0) std::ranges::reverse(line);
    const Vec3 place = end.Owner().Position(), out = Normalized(place - line[1]);
    float straight = 0;
    for (size_t i = 1; i < line.size() && Dot(Normalized(line[i - 1] - line[i]), out) > Straight; ++i)
        straight += Distance(line[i - 1], line[i]);
    const float room = std::min(*toPlaces - BesidePlaces, straight - BehindBend);
    return place + out * std::max(Dot(wanted - place, out), std::min(-room, 0.0f));
}

void RoadTools::MoveArm(TrafficNode& arm, RoadSegmentCreator& segment, const Vec3& wanted) {
    const Vec3 position = KeptInLine(arm, segment, wanted);
    const SceneObject& object = arm.Owner();
    if (TrafficNode* other = ArmBeyond(arm)) StraightenToJunction(*other);
    LiftStreets({&arm}, position.y - object.Position().y);
    PullStreetAlong(segment, arm, position - object.Position());
    segment.MoveTrafficNode(arm, position, object.Rotation());
    // The free ends of a drawn street look along its last stretches; one that is connected keeps facing its neighbour.
    const std::vector<Vec3> line = segment.drawnStreet.CustomPath() ? segment.drawnStreet.Line() : std::vector<Vec3>();
    for (const int end : {0, 1}) {
        TrafficNode* node = line.empty() ? nullptr : segment.TryToGetNode(end);
        if (!node || NeighbourOf(*node) || (node != &arm && line.size() > 2)) continue;
        const Vec3 place = node->Owner().Position(), inner = end == 0 ? line[1] : line[line.size() - 2];
        segment.MoveTrafficNode(*node, place, LookRotation(Flat(place - inner)));
    }
}

static void MoveWhole(RoadSegmentCreator& segment, const Vec3& offset) {
    segment.Owner().SetPosition(segment.Owner().Position() + offset);
    for (TrafficNode* node : segment.Owner().GetAllInChildren<TrafficNode>()) segment.UpdatePaths(*node);
}

// The short segment with a stop that lies in a straight street between two others.
static bool IsPieceWithStop(const RoadSegmentCreator& segment) {
    constexpr float Longest = 40;  // metres
    const std::vector<TrafficNode*> arms = segment.Arms();
    return arms.size() == 2 && !segment.HasParkingPlaces() &&
           std::ranges::all_of(arms, [](const TrafficNode* arm) { return NeighbourOf(*arm) != nullptr; }) &&
           Distance(arms[0]->Owner().Position(), arms[1]->Owner().Position()) < Longest;
}

static void MovePieceAlongStreet(RoadSegmentCreator& piece, const Vec3& offset) {
    constexpr float Margin = 8;  // metres to the next segment
    const std::vector<TrafficNode*> arms = piece.Arms();
    const Vec3 along = arms[1]->Owner().Forward();
    const auto roomBefore = [](const TrafficNode& arm) {
        return std::max(Distance(arm.Owner().Position(), NeighbourOf(arm)->Owner().Position()) - Margin, 0.0f);
    };
    MoveWhole(piece, along * std::clamp(Dot(offset, along), -roomBefore(*arms[0]), roomBefore(*arms[1])));
}

static bool IsStop(const TrafficNode* node) { return node && node->trafficNodeType == TrafficNodeType::TrafficPublicStop; }

// Where a street goes on as another one, both follow. A stop never leaves its street.
bool RoadTools::MoveAlongStreet(TrafficNode& node, RoadSegmentCreator& segment, const Vec3& position) {
    if (!movedSeam_ || !movedSeam_->IsOf(node)) movedSeam_ = DraggedSeam::At(node);
    if (movedSeam_) movedSeam_->MoveTo(position);
    else if (IsStop(&node) && IsPieceWithStop(segment)) MovePieceAlongStreet(segment, position - node.Owner().Position());
    else return false;
    return true;
}

void RoadTools::MoveSegment(RoadSegmentCreator& segment, const Vec3& offset) {
    const std::vector<TrafficNode*> ends = StreetEndsBefore(segment);
    dragged_.Move(segment, ends, offset);
    for (const TrafficNode* end : ends) StraightenToJunction(*NeighbourOf(*end));
    MoveWhole(segment, offset);
    std::vector<Vec3> places;
    for (const TrafficNode* end : ends) places.push_back(end->Owner().Position() + offset);
    LiftStreets(ends, offset.y);
    for (size_t i = 0; i < ends.size(); ++i) {
        RoadSegmentCreator& street = *CreatorOf(*ends[i]);
        if (street.HasParkingPlaces()) continue;  // it is led to the junction once that is let go
        if (IsShortDeadEnd(street)) MoveWhole(street, Flat(offset));
        else MoveArm(*ends[i], street, places[i]);
    }
}

// The ends of the drawn streets that lead to a segment. They move with it, or the short way between the two would get a kink.
std::vector<TrafficNode*> RoadTools::StreetEndsBefore(const RoadSegmentCreator& segment) {
    constexpr float Reach = 30;  // metres
    std::vector<TrafficNode*> ends;
    for (const TrafficNode* arm : segment.Arms()) {
        TrafficNode* end = NeighbourOf(*arm);
        const RoadSegmentCreator* street = end ? CreatorOf(*end) : nullptr;
        if (street && !street->drawnStreet.Line().empty() && !street->drawnStreet.joinsLanes &&
            Distance(end->Owner().Position(), arm->Owner().Position()) < Reach)
            ends.push_back(end);
    }
    return ends;
}

// A junction that is put onto a drawn street turns into its line, and takes the place of that piece.
static bool CutStreetBelow(SceneObject& junction) {
    constexpr float Opposite = -0.95f, Gap = 2.5f, LeastPiece = 15;  // the cosine between two arms; metres
    const std::vector<TrafficNode*> arms = junction.GetAllInChildren<TrafficNode>();
    if (arms.size() < 3 || IsConnected(junction)) return false;
    for (RoadSegmentCreator* street : junction.GetStage().FindAll<RoadSegmentCreator>()) {
        const std::vector<Vec3> points = street->drawnStreet.Line();
        if (points.empty()) continue;
        const int stretch = PathHelper::NearestStretch(points, junction.Position());
        const Vec3 along = Normalized(Flat(points[stretch + 1] - points[stretch])), right = Cross(Up, along);
        const Vec3 place = PathHelper::NearestPoint(points[stretch], points[stretch + 1], junction.Position());

        // Of the arms that lead straight across, the one that has to turn least.
        const auto facing = [&](const TrafficNode* arm) {
            const bool leadsAcross = std::ranges::any_of(arms, [&](const TrafficNode* other) {
                return Dot(arm->Owner().Forward(), other->Owner().Forward()) < Opposite;
            });
            return leadsAcross ? Dot(arm->Owner().Forward(), along) : Opposite;
        };
        const TrafficNode& arm = **std::ranges::max_element(arms, {}, facing);
        const float size = Distance(arm.Owner().Position(), junction.Position());
        const bool isAlike = arm.laneCount == street->laneCount && !street->drawnStreet.oneWay;
        const float reach = size + (isAlike ? Gap : RoomToMerge);
        const float toEnd = std::min(Distance(place, points.front()), Distance(place, points.back()));
        const float nearby = size + street->TryToGetNode(0)->CalculatedRouteWidth();
        if (facing(&arm) < 0 || Distance(place, junction.Position()) > nearby || toEnd < LeastPiece + reach ||
            !street->drawnStreet.CutCustomPath(place, 2 * reach))
            continue;
        junction.SetRotation(LookRotation(along) * Conjugate(LookRotation(arm.Owner().Forward())) * junction.Rotation());
        // A street that widens on one side only has its middle beside that of the junction.
        junction.SetPosition(place + right * Dot(junction.Position() - arm.Owner().Position(), right));
        return true;
    }
    return false;
}

void RoadTools::EndMove(Object& picked) {
    const std::vector<std::string> lostDrafts = std::exchange(lostDrafts_, {});  // a drag that is refused gives them back
    LetGo(picked);
    for (const std::string& draft : lostDrafts) Log::Information("{}", draft);
}

void RoadTools::LetGo(Object& picked) {
    if (const auto seam = std::exchange(movedSeam_, std::nullopt)) {
        seam->Remember();
        if (!seam->Obstacle().empty()) Log::Information("{}", seam->Obstacle());
    }
    const RoadSegmentCreator* moved = CreatorOf(picked);
    if (auto* node = PartOf<TrafficNode>(picked); node && moved) {
        TrafficNode* arm = ArmBeyond(*node);
        const bool isLedAnew = arm && LeadStreetAnew(*arm, Placer(), DeadEnd::Stays);
        const bool isSeam = !arm && NeighbourOf(*node);
        // It may face another road now, or no longer the next street. Then it joins that in the game, too, or stays open there.
        if (isLedAnew || isSeam || HasOpenEnd(*moved)) Connect();
    }
    if (!PartOf<RoadSegment>(picked) || DraftOf(picked)) return;
    if (RoadSegmentCreator* creator = CreatorOf(picked)) {
        const Ref held = *creator;
        dragged_.LeadBack(Placer());
        if (!held) {
            Connect();
            return dragged_.Remember();
        }
        LeadMovedStreetBack(*creator);
        LeadParkedStreetsAnew(*creator);
        RemoveStreetsWithoutRoom(*creator, Placer());
    }
    if (CutStreetBelow(ObjectOf(picked)) || IsConnected(ObjectOf(picked)) || (moved && moved->drawnStreet.CustomPath()))
        ConnectMoved(picked);
    dragged_.Remember();
}

void RoadTools::ConnectMoved(Object& segment) {
    Connect();
    if (RoadSegmentCreator* creator = CreatorOf(segment); creator && LeadStreetsAnew(*creator, Placer())) Connect();
}

void RoadTools::MoveControlNode(Path& path, int index, const Vec3& position) {
    RoadSegmentCreator* creator = CreatorOf(path);
    const Vec3 before = path.nodes[index]->Position();
    path.nodes[index]->SetPosition(position);
    if (creator && creator->drawnStreet.CustomPath() == &path) return creator->drawnStreet.SetOffsetLanes(index);
    PathHelper::PutEndsOnLanes(path);
    if (!path.sourceTrafficNode || !creator) return;

    // The paths into parking places run along their lane until they swing in.
    TrafficNodeExtension::IteratePaths(*path.sourceTrafficNode, /*external=*/false, [&](Path& other) {
        const bool leadsToPlace = other.connectedTrafficNode && creator->IsParkingPlace(*other.connectedTrafficNode);
        if (!leadsToPlace || index >= std::ssize(other.nodes) || !other.nodes[index] ||
            Distance(other.nodes[index]->Position(), before) > 0.01f)
            return;
        other.nodes[index]->SetPosition(position);
        PathHelper::PutEndsOnLanes(other);
    });
    if (auto* parking = creator->Owner().Get<ParkingLineBuilder>()) parking->ReattachExitParkingPaths();
}

void RoadTools::MovePedestrianNode(PedestrianNode& node, const Vec3& position) {
    PedestrianNodeCreator& footpaths = Footpaths();
    const bool movesAll = footpaths.selectionMode == PedestrianNodeCreator::SelectionMode::Multiple &&
                          footpaths.multipleHandleType == PedestrianNodeCreator::MultipleHandleType::Single &&
                          footpaths.IsSelected(node);
    if (movesAll) footpaths.MoveMultipleSelectedNodesPosition(position - node.Owner().Position());
    else node.Owner().SetPosition(position);
}

float RoadTools::TurnStepOf(Object& picked) {
    const RoadSegmentCreator* creator = CreatorOf(picked);
    return creator && !PartOf<RoadSegment>(picked) ? static_cast<float>(creator->roundAngle) : 90;
}

// After a quarter turn each arm sees its street. After any other one, a street goes to the arm that looks at it most.
static void JoinAsTheyLook(const RoadSegmentCreator& junction, std::vector<TrafficNode*> arms,
                           const std::vector<TrafficNode*>& ends) {
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    for (TrafficNode* arm : arms) arm->LeaveNeighbour();
    for (TrafficNode* end : ends) {
        if (!end || !roads || arms.empty()) continue;
        const Vec3 way = Normalized(end->Owner().Position() - junction.Owner().Position());
        const auto arm =
            std::ranges::max_element(arms, {}, [&](const TrafficNode* one) { return Dot(one->Owner().Forward(), way); });
        roads->Join(**arm, *end);
        arms.erase(arm);
    }
}

// Turned farther, the lanes of a drawn street would change sides before its end.
static bool LooksAlongStreet(const TrafficNode& end, const RoadSegmentCreator& segment, const Quat& rotation) {
    constexpr float LeastCosine = 0.8f;
    const std::vector<Vec3> line = segment.IsParkingPlace(end) ? std::vector<Vec3>() : segment.drawnStreet.Line();
    if (line.empty()) return true;
    const bool isFirst = segment.GetNodeIndex(end) == 0;
    const Vec3 out = isFirst ? line[0] - line[1] : line.back() - line[line.size() - 2];
    return Dot(NormalizedSafe(Flat(out)), rotation * Forward) > LeastCosine;
}

void RoadTools::Turn(Object& picked, float degrees) {
    SceneObject& object = ObjectOf(picked);
    RoadSegmentCreator* creator = CreatorOf(picked);
    const Quat rotation = AngleAxis(degrees, Up) * object.Rotation();
    if (ParkingLineBuilder* draft = DraftOf(picked)) return draft->TurnLine(degrees);
    if (auto* node = object.Get<TrafficNode>(); node && creator) {
        if (LooksAlongStreet(*node, *creator, rotation)) creator->MoveTrafficNode(*node, object.Position(), rotation);
        else Log::Information("The end of a street looks along it. Drag its points, or the end, to turn it.");
        return;
    }
    if (auto* post = object.Get<TrafficLightObject>(); post && creator && creator->lights.TurnLight(*post, degrees)) return;
    if (auto* segment = object.Get<RoadSegment>()) {
        const bool wasConnected = IsConnected(object), isQuarter = std::abs(std::remainder(degrees, 90.0f)) < 1;
        const std::vector<TrafficNode*> arms = creator && !isQuarter ? creator->Arms() : std::vector<TrafficNode*>();
        for (TrafficNode* arm : arms) StraightenToJunction(*arm);
        std::vector<TrafficNode*> ends;
        for (const TrafficNode* arm : arms) ends.push_back(NeighbourOf(*arm));
        const auto wereJoined = std::ranges::count_if(ends, [](const TrafficNode* end) { return end != nullptr; });
        Placer().RotateSegment(*segment, {0, degrees, 0});
        if (!arms.empty()) {
            JoinAsTheyLook(*creator, arms, ends);
            LeadParkedStreetsAnew(*creator);
            LeadStreetsAnew(*creator, Placer());  // where they are connected first, their ends give way to lanes that lie aside
        }
        if (wasConnected) ConnectMoved(picked);
        const auto isJoined = [](const TrafficNode* arm) { return NeighbourOf(*arm) != nullptr; };
        if (!arms.empty() && std::ranges::count_if(creator->Arms(), isJoined) < wereJoined)
            throw ChangeRefused("The streets of this junction have no room to follow it there, so nothing was turned.");
    } else if (CanMove(picked)) {
        object.SetRotation(rotation);
    }
}

// Removing.

Object* RoadTools::Delete(Object& picked) {
    SceneObject& object = ObjectOf(picked);
    if (ParkingLineBuilder* draft = DraftOf(picked)) draft->DiscardDraft();
    else if (const auto control = ControlNodeOf(picked)) return DeleteControlNode(picked, *control->Line, control->Index);
    else if (auto* node = object.Get<TrafficNode>(); node && CreatorOf(picked)) return DeleteArm(*node, *CreatorOf(picked));
    else if (auto* walked = object.Get<PedestrianNode>()) DeletePedestrianNode(*walked);
    else if (auto* segment = object.Get<RoadSegment>()) DeleteSegment(*segment);
    else if (auto* path = object.Get<Path>()) return DeletePath(*path);
    else DestroyNow(&object);
    return nullptr;  // so that a second press does not take the whole segment
}

Object* RoadTools::DeleteControlNode(Object& picked, Path& line, int index) {
    if (line.pathCurveType != PathCurveType::StraightLine || index == 0 || index + 1 == std::ssize(line.nodes)) {
        Log::Information("This line cannot do without that control node.");
        return &picked;
    }
    RoadSegmentCreator* creator = CreatorOf(line);
    line.RemoveNodeAt(index);
    if (creator && creator->drawnStreet.CustomPath() == &line)
        creator->drawnStreet.RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/false);
    if (auto* parking = creator ? creator->Owner().Get<ParkingLineBuilder>() : nullptr)
        parking->ParkingRemovePathNode(line, index);
    return line.Owner().IsActive() ? static_cast<Object*>(&line) : creator;
}

static std::vector<Ref<RoadSegmentCreator>> StreetsBeyond(const std::vector<TrafficNode*>& arms) {
    std::vector<Ref<RoadSegmentCreator>> streets;
    for (const TrafficNode* arm : arms) {
        TrafficNode* end = NeighbourOf(*arm);
        if (auto* street = end ? CreatorOf(*end) : nullptr; street && street->drawnStreet.CustomPath())
            streets.emplace_back(*street);
    }
    return streets;
}

static std::vector<MovedEnd> StreetEndsBeyond(const std::vector<TrafficNode*>& arms) {
    std::vector<MovedEnd> ends;
    for (const TrafficNode* arm : arms) {
        TrafficNode* end = NeighbourOf(*arm);
        if (auto* street = end ? CreatorOf(*end) : nullptr; street && street->Arms().size() == 2)
            ends.push_back({*end, end->Owner().Position(), end->Owner().Rotation()});
    }
    return ends;
}

// Destroys those that no longer lead anywhere and are so short that people could only walk up and down beside them. It has to
// come after Connect(), which may join a short end to the rest of its street. False when none had to go.
static bool DestroyStumps(const std::vector<Ref<RoadSegmentCreator>>& streets, RoadSegmentPlacer& placer) {
    constexpr float Longest = 24;  // metres
    bool hasDestroyed = false;
    for (const Ref<RoadSegmentCreator>& street : streets) {
        if (!street || street->HasParkingPlaces() || street->drawnStreet.CustomPath()->GetPathLength() > Longest) continue;
        if (std::ranges::any_of(street->Arms(), [](const TrafficNode* end) { return NeighbourOf(*end); })) continue;
        placer.DestroySegment(*street->Owner().Get<RoadSegment>());
        hasDestroyed = true;
    }
    return hasDestroyed;
}

// A street that has lost the junction at its end, and joined no other one. Where two became one, an end is that of both now.
static void TellOfOpenEnds(const std::vector<MovedEnd>& ends) {
    constexpr float SamePlace = 10;  // metres
    for (const auto& [end, before, rotation] : ends) {
        // At a stop, a line says that no street leads on.
        if (!end || IsStop(end.Get()) || NeighbourOf(*end) || Distance(end->Owner().Position(), before) > SamePlace) continue;
        const Vec3 place = end->Owner().Position();
        if (end->HasLeftLanes()) {
            Log::Information("{} leads nowhere now: cars vanish at {:.0f}, {:.0f}. Lead it on, or delete it, too.",
                             PathInScene(*Ref(CreatorOf(*end))), place.x, place.z);
        } else {
            Log::Information(
                "{} has lost the street before it: no cars come to {:.0f}, {:.0f}. Lead one there, or delete it, too.",
                PathInScene(*Ref(CreatorOf(*end))), place.x, place.z);
        }
    }
}

// Two streets that led to a segment which is gone.
struct JoinOverGap {
    TrafficNode *From, *To;

    float Length() const { return Distance(From->Owner().Position(), To->Owner().Position()); }
    bool Crosses(const JoinOverGap& other) const {
        return VectorExtensions::FindSegmentCrossing(From->Owner().Position(), To->Owner().Position(),
                                                     other.From->Owner().Position(), other.To->Owner().Position())
            .has_value();
    }
};

// The streets that face each other across such a gap are one again. Of two that would cross there, the shorter way counts, or
// the older street.
static void JoinStreetsOverGap(const Stage& stage, const std::vector<MovedEnd>& ends) {
    constexpr float Farthest = 100, Opposite = -0.5f, Alike = 1;  // metres; a cosine; metres
    std::vector<JoinOverGap> gaps;
    const auto isOpenEnd = [&](const TrafficNode* node) {
        return std::ranges::any_of(ends, [&](const MovedEnd& one) { return one.Node == node; }) && !NeighbourOf(*node);
    };
    for (TrafficNode* end : stage.FindAll<TrafficNode>()) {
        TrafficNode* next = isOpenEnd(end) ? end->CastConnectedNode({.MaxConnectionLength = Farthest}) : nullptr;
        const auto isKnown = [&](const JoinOverGap& gap) { return gap.To == end; };
        if (next && isOpenEnd(next) && Dot(next->Owner().Forward(), end->Owner().Forward()) < Opposite &&
            std::ranges::none_of(gaps, isKnown))
            gaps.push_back({end, next});
    }
    for (auto gap = gaps.begin(); gap != gaps.end(); ++gap) {
        bool gives = false;
        for (auto other = gaps.begin(); other != gaps.end(); ++other) {
            const float longer = gap->Length() - other->Length();
            gives |= other != gap && gap->Crosses(*other) && (longer > Alike || (other < gap && longer > -Alike));
        }
        if (!gives) gap->From->Owner().GetInParents<RoadParent>()->Join(*gap->From, *gap->To);
    }
}

static void TakeStopFrom(TrafficNode& node) {
    if (!IsStop(&node)) return;
    node.trafficNodeType = TrafficNodeType::Default;
    node.customAchieveDistance = 0;
}

// Where a street goes on as another one, the two become one again. The stop there goes, but for one on the other side.
bool RoadTools::DeleteStop(TrafficNode& node, RoadSegmentCreator& segment) {
    std::optional<StreetSeam> seam = StreetSeam::At(node);
    if (!seam && !IsStop(&node)) return false;
    if (!seam && IsPieceWithStop(segment)) {
        DeleteSegment(*segment.Owner().Get<RoadSegment>());
        return true;
    }
    TrafficNode* next = NeighbourOf(node);
    TrafficNode& stop = IsStop(&node) || !IsStop(next) ? node : *next;
    const bool staysCut = IsStop(&node) && IsStop(next);
    TakeStopFrom(stop);
    if (!seam || staysCut) return true;
    seam->Close(Placer());
    Connect();
    return true;
}

Object* RoadTools::DeleteArm(TrafficNode& arm, RoadSegmentCreator& segment) {
    if (DeleteStop(arm, segment)) return nullptr;
    if (!segment.IsParkingPlace(arm) && !segment.drawnStreet.Line().empty()) {
        Log::Information("A street needs both of its ends.");
        return &arm;
    }
    const bool wasConnected = NeighbourOf(arm) != nullptr;
    const std::vector<Ref<RoadSegmentCreator>> beyond = StreetsBeyond({&arm});
    const std::vector<MovedEnd> ends = StreetEndsBeyond({&arm});
    segment.ConvertToCustom();
    segment.DestroyNode(arm);
    if (wasConnected) Connect();
    if (DestroyStumps(beyond, Placer())) Connect();
    TellOfOpenEnds(ends);
    return nullptr;
}

void RoadTools::DeletePedestrianNode(PedestrianNode& node) {
    if (Footpaths().selectionMode == PedestrianNodeCreator::SelectionMode::Multiple)
        Footpaths().HandleSelectedNodeButton(&node);
    else Footpaths().Delete(node);
}

// Whoever deletes a drawn street wants a gap there.
static void KeepGap(const std::vector<Ref<TrafficNode>>& neighbours) {
    for (const Ref<TrafficNode>& node : neighbours) {
        if (!node) continue;
        node->hasLostStreet = true;
        TakeStopFrom(*node);
    }
}

// A stop lies at an end of the street, or at the next one before that.
static void TellOfLostStops(const std::vector<TrafficNode*>& ends) {
    long count = std::ranges::count_if(ends, IsStop);
    for (const TrafficNode* end : ends) count += IsStop(NeighbourOf(*end));
    if (count == 1) Log::Information("The stop beside this street went with it.");
    if (count > 1) Log::Information("The {} stops beside this street went with it.", count);
}

// One with parking places keeps its line in its lanes.
static bool IsStreet(const RoadSegmentCreator& creator) {
    return creator.drawnStreet.CustomPath() || creator.HasParkingPlaces();
}

// The arms that junctions only had for a street go with it.
void RoadTools::DeleteSegment(RoadSegment& segment) {
    RoadSegmentCreator* creator = CreatorOf(segment);
    const bool wasConnected = IsConnected(segment.Owner());
    const bool isStreet = creator && IsStreet(*creator);
    std::vector<Ref<TrafficNode>> neighbours;
    for (const TrafficNode* end : isStreet ? creator->Arms() : std::vector<TrafficNode*>())
        if (TrafficNode* neighbour = NeighbourOf(*end)) neighbours.push_back(neighbour);
    const std::vector<TrafficNode*> own = creator ? creator->Arms() : std::vector<TrafficNode*>();
    const std::vector<Ref<RoadSegmentCreator>> beyond = StreetsBeyond(own);
    const std::vector<MovedEnd> ends = StreetEndsBeyond(own);
    if (isStreet) TellOfLostStops(own);
    if (isStreet || !creator || !ReplaceByBend(*creator, Placer())) {
        Placer().DestroySegment(segment);
        if (!isStreet) JoinStreetsOverGap(GetStage(), ends);
    }
    for (const Ref<TrafficNode>& arm : neighbours)
        if (arm && arm->goesWithStreet) RemoveArm(*arm, Placer());
    KeepGap(neighbours);
    if (wasConnected) Connect();  // its neighbours may see each other now
    if (DestroyStumps(beyond, Placer())) Connect();
    TellOfOpenEnds(ends);
}

Object* RoadTools::DeletePath(Path& path) {
    RoadSegmentCreator* creator = CreatorOf(path);
    const auto isPlace = [&](const Ref<TrafficNode>& node) { return node && creator->IsParkingPlace(*node); };
    if (creator && IsStreet(*creator) && !isPlace(path.sourceTrafficNode) && !isPlace(path.connectedTrafficNode))
        return Delete(*creator);  // a click on a street picks one of its lanes
    if (IsOnlyWayOfItsLane(path)) {
        Log::Information("Its lane has no other way. Cars would stand there.");
        return &path;
    }
    if (creator && path.HasCustomLight()) creator->lights.RemoveArrow(path);
    PathHelper::RemovePath(path);
    return nullptr;
}

// After a change.

static void SayThatPlacesKeepLanes(const RoadSegmentCreator& street) {
    Log::Warning("{} has parking places, so its lanes stay as they are. Remove the places first.", PathInScene(street));
}

static void KeepToLanesOfEnd(Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    const int lanes = end ? end->GetLaneCount(path.EndsInExternalLane()) : 0;
    const int typed = path.connectedLaneIndex;
    if (lanes == 0 || path.pathConnectionType == PathConnectionType::PathPoint) return;
    path.connectedLaneIndex = std::clamp(typed, 0, lanes - 1);
    if (path.connectedLaneIndex == typed) return;
    if (lanes == 1) Log::Information("{} has only the lane 0.", PathInScene(*end));
    else Log::Information("{} has the lanes 0 to {}.", PathInScene(*end), lanes - 1);
}

void RoadTools::AfterChange(Component& component, std::string_view field) {
    Use(component);
    RoadSegmentCreator* creator = CreatorOf(component);
    if (&component == creator) {
        if (field == "shouldRevertDirection" && creator->HasParkingPlaces()) {
            creator->shouldRevertDirection = !creator->shouldRevertDirection;
            return SayThatPlacesKeepLanes(*creator);
        }
        creator->drawnStreet.joinsLanes = false;
        if (field == "straightRoadPriority") GivePriority(*creator);
        if (field == "oneWay" || field == "shouldRevertDirection") RebuildOtherWay(*creator);
        else if (!field.starts_with("autoSnap") && field != "roundAngle") Rebuild(*creator);
    } else if (auto* node = dynamic_cast<TrafficNode*>(&component)) {
        const bool hasOtherLanes = creator && (field == "laneCount" || field == "isOneWay" || field == "isEndOfOneWay");
        if (hasOtherLanes && creator->HasParkingPlaces()) {
            TakeLaneChangeBack(*node, field);
            return SayThatPlacesKeepLanes(*creator);
        }
        node->Resize();
        RemovePathsAgainst(*node);
        if (creator) creator->UpdatePaths(*node);
        if (hasOtherLanes) AfterLaneChange(*creator, *node);
    } else if (auto* path = dynamic_cast<Path*>(&component)) {
        if (field == "connectedLaneIndex") KeepToLanesOfEnd(*path);
        PathHelper::PutEndsOnLanes(*path);
        if (field == "pathSpeedLimit") path->ResetSpeedLimit();
    }
}

void RoadTools::AfterLaneChange(RoadSegmentCreator& segment, const TrafficNode& node) {
    if (segment.drawnStreet.CustomPath()) {  // all of it has the same lanes
        segment.laneCount = node.laneCount;
        segment.drawnStreet.oneWay = node.isOneWay;
        if (node.isOneWay) segment.shouldRevertDirection = (segment.GetNodeIndex(node) == 0) == node.isEndOfOneWay;
        segment.drawnStreet.joinsLanes = false;
        return RebuildOtherWay(segment);
    }
    MakeRoomForLanes(segment);
}

// A ring has the same lanes all round. All of its streets change before anything between them is laid anew, since an end that
// makes room for merging lanes stays where it went.
static void RecalculateWithRing(RoadSegmentCreator& street) {
    const std::vector<RingPart> rest = RestOfRing(street);
    street.Recalculate();
    const auto lanesOf = [](RoadSegmentCreator& one) {
        return std::tie(one.laneCount, one.customLaneWidth, one.dividerWidth, one.drawnStreet.oneWay,
                        one.shouldRevertDirection);
    };
    for (const auto& [part, runsAlike] : rest) {
        const bool reverts = street.shouldRevertDirection == runsAlike;
        const auto wanted =
            std::tuple(street.laneCount, street.customLaneWidth, street.dividerWidth, street.drawnStreet.oneWay, reverts);
        if (lanesOf(*part) == wanted) continue;
        lanesOf(*part) = wanted;
        part->Recalculate();
    }
}

// When a drawn street gets another direction, so do the arms before its ends, or cars would turn into it from its end.
void RoadTools::RebuildOtherWay(RoadSegmentCreator& street) {
    std::array<Ref<TrafficNode>, 2> arms;
    for (const int end : {0, 1}) {
        const TrafficNode* node = street.drawnStreet.CustomPath() ? street.TryToGetNode(end) : nullptr;
        TrafficNode* arm = node ? NeighbourOf(*node) : nullptr;
        const RoadSegmentCreator* junction = arm ? CreatorOf(*arm) : nullptr;
        if (junction && junction->Arms().size() > 2 && !junction->HasParkingPlaces()) arms[end] = arm;
    }
    KeepNeighbours(street, [&] {
        RecalculateWithRing(street);
        for (const int end : {0, 1}) {
            if (!arms[end]) continue;
            const TrafficNode& node = *street.TryToGetNode(end);
            arms[end]->isOneWay = node.isOneWay;
            arms[end]->isEndOfOneWay = node.isOneWay && !node.isEndOfOneWay;
            arms[end]->Resize();
            RemovePathsAgainst(*arms[end]);
            CreatorOf(*arms[end])->ConvertToCustom();
            CreatorOf(*arms[end])->RebuildJunction();
        }
    });
}

void RoadTools::MakeRoomForLanes(RoadSegmentCreator& junction) {
    KeepNeighbours(junction, [&] {
        junction.ConvertToCustom();
        junction.SpreadArms();
        junction.RebuildJunction();
    });
}

void RoadTools::Rebuild(RoadSegmentCreator& creator) {
    KeepNeighbours(creator, [&] { RecalculateWithRing(creator); });
}

// Joins the segment to its neighbours again after the work. The rays that connect segments miss those that were dragged aside.
void RoadTools::KeepNeighbours(RoadSegmentCreator& segment, const std::function<void()>& work) {
    std::vector<std::pair<int, Ref<TrafficNode>>> neighbours;  // by the local index of the arm
    for (const TrafficNode* arm : segment.Arms()) {
        if (TrafficNode* neighbour = NeighbourOf(*arm)) neighbours.emplace_back(arm->tempCreatorLocalIndex, neighbour);
    }
    work();
    auto* roads = segment.Owner().GetInParents<RoadParent>();
    for (const auto& [index, neighbour] : neighbours) {
        if (TrafficNode* arm = segment.FindNode(index); arm && neighbour && roads) roads->Join(*arm, *neighbour);
    }
    if (!neighbours.empty()) Connect();
}

void RoadTools::ConnectAndBake() {
    Connect();
    for (RoadParent* roads : GetStage().FindAll<RoadParent>()) {
        roads->BakePathData();
        roads->WarnOfTraps();
    }
}

}  // namespace city
