#include "city/core/Groups.h"
#include "city/traffic/route/TrafficNoTargetUtils.h"
#include "city/traffic/route/TrafficNodeChoice.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficSwitchTargetNodeSystem;

namespace {

void SetNext(TrafficDestinationComponent& destination, Entity node, int path, int changeLanePath = -1,
             PathConnectionType type = PathConnectionType::TrafficNode, bool isShort = false) {
    destination.NextDestinationNode = node;
    destination.NextGlobalPathIndex = path;
    destination.NextChangeLanePathIndex = changeLanePath;
    destination.NextPathConnectionType = type;
    destination.NextShortPath = isShort;
}

}  // namespace

// Chooses for every car that asks what comes after its destination.
struct TrafficFindNextTrafficNodeSystem : System {
    Query<TrafficDestinationComponent, TrafficStateComponent, const TrafficPathComponent, const TrafficTypeComponent,
          Touch<TrafficNextTrafficNodeRequestTag>, Touch<TrafficIdleTag>,
          On<TrafficNextTrafficNodeRequestTag, TrafficDefaultTag>>
        cars_{Required};
    Query<On<TrafficTag, TrafficNodeLinkedComponent>> parked_;
    Singleton<PathGraph> graph_;
    Setting<TrafficDestinationConfigReference> config_;
    Setting<TrafficObstacleConfigReference> obstacleConfig_;
    Setting<TrafficSpawnerConfigBlobReference> spawner_;
    Setting<TrafficGeneralSettingsReference> features_;
    MaybeSetting<PedestrianGeneralSettingsReference> people_;  // says whether parking is on

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const PathGraph& graph = *graph_;
        const float shortPath = obstacleConfig_->ShortPathLength;
        const bool mayPark = (!people_ || people_->ParkingSupport) && parked_.Count() < spawner_->MaxParkingCarsCount;
        const bool canChangeLane = features_->ChangeLaneSupport;
        const float now = static_cast<float>(Time().Elapsed);
        const ParallelCommands commands = Commands(CommandPoint::BeginSimulation).Parallel();

        cars_.Parallel([&](Step at, TrafficDestinationComponent& destination, TrafficStateComponent& state,
                           const TrafficPathComponent& path, const TrafficTypeComponent& type,
                           Touch<TrafficNextTrafficNodeRequestTag> request, Touch<TrafficIdleTag> idle) {
            const Entity node = destination.DestinationNode;
            if (destination.PathConnectionType == PathConnectionType::PathPoint) {
                if (ContinueOnJoinedPath(graph, path.CurrentGlobalPathIndex, destination)) request.Switch(false);
                return;
            }
            request.Switch(false);
            if (const auto* exit = ChooseNextNode(entities, graph, node, {at.Self.Index, now, type.TrafficGroup, mayPark})) {
                const PathData& next = graph.GetPathData(exit->GlobalPathIndex);
                return SetNext(destination, exit->ConnectedNodeEntity, exit->GlobalPathIndex, -1, next.PathConnectionType,
                               next.PathLength < shortPath);
            }
            if (canChangeLane && ContinueOnParallelPath(graph, type.TrafficGroup, destination)) return;

            const auto* settings = entities.TryGet<const TrafficNodeSettingsComponent>(node);
            if (!settings || (destination.CurrentNode == node && settings->TrafficNodeType != TrafficNodeType::DestroyVehicle))
                TrafficNoTargetUtils::AddNoTarget(commands.At(at.SortKey), at.Self, state, idle, config_->NoDestinationReact);
            SetNext(destination, {}, -1);
        });
    }

    // The current path ends in the middle of another. False while the node at the other path's beginning is not loaded.
    bool ContinueOnJoinedPath(const PathGraph& graph, int current, TrafficDestinationComponent& destination) const {
        const EntityManager& entities = Entities();
        const int joined = graph.Exist(current) ? graph.GetPathData(current).ConnectedPathIndex : -1;
        if (joined == -1) {
            SetNext(destination, destination.NextDestinationNode, destination.NextGlobalPathIndex);
            return true;
        }
        if (!entities.Has<PathConnectionElement>(destination.DestinationNode)) return false;
        const auto exits = entities.TryGet<PathConnectionElement>(destination.DestinationNode);
        const auto exit = std::ranges::find(exits, joined, &PathConnectionElement::GlobalPathIndex);
        SetNext(destination, exit == exits.end() ? Entity() : exit->ConnectedNodeEntity, joined);
        return true;
    }

    // The way on from this lane is closed to such cars, but perhaps not the one beside: the car changes over at the node. Where
    // only the place behind is taken, it waits.
    bool ContinueOnParallelPath(const PathGraph& graph, TrafficGroupType group,
                                TrafficDestinationComponent& destination) const {
        const EntityManager& entities = Entities();
        for (const PathConnectionElement& exit : entities.TryGet<PathConnectionElement>(destination.DestinationNode)) {
            if (!exit.ConnectedNodeEntity || IsCutOff(entities, graph, exit)) continue;
            const PathData& path = graph.GetPathData(exit.GlobalPathIndex);
            if (path.IsAvailable(group)) continue;
            for (const int parallel : graph.GetParallelPaths(path)) {
                if (!graph.GetPathData(parallel).IsAvailable(group)) continue;
                SetNext(destination, exit.ConnectedNodeEntity, exit.GlobalPathIndex, parallel, path.PathConnectionType);
                return true;
            }
        }
        return false;
    }
};
SYSTEM(TrafficFindNextTrafficNodeSystem).In<TrafficProcessNodeGroup>().After<TrafficSwitchTargetNodeSystem>().WithWorld();

}  // namespace city
