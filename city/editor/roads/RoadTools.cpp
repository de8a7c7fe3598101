#include "city/editor/roads/RoadTools.h"

#include "city/editor/roads/PickedRoads.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/PathHelper.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "engine/base/Log.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

template <typename T>
T* LoadConfig(const char* name) {
    return Assets::Load<T>(fmt::format("{}{}", CityEditorBookmarks::CITY_EDITOR_CONFIGS_PATH, name));
}

}  // namespace

RoadSegmentCreator* CreatorOf(Object& picked) {
    return ObjectOf(picked).GetInParents<RoadSegmentCreator>(/*includeInactive=*/true);
}

ParkingLineBuilder* DraftOf(Object& picked) {
    auto* parking = dynamic_cast<ParkingLineBuilder*>(&picked);
    return parking && parking->parkingBuilderMode ? parking : nullptr;
}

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

bool IsPieceWithStop(const RoadSegmentCreator& segment) {
    constexpr float Longest = 40;  // metres
    const std::vector<TrafficNode*> arms = segment.Arms();
    return arms.size() == 2 && !segment.HasParkingPlaces() &&
           std::ranges::all_of(arms, [](const TrafficNode* arm) { return NeighbourOf(*arm) != nullptr; }) &&
           Distance(arms[0]->Owner().Position(), arms[1]->Owner().Position()) < Longest;
}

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

std::vector<std::string> RoadTools::TemplateNames() {
    std::vector<std::string> names = RoadSegmentPlacer::TemplateNames();
    std::ranges::move(TemplatePathsIn("Props"), std::back_inserter(names));
    return names;
}

SceneObject* RoadTools::Place(std::string_view templateName, const Vec3& position) {
    if (templateName.find('/') != templateName.npos) {  // a prop: segments are known by their names alone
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

void RoadTools::TakeLanes(RoadSegmentCreator& street, std::span<const Vec3> points, const TrafficNode& like) {
    const Vec3 place = like.Owner().Position();
    const bool beginsThere = Distance(points.front(), place) < Distance(points.back(), place);
    street.LaneSettings() = std::tuple(like.laneCount, like.laneWidth, like.DividerWidth(), like.isOneWay,
                                       like.isOneWay && beginsThere != like.isEndOfOneWay);
}

RoadSegmentCreator* RoadTools::AddStreet(std::span<const Vec3> points, const TrafficNode* like) {
    constexpr float Spacing = 3;  // metres, so that the footpaths follow every bend
    RoadSegmentCreator* street = AddGenerator(points.front());
    if (!street) return nullptr;
    street->Owner().SetName("Street");
    street->laneCount = 1;
    if (like) TakeLanes(*street, points, *like);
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

}  // namespace city
