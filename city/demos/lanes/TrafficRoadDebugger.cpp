#include "city/demos/lanes/TrafficRoadDebugger.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/SceneBootstrap.h"
#include "city/road/Path.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

namespace city {

RECORD(TrafficSpawnTestInfo) {
    using T = TrafficSpawnTestInfo;
    field("RelatedTrafficLightCrossroad", &T::RelatedTrafficLightCrossroad);
    field("Path", &T::Path);
    field("IdleCar", &T::IdleCar).Help("It stands where it was put");
    field("NormalizedPathPosition", &T::NormalizedPathPosition).Range(0, 1).Help("0 is the start of the path, 1 its end");
    field("SpawnDelay", &T::SpawnDelay).Range(0, 3600).Unit("s");
    field("TrafficNodeIndex", &T::TrafficNodeIndex).Hidden();
    field("PathLaneIndex", &T::PathLaneIndex).Hidden();
    field("PathIndexInLane", &T::PathIndexInLane).Hidden();
    field("IsExternal", &T::IsExternal).Hidden();
}
COMPONENT(TrafficRoadDebugger) {
    using T = TrafficRoadDebugger;
    field("spawnOnPlay", &T::spawnOnPlay).Help("Its cars appear when the city has started");
    field("autoClearOnSpawn", &T::autoClearOnSpawn).Help("The cars of the last time go first");
    field("spawnCarModel", &T::spawnCarModel).Range(0, 10000).Help("Its place in the collection of vehicles");
    field("disableLaneChanging", &T::disableLaneChanging).Help("Its cars stay in their lanes");
    field("TrafficSpawnTestInfos", &T::TrafficSpawnTestInfos).Label("Cars").OnChange<&T::OnListChanged>();
}
EDIT_ACTION(TrafficRoadDebugger, "Find lost paths", &TrafficRoadDebugger::CheckForNullPaths);

namespace {

// The first place from the start of the path at which no other test car will appear. None: the path is full.
std::optional<float> FreePlaceOn(const Path& path, const TrafficRoadDebugger& debugger) {
    constexpr float CarToCar = 9, HalfLane = 2;  // metres
    const float length = path.GetPathLength();
    for (float metres = 0; metres <= length; metres += CarToCar) {
        const auto place = TrafficRoadDebugger::GetSpawnData(path, metres / length);
        const auto isTaken = [&](const TrafficSpawnTestInfo& info) {
            const auto other =
                info.Path ? TrafficRoadDebugger::GetSpawnData(*info.Path, info.NormalizedPathPosition) : std::nullopt;
            if (!other) return false;
            const Vec3 way = Conjugate(place->Rotation) * (other->Position - place->Position);
            return std::abs(way.x) < HalfLane && std::abs(way.z) < CarToCar - 0.5f;
        };
        if (place && std::ranges::none_of(debugger.TrafficSpawnTestInfos, isTaken)) return metres / length;
    }
    return std::nullopt;
}

// The first one makes the scene's debugger.
void AddTestCar(Path& path) {
    auto* debugger = path.GetStage().FindFirst<TrafficRoadDebugger>();
    if (!debugger) {
        debugger = &path.GetStage().Create("Test cars").Add<TrafficRoadDebugger>();
        debugger->spawnOnPlay = true;
    }
    const std::optional<float> place = FreePlaceOn(path, *debugger);
    if (!place) return Log::Information("This path has no room for another car.");
    debugger->AddPath(path).NormalizedPathPosition = *place;
    Log::Information("A car will set out here when the city starts. The object '{}' has its settings.", debugger->Name());
}
EDIT_ACTION(Path, "Add a test car", AddTestCar, [](Path& path) { return path.SourceLaneIndex() >= 0; });

// Leaves the indexes at -1 when the path lies at no crossroad.
void FindIndexes(TrafficSpawnTestInfo& info) {
    info.TrafficNodeIndex = info.PathLaneIndex = info.PathIndexInLane = -1;
    const TrafficNode* node = info.Path ? info.Path->sourceTrafficNode.Get() : nullptr;
    if (!node || !node->trafficLightCrossroad) return;
    info.RelatedTrafficLightCrossroad = node->trafficLightCrossroad;
    const auto& nodes = node->trafficLightCrossroad->trafficNodes;
    const auto found = std::ranges::find(nodes, node, &Ref<TrafficNode>::Get);
    if (found != nodes.end()) info.TrafficNodeIndex = static_cast<int>(found - nodes.begin());
    info.IsExternal = info.Path->IsExternal();
    info.PathLaneIndex = node->GetLaneIndexOfPath(*info.Path, info.IsExternal);
    info.PathIndexInLane = node->GetLocalLaneIndexOfPath(*info.Path, info.IsExternal);
}

TrafficRoadSpawnDebuggerSystem& Debuggers() {
    return *DefaultWorldUtils::DefaultWorld().CreateSystem<TrafficRoadSpawnDebuggerSystem>();
}

}  // namespace

TrafficSpawnTestInfo& TrafficRoadDebugger::AddPath(Path& path) {
    TrafficSpawnTestInfo& info = TrafficSpawnTestInfos.emplace_back();
    info.Path = path;
    FindIndexes(info);
    return info;
}

void TrafficRoadDebugger::CheckForNullPaths() {
    for (TrafficSpawnTestInfo& info : TrafficSpawnTestInfos) {
        if (info.Path && info.TrafficNodeIndex < 0) FindIndexes(info);
        if (!info.RelatedTrafficLightCrossroad)
            info.RelatedTrafficLightCrossroad = Owner().GetInChildren<TrafficLightCrossroad>();
        if (info.Path || !info.RelatedTrafficLightCrossroad || info.PathIndexInLane < 0) continue;
        const auto& nodes = info.RelatedTrafficLightCrossroad->trafficNodes;
        const auto node = static_cast<size_t>(info.TrafficNodeIndex);
        if (node < nodes.size() && nodes[node]) {
            info.Path = TrafficNodeExtension::GetPathByLocalIndex(*nodes[node], info.PathLaneIndex, info.PathIndexInLane,
                                                                  info.IsExternal);
        }
    }
}

void TrafficRoadDebugger::ResolvePathIndexes() {
    for (TrafficSpawnTestInfo& info : TrafficSpawnTestInfos)
        if (info.Path && info.Path->sourceTrafficNode) FindIndexes(info);
}

std::optional<TrafficRoadDebugger::SpawnData> TrafficRoadDebugger::GetSpawnData(const Path& path, float normalizedLength) {
    const float distance = path.GetPathLength() * normalizedLength;
    float passed = 0;  // summed up as the length is, or rounding would lose the end of the path
    for (size_t next = 1; next < path.wayPoints.size(); ++next) {
        const Vec3 from = path.wayPoints[next - 1]->Owner().Position(), way = path.wayPoints[next]->Owner().Position() - from;
        const float before = std::exchange(passed, passed + Length(way));
        if (passed < distance) continue;
        const Vec3 along = NormalizedSafe(way);
        return SpawnData{.Position = from + along * (distance - before),
                         .Rotation = LookRotation(path.wayPoints[next - 1]->backwardDirection ? -along : along),
                         .TargetWaypointIndex = static_cast<int>(next)};
    }
    return std::nullopt;
}

void TrafficRoadDebugger::OnListChanged() {
    ResolvePathIndexes();
    if (!IsLoaded()) return;
    for (DebugRoadLaneElement& lane : DefaultWorldUtils::EntityManager().Buffer<DebugRoadLaneElement>(debuggerEntity_)) {
        if (lane.ListIndex < std::ssize(TrafficSpawnTestInfos))
            lane.NormalizedPathPosition = TrafficSpawnTestInfos[lane.ListIndex].NormalizedPathPosition;
    }
}

void TrafficRoadDebugger::OnStart() {
    Debuggers();
    if (spawnOnPlay) StartRoutine(SpawnWhenReady());
}

void TrafficRoadDebugger::Init(Entity entity) {
    debuggerEntity_ = entity;
    RuntimeCarModel = spawnCarModel;
}

bool TrafficRoadDebugger::IsLoaded() const {
    const World* world = World::FindDefault();
    return world && world->Entities().Exists(debuggerEntity_);
}

Routine TrafficRoadDebugger::SpawnWhenReady() {
    const auto* bootstrap = GetStage().FindFirst<ISceneBootstrap>();
    co_await Until([=, this] { return IsLoaded() && (!bootstrap || bootstrap->Progress() == 1); });
    Spawn();
}

void TrafficRoadDebugger::Spawn() {
    if (!autoClearOnSpawn || GetSpawnedCars().empty()) return SpawnNow();
    Clear();
    StartRoutine(SpawnAtEndOfFrame());
}

Routine TrafficRoadDebugger::SpawnAtEndOfFrame() {
    co_await EndOfFrame();
    SpawnNow();
}

void TrafficRoadDebugger::SpawnNow() {
    if (IsLoaded()) Debuggers().Spawn(debuggerEntity_, RuntimeCarModel);
    else Log::Information("{}: no car appears, since its roads are not loaded", Name());
}

void TrafficRoadDebugger::Clear() {
    if (IsLoaded()) Debuggers().Clear(debuggerEntity_);
}

std::vector<Entity> TrafficRoadDebugger::GetSpawnedCars() const {
    std::vector<Entity> cars;
    if (!IsLoaded()) return cars;
    for (const SpawnedCarDataElement& car : DefaultWorldUtils::EntityManager().Get<SpawnedCarDataElement>(debuggerEntity_))
        cars.push_back(car.CarEntity);
    return cars;
}

}  // namespace city
