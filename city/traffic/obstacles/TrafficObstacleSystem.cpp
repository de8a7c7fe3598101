#include "city/core/Components.h"
#include "city/core/Groups.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/route/TrafficNodeChoice.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

using namespace TrafficObstacleUtils;

// Tells each car what it has to stop for, and how fast it may come near the car ahead. What it knows about the obstacles of
// others is a frame old.
struct TrafficObstacleSystem : System {
    Query<const TrafficPathComponent, const TrafficDestinationComponent, const LocalTransform, const BoundsComponent,
          const SpeedComponent, const TrafficStateComponent, const TrafficObstacleComponent,
          Maybe<const TrafficNodeLinkedComponent>, On<TrafficTag>>
        cars_{Required};
    Query<const LocalTransform, const TrafficChangeLaneComponent, const TrafficPathComponent,
          On<TrafficTag, TrafficChangingLaneEventTag>>
        changing_;
    Query<const TrafficPathComponent, TrafficObstacleComponent, On<TrafficTag, HasDriverTag>, NotOn<TrafficIdleTag>,
          NotOn<TrafficChangingLaneEventTag>, Absent<TrafficWagonComponent>>
        drivers_;
    Query<const TrafficChangeLaneComponent, TrafficObstacleComponent, On<TrafficTag, HasDriverTag, TrafficChangingLaneEventTag>>
        changingDrivers_;
    Singleton<PathGraph> graph_;
    Setting<TrafficObstacleConfigReference> config_;
    MaybeSetting<TrafficCommonSettingsConfigBlobReference> common_;
    MaybeSetting<TrafficAvoidanceConfigReference> avoidance_;
    MaybeSetting<TrafficChangeLaneConfigReference> laneChange_;

    std::vector<CarsOnPaths::Place> places_;
    CarsOnPaths onPaths_;
    TrafficCrossroads crossroads_;
    Entity builtFor_;  // the graph that the crossroads were worked out from

    void OnCreate() override { Entities().Add(Self(), TrafficObstacles{.Cars = &onPaths_, .Crossroads = &crossroads_}); }

    void OnUpdate() override {
        const PathGraph& graph = *graph_;
        if (builtFor_ != graph_.Carrier()) {
            crossroads_.Build(graph);
            builtFor_ = graph_.Carrier();
        }
        Road road{.Cars = onPaths_, .Graph = graph, .Config = *config_};
        if (common_) road.RaycastMode = common_->DetectObstacleMode == DetectObstacleMode::RaycastOnly;
        if (avoidance_) road.ResolveCyclicObstacle = avoidance_->ResolveCyclicObstacle;

        FileCars(graph);
        crossroads_.Update(road, static_cast<float>(Time().Elapsed));
        for (const TrafficCrossroads::Gate& gate : crossroads_.Gates())
            if (gate.ShouldTakeOtherWay) TakeOtherWay(road, gate.Car);
        drivers_.Parallel([&](Entity car, const TrafficPathComponent& path, TrafficObstacleComponent& obstacle) {
            if (graph.Exist(path.CurrentGlobalPathIndex))
                Look(road, *onPaths_.Find(path.CurrentGlobalPathIndex, car), path.CurrentGlobalPathIndex, obstacle);
        });
        const float laneChangeSpeed = laneChange_ ? laneChange_->ChangeLaneCarSpeed : 0;
        changingDrivers_.Parallel(
            [&](Entity car, const TrafficChangeLaneComponent& change, TrafficObstacleComponent& obstacle) {
                const int path = change.TargetPathGlobalIndex;
                ApproachData approach;
                const ObstacleResult found = CheckTargetLane(road, *onPaths_.Find(path, car), path, approach);
                obstacle = {.ApproachType = ApproachType::Default,
                            .ApproachSpeed = approach.Speed < 0 ? laneChangeSpeed : std::min(approach.Speed, laneChangeSpeed),
                            .ObstacleEntity = found.ObstacleEntity,
                            .ObstacleType = found.ObstacleType};
            });
    }

