#include "city/player/PlayerTrafficControl.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/SimulationBootstrap.h"
#include "city/graph/PathGraph.h"
#include "city/player/riding/PlayerTrafficControlSystems.h"
#include "city/traffic/TrafficControlUtils.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "engine/base/Log.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

struct PlayerTrafficSwitchTargetNodeSystem;

COMPONENT(TrackingPointFactory) { field("trackingPointPrefab", &TrackingPointFactory::trackingPointPrefab); }
COMPONENT(TrackingCameraService) { field("trackingPointFactory", &TrackingCameraService::trackingPointFactory); }
COMPONENT(PlayerSpawnTrafficControlService) {
    using T = PlayerSpawnTrafficControlService;
    field.Inject<&T::Construct>();
    field("trackingCameraService", &T::trackingCameraService);
    field("trafficNodeEntitySelectorService", &T::trafficNodeEntitySelectorService);
    field("carModel", &T::carModel).Range(0, 1000).Help("Its number among all models, from 0");
}

// An arrow on the road below each button.
static Mesh WayArrow() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFC93C));
    constexpr float Height = 0.02f;
    build.Quad({-0.35f, Height, -1.6f}, {-0.35f, Height, 0.3f}, {0.35f, Height, 0.3f}, {0.35f, Height, -1.6f});
    build.Triangle({-1, Height, 0.3f}, {0, Height, 1.6f}, {1, Height, 0.3f});
    return build.Take(/*decal=*/9);
}
MESH("WayArrow", WayArrow);

// --- what the cameras follow ---

SceneObject& TrackingPointFactory::Spawn(const Vec3& position, const Quat& rotation) const {
    SceneObject& point = GetStage().Copy(*trackingPointPrefab).Owner();
    point.SetPositionAndRotation(position, rotation);
    return point;
}

SceneObject& TrackingCameraService::TrackingPoint() {
    if (!trackingPoint_) trackingPoint_ = trackingPointFactory->Spawn(Zero, Identity);
    return *trackingPoint_;
}

// After traffic has moved, or the point would trail by a whole frame.
void TrackingCameraService::OnLateFrame() {
    const World* world = World::FindDefault();
    const auto* place = world ? world->Entities().TryGet<LocalToWorld>(targetEntity_) : nullptr;
    if (place) TrackingPoint().SetPositionAndRotation(place->Position, place->Rotation);
}

// --- the car ---

void PlayerSpawnTrafficControlService::Initialize() {
    spawnPoint.SubscribeBinding();
    trafficNodeEntitySelectorService->Initialize();
    using namespace DefaultWorldUtils;
    CreateAndAddSystemManaged<PlayerTrafficControlInitSystem>()->Initialize(*this);
    CreateAndAddSystemManaged<PlayerTrafficNextSwitchTargetNodeSystem>()->Initialize(*this);
    CreateAndAddSystemUnmanaged<PlayerTrafficSwitchTargetNodeSystem>();
}

void PlayerSpawnTrafficControlService::Spawn() {
    if (spawnPoint.Id == 0) Log::Error("PlayerSpawnTrafficControlService. SpawnPoint not assigned.");
    playerActorTracker_->SetActor(&trackingCameraService->TrackingPoint());
    StartRoutine(PlayerTrafficSpawn());
}

// The start-up waits for the player before it launches traffic. So the car comes later.
Routine PlayerSpawnTrafficControlService::PlayerTrafficSpawn() {
    co_await While([this] { return !spawnPoint.IsInitialized(); });
    trackingCameraService->SetPoint(spawnPoint.GetPosition());
    co_await While([this] {
        const auto* city = GetStage().FindFirst<CityBootstrapBase>();
        return city && city->Progress() < 1;
    });
    Entity car;
    while (!(car = TryToSpawn())) co_await NextFrame();
    DefaultWorldUtils::EntityManager().Add<TrafficPlayerSelected>(car);
}

