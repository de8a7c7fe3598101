#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct TrafficObstacleSystem;

namespace {

constexpr TrafficApproachDataComponent AsFastAsTheLaneAllows{};

TrafficApproachDataComponent BehindCar(const TrafficApproachConfig& config, const TrafficObstacleComponent& obstacle) {
    const bool isSoft = obstacle.ApproachType == ApproachType::Soft;
    return {isSoft ? ApproachType::Soft : ApproachType::Default,
            std::max(obstacle.ApproachSpeed, isSoft ? config.MinApproachSpeedSoft : config.MinApproachSpeed)};
}

// What the next path allows where it begins; 0: no limit. A very short one is looked through.
float LimitAhead(const TrafficApproachConfig& config, const PathGraph& graph, const PathData& next) {
    if (next.PathLength >= config.SkipBrakingPathLength || next.NodeCount > 2)
        return graph.GetRouteNodes(next).front().SpeedLimit;
    float lowest = 0;
    for (const int after : graph.GetConnectedPaths(next)) {
        const float limit = graph.GetRouteNodes(after).front().SpeedLimit;
        if (limit > 0 && (lowest == 0 || limit < lowest)) lowest = limit;
    }
    return lowest;
}

TrafficApproachDataComponent BeforeSlowerPath(const TrafficApproachConfig& config, const PathGraph& graph,
                                              const TrafficDestinationComponent& destination, float laneLimit) {
    if (!config.AutoBrakeBeforeSpeedLimit || !graph.Exist(destination.NextGlobalPathIndex)) return AsFastAsTheLaneAllows;
    if (destination.DistanceToEndOfPath >= std::max(config.SoftBrakingDistance, config.BrakingDistance))
        return AsFastAsTheLaneAllows;
    const float limit = LimitAhead(config, graph, graph.GetPathData(destination.NextGlobalPathIndex));
    if (limit <= 0 || limit >= laneLimit) return AsFastAsTheLaneAllows;
    if (destination.DistanceToEndOfPath < config.BrakingDistance) return {ApproachType::BrakingLane, limit};
    return {ApproachType::BrakingLaneSoft, Lerp(limit, laneLimit, config.SoftBrakingRate)};
}

}  // namespace

// How fast a car may come near what lies ahead. The first that asks for less speed decides: the car ahead, a light, the end
// of the road, a slower path.
struct TrafficApproachSystem : System {
    Query<TrafficApproachDataComponent, const TrafficObstacleComponent, const TrafficDestinationComponent,
          const TrafficLightDataComponent, const SpeedComponent, const LocalTransform, On<HasDriverTag>,
          Absent<TrafficCustomApproachTag>>
        cars_{Required};
    Singleton<PathGraph> graph_;
    Setting<TrafficApproachConfigReference> config_;

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const TrafficApproachConfig& config = *config_;
        const PathGraph& graph = *graph_;
        cars_.Parallel([&](TrafficApproachDataComponent& approach, const TrafficObstacleComponent& obstacle,
                           const TrafficDestinationComponent& destination, const TrafficLightDataComponent& light,
                           const SpeedComponent& speed, const LocalTransform& at) {
            if (obstacle.ApproachSpeed >= 0) {
                approach = BehindCar(config, obstacle);
                return;
            }
            float toLight = destination.DistanceToEndOfPath;
            if (toLight < config.StoppingDistanceToLight) {
                const auto* next = entities.TryGet<const LocalToWorld>(destination.NextDestinationNode);
                if (!next) {
                    approach = {ApproachType::NoNextNode, config.OnComingToRedLightSpeed};
                    return;
                }
                if (light.NextNodeState) toLight = Distance(at.Position, next->Position);
                const LightState state = light.LightStateOfTargetNode;
                if (toLight < config.StoppingDistanceToLight && state != LightState::Uninitialized &&
                    state != LightState::Green) {
                    approach = {ApproachType::Light, config.OnComingToRedLightSpeed};
                    return;
                }
            }
            approach = BeforeSlowerPath(config, graph, destination, speed.LaneLimit);
        });
    }
};
SYSTEM(TrafficApproachSystem).In<TrafficSimulationGroup>().After<TrafficObstacleSystem>().WithWorld();

}  // namespace city