    // Each on its path, and who is changing lanes also on the one it comes into.
    void FileCars(const PathGraph& graph) {
        places_.resize(cars_.Count());
        cars_.Parallel([&](Step at, const TrafficPathComponent& path, const TrafficDestinationComponent& to, auto&&...) {
            places_[at.Index] = {path.CurrentGlobalPathIndex,
                                 CarsOnPaths::OrderOf(path.LocalPathNodeIndex, to.DistanceToEndOfPath)};
        });
        changing_.Each([&](const LocalTransform& place, const TrafficChangeLaneComponent& change, auto&&...) {
            const float distance = Distance(place.Position, graph.GetEndPosition(change.TargetPathGlobalIndex));
            places_.push_back({change.TargetPathGlobalIndex, CarsOnPaths::OrderOf(change.TargetLocalNodeIndex, distance)});
        });
        onPaths_.Arrange(graph.Count(), places_);

        cars_.Parallel([&](Step at, const TrafficPathComponent& path, const TrafficDestinationComponent& to,
                           const LocalTransform& place, const BoundsComponent& bounds, const SpeedComponent& speed,
                           const TrafficStateComponent& state, const TrafficObstacleComponent& obstacle,
                           const TrafficNodeLinkedComponent* linked) {
            uint8_t states = 0;
            if (state.IsIdle()) states |= linked ? CarHashData::IsIdle | CarHashData::ParkingCar : CarHashData::IsIdle;
            if (obstacle.ObstacleEntity) states |= CarHashData::HasObstacle;
            if (state.TrafficLightCarState == TrafficLightCarState::InRangeAndInitialized)
                states |= CarHashData::InRangeOfSemaphore;
            onPaths_.Car(at.Index) = {.Position = place.Position,
                                      .Speed = speed.Value,
                                      .Forward = place.Forward(),
                                      .DistanceToEnd = to.DistanceToEndOfPath,
                                      .Width = bounds.Size.x,
                                      .Length = bounds.Size.z,
                                      .Entity = at.Self,
                                      .ObstacleEntity = obstacle.ObstacleEntity,
                                      .NextPathIndex = to.NextGlobalPathIndex,
                                      .LocalPathNodeIndex = static_cast<int16_t>(path.LocalPathNodeIndex),
                                      .Priority = static_cast<int8_t>(path.Priority),
                                      .States = states};
            onPaths_.Details(at.Index) = {.Destination = to.Destination,
                                          .PathIndex = path.CurrentGlobalPathIndex,
                                          .CurrentNodeIndex = to.CurrentNode.Index,
                                          .DestinationNodeIndex = to.DestinationNode.Index};
        });
        size_t index = cars_.Count();
        changing_.Each([&](Entity self, const LocalTransform& place, const TrafficChangeLaneComponent& change,
                           const TrafficPathComponent& path) {
            CarHashData& car = onPaths_.Car(index);
            car = *onPaths_.Find(path.CurrentGlobalPathIndex, self);
            car.States = (car.States & (CarHashData::IsIdle | CarHashData::HasObstacle)) | CarHashData::ChangingLane;
            car.DistanceToEnd = Distance(place.Position, graph.GetEndPosition(change.TargetPathGlobalIndex));
            car.LocalPathNodeIndex = static_cast<int16_t>(change.TargetLocalNodeIndex);
            onPaths_.Details(index++) = {.Destination = change.Destination, .PathIndex = path.CurrentGlobalPathIndex};
        });
    }

    // Behind the crossing is no room where the car wants to go.
    void TakeOtherWay(const Road& road, Entity car) {
        EntityManager& entities = Entities();
        TrafficDestinationComponent& to = entities.Edit<TrafficDestinationComponent>(car);
        const NodeChooser chooser{car.Index, static_cast<float>(Time().Elapsed),
                                  entities.Get<const TrafficTypeComponent>(car).TrafficGroup};
        const auto hasRoom = [&](const PathConnectionElement& way) {
            return crossroads_.HasRoom(road, way.GlobalPathIndex, entities.Get<const BoundsComponent>(car).Size.z);
        };
        const PathConnectionElement* way = ChooseNextNode(entities, road.Graph, to.DestinationNode, chooser, hasRoom);
        if (!way) return;
        const PathData& path = road.Graph.GetPathData(way->GlobalPathIndex);
        to.NextDestinationNode = way->ConnectedNodeEntity;
        to.NextGlobalPathIndex = way->GlobalPathIndex;
        to.NextPathConnectionType = path.PathConnectionType;
        to.NextShortPath = path.PathLength < road.Config.ShortPathLength;
    }

    void Look(const Road& road, const CarHashData& car, int path, TrafficObstacleComponent& obstacle) const {
        ApproachData approach;
        ObstacleResult found = CheckPathForObstacle(road, car, path, approach);
        if (!found.HasObstacle() && !road.RaycastMode) found = CheckPathForChangeLaneObstacle(road, car, path);
        if (!found.HasObstacle()) found = CheckCrossroad(road, car, path, approach);
        if (!found.HasObstacle() && car.DistanceToEnd < road.Config.MinDistanceToCheckNextPath)
            found = CheckNextPaths(road, car, path, approach);
        if (!found.HasObstacle() && !road.RaycastMode) found = CheckForNeighbourPath(road, car, path);
        if (!found.HasObstacle()) found = CheckForIntersectionPath(road, car, path);
        obstacle.ObstacleEntity = found.ObstacleEntity;
        obstacle.ObstacleType = found.ObstacleType;
        obstacle.ApproachSpeed = approach.Speed;
        obstacle.ApproachType = approach.ApproachType;
    }

    // A closed crossing is like a car that stands on the line.
    ObstacleResult CheckCrossroad(const Road& road, const CarHashData& car, int path, ApproachData& approach) const {
        const TrafficCrossroads::Gate* gate = crossroads_.GateOf(path);
        if (!gate || gate->Car != car.Entity || !gate->Obstacle.HasObstacle()) return {};
        const float distance = TrafficCrossroads::DistanceToLine(car);
        CheckApproachState({}, distance, road.Config, approach);
        return distance < road.Config.StopDistanceBeforeCrossroad ? gate->Obstacle : ObstacleResult();
    }
};
SYSTEM(TrafficObstacleSystem).In<TrafficSimulationGroup>().WithWorld();

}  // namespace city