// In the first gap of a street that begins at the lane.
Entity PlayerSpawnTrafficControlService::TryToSpawn() const {
    constexpr float Step = 5;  // metres
    World& world = DefaultWorldUtils::DefaultWorld();
    const Entity prefab = TrafficSpawnUtils::FindPrefab(world.Entities(), carModel);
    const Vec3 size = prefab ? world.Entities().Get<BoundsComponent>(prefab).Size : Zero;
    const auto& graph = world.Entities().Single<PathGraph>();
    for (const PathConnectionElement& way : world.Entities().TryGet<PathConnectionElement>(spawnPoint.Entity())) {
        const int path = way.GlobalPathIndex;
        for (float distance = size.z; distance < graph.GetPathData(path).PathLength; distance += Step) {
            if (TrafficSpawnUtils::HasRoom(world, size, path, distance)) {
                return TrafficSpawnUtils::Spawn(
                    world.Entities(), carModel,
                    TrafficSpawnUtils::OnPath(graph, world.Entities().Single<RuntimePathDataRef>(), path, distance));
            }
        }
    }
    return {};
}

void PlayerSpawnTrafficControlService::BindCar(Entity car) {
    currentCarEntity_ = car;
    trackingCameraService->SetEntity(car);
    UpdateNext();
}

void PlayerSpawnTrafficControlService::OnFrame() {
    const World* world = World::FindDefault();
    // Whoever chooses nothing holds nobody up.
    const auto way =
        world ? TrafficControlUtils::GetDriversWay(world->Entities(), currentCarEntity_, world->Time().Elapsed) : std::nullopt;
    if (way) Choose(*way);
    ShowLanes();
    // Without any buttons of ours, the selector would offer all lanes in view.
    trafficNodeEntitySelectorService->draw = !nextNodeButtons_.empty() || !laneButtons_.empty();
}

// --- its ways and lanes ---

namespace {

using Button = EntitySceneSelectorServiceBase::SceneEntityData;

// A key for each lane beside the car's, apart from those of the ways on.
int KeyOfLane(int lane) { return -1 - lane; }

std::span<const int> LanesBeside(const engine::EntityManager& entities, Entity car) {
    const auto* path = entities.TryGet<TrafficPathComponent>(car);
    const auto* graph = entities.TrySingle<PathGraph>();
    return path && graph && graph->Exist(path->CurrentGlobalPathIndex) ? graph->GetParallelPaths(path->CurrentGlobalPathIndex)
                                                                       : std::span<const int>();
}

// How far along the ways their buttons stand. In a crossing, all ways begin at one point, where buttons would hide each other.
float OffsetOfButtons(const PathGraph& graph, std::span<const PathConnectionElement> ways) {
    constexpr float Apart = 7, Farthest = 40;  // metres
    const auto isClear = [&](float distance) {
        for (size_t i = 0; i < ways.size(); ++i) {
            for (size_t j = 0; j < i; ++j) {
                if (Distance(graph.GetPositionOnRoad(ways[i].GlobalPathIndex, distance).Position,
                             graph.GetPositionOnRoad(ways[j].GlobalPathIndex, distance).Position) < Apart)
                    return false;
            }
        }
        return true;
    };
    float distance = PlayerSpawnTrafficControlService::ButtonOffsetDistance;
    while (distance < Farthest && !isClear(distance)) ++distance;
    return distance;
}

// A way that bends by less than 30 degrees leads straight on.
std::string NameOfWay(const PathGraph& graph, int path) {
    const Vec3 in = graph.GetPositionOnRoad(path, 0).Direction;
    const Vec3 out = graph.GetPositionOnRoad(path, graph.GetPathData(path).PathLength).Direction;
    const float toTheRight = Cross(in, out).y;
    if (std::abs(toTheRight) < 0.5f) return Dot(in, out) > 0 ? "Straight on" : "Back";
    return toTheRight > 0 ? "Right" : "Left";
}

// Beside the car's own lane: the car itself may stand across it.
std::string NameOfLane(const engine::EntityManager& entities, Entity car, int lane) {
    const auto& graph = entities.Single<PathGraph>();
    const PositionOnRoad own = graph.GetPositionOnRoad(entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex, 0);
    const Vec3 aside = graph.GetPositionOnRoad(lane, 0).Position - own.Position;
    return Cross(own.Direction, aside).y > 0 ? "Right lane" : "Left lane";
}

}  // namespace

// Where only one way leads on, there is nothing to choose: the car would wait for it in the middle of a crossing.
void PlayerSpawnTrafficControlService::UpdateNext() {
    const auto* to = DefaultWorldUtils::EntityManager().TryGet<TrafficDestinationComponent>(currentCarEntity_);
    if (!to || TrafficControlUtils::IsChangingLane(DefaultWorldUtils::EntityManager(), currentCarEntity_)) return ShowWays({});
    if (to->NextDestinationNode) {
        const bool isShown = nextNodeButtons_.size() == 1 && nextNodeButtons_[0]->BindingID == to->NextGlobalPathIndex;
        return isShown ? void() : ShowWays({});
    }
    const std::vector<PathConnectionElement> ways =
        TrafficControlUtils::GetWaysOn(DefaultWorldUtils::EntityManager(), currentCarEntity_);
    if (ways.size() == 1) return Take(ways.front());
    const auto& graph = DefaultWorldUtils::EntityManager().Single<PathGraph>();
    const float offset = OffsetOfButtons(graph, ways);
    Buttons buttons;
    for (const PathConnectionElement& way : ways) {
        const PositionOnRoad at = graph.GetPositionOnRoad(way.GlobalPathIndex, offset);
        buttons.push_back(std::make_shared<Button>(Button{.BindingID = way.GlobalPathIndex,
                                                          .Position = at.Position,
                                                          .Rotation = LookRotation(at.Direction),
                                                          .OnClick = [this, way] { Choose(way); },
                                                          .Text = NameOfWay(graph, way.GlobalPathIndex)}));
    }
    ShowWays(std::move(buttons));
}

void PlayerSpawnTrafficControlService::ShowWays(Buttons buttons) {
    nextNodeButtons_ = std::move(buttons);
    trafficNodeEntitySelectorService->SetSelectedEntities(nextNodeButtons_);
}

void PlayerSpawnTrafficControlService::Take(const PathConnectionElement& way) {
    TrafficControlUtils::TakeWay(DefaultWorldUtils::EntityManager(), currentCarEntity_, way);
    ShowWays({});
}

// Its button stays until the car is there, and says so.
void PlayerSpawnTrafficControlService::Choose(const PathConnectionElement& way) {
    const auto button = std::ranges::find(nextNodeButtons_, way.GlobalPathIndex, &Button::BindingID);
    if (button == nextNodeButtons_.end()) return;
    std::string name = (*button)->Text;
    name[0] = static_cast<char>(std::tolower(name[0]));
    Button chosen{.BindingID = way.GlobalPathIndex,
                  .Position = (*button)->Position,
                  .Rotation = (*button)->Rotation,
                  .Text = "Next: " + name};
    Take(way);
    ShowWays({std::make_shared<Button>(std::move(chosen))});
}

// The buttons move along with the car. Each stands where the car would come into that lane.
void PlayerSpawnTrafficControlService::ShowLanes() {
    const World* world = World::FindDefault();
    Buttons buttons;
    for (const int lane : world ? LanesBeside(world->Entities(), currentCarEntity_) : std::span<const int>()) {
        const std::optional<Vec3> point = TrafficControlUtils::GetLanePoint(world->Entities(), currentCarEntity_, lane);
        if (!point) continue;
        const auto& car = world->Entities().Get<LocalTransform>(currentCarEntity_);
        const Vec3 way = *point - car.Position;
        const auto change = [this, lane] {
            if (TrafficControlUtils::ChangeLane(DefaultWorldUtils::EntityManager(), currentCarEntity_, lane)) UpdateNext();
        };
        buttons.push_back(std::make_shared<Button>(Button{.BindingID = KeyOfLane(lane),
                                                          .Position = *point,
                                                          .Rotation = LookRotation(way),
                                                          .OnClick = change,
                                                          .Text = NameOfLane(world->Entities(), currentCarEntity_, lane)}));
    }
    if (std::ranges::equal(buttons, laneButtons_, {}, &Button::BindingID, &Button::BindingID)) {
        for (size_t i = 0; i < buttons.size(); ++i) {
            laneButtons_[i]->Position = buttons[i]->Position;
            laneButtons_[i]->Rotation = buttons[i]->Rotation;
        }
        return;
    }
    laneButtons_ = std::move(buttons);
    trafficNodeEntitySelectorService->SetSelectedEntities(laneButtons_, LaneButtonKey);
}

}  // namespace city
