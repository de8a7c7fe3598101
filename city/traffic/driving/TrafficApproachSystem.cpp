#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Braking.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct TrafficObstacleSystem;

namespace {

// A car rolls up to the end of its room at this speed. The rule that stops it there does the rest.
constexpr float CreepSpeed = 1;

// The lowest of the speeds that the things ahead of one car ask for.
class Approach {
public:
    Approach(const Braking& braking, float speed) : braking_(braking), speed_(speed), horizon_(braking.Horizon(speed)) {}

    bool IsNear(float distance) const { return distance < horizon_; }
    // The car must be down to the speed within the distance.
    void SlowTo(ApproachType type, float speed, float distance) {
        if (IsNear(distance)) Limit(type, braking_.SpeedBefore(distance, speed));
    }
    void StopWithin(ApproachType type, float room) { SlowTo(type, CreepSpeed, room); }
    // A speed that is only polite: the car comes down to it without hard braking.
    void EaseTo(ApproachType type, float speed) {
        Limit(type, std::max(speed, speed_ - braking_.Planned * braking_.ReactionTime * 0.5f));
    }
    const TrafficApproachDataComponent& Lowest() const { return lowest_; }

private:
    void Limit(ApproachType type, float speed) {
        if (lowest_.ApproachSpeed < 0 || speed < lowest_.ApproachSpeed) lowest_ = {type, speed};
    }

    const Braking braking_;
    const float speed_, horizon_;
    TrafficApproachDataComponent lowest_;
};

// What all cars look at.
struct Road {
    const EntityManager& Entities;
    const PathGraph& Graph;
    const TrafficApproachConfig& Config;
    const TrafficDestinationConfig& Navigation;
};

void BehindCar(const TrafficApproachConfig& config, const TrafficObstacleComponent& obstacle, Approach& approach) {
    if (obstacle.IgnoreType == IgnoreType::None) approach.StopWithin(ApproachType::Default, obstacle.Room);
    if (obstacle.ApproachSpeed < 0) return;
    const bool isSoft = obstacle.ApproachType == ApproachType::Soft;
    approach.EaseTo(isSoft ? ApproachType::Soft : ApproachType::Default,
                    std::max(obstacle.ApproachSpeed, isSoft ? config.MinApproachSpeedSoft : config.MinApproachSpeed));
}

// `holdDistance`: how far before a node the car stands when it may not pass.
void BeforeLight(const TrafficApproachConfig& config, const TrafficLightDataComponent& light, float holdDistance,
                 Approach& approach) {
    approach.StopWithin(ApproachType::Light, light.Room);
    if (light.Room + holdDistance < config.StoppingDistanceToLight)
        approach.EaseTo(ApproachType::Light, config.OnComingToRedLightSpeed);
}

void BeforeEndOfRoad(const Road& road, const TrafficDestinationComponent& to, const TrafficWayAheadComponent& way,
                     float holdDistance, Approach& approach) {
    if (way.GoesOn) return;
    if (to.DistanceToEndOfPath < road.Config.StoppingDistanceToLight)
        approach.EaseTo(ApproachType::NoNextNode, road.Config.OnComingToRedLightSpeed);
    const auto* node = road.Entities.TryGet<const TrafficNodeSettingsComponent>(to.DestinationNode);
    if (!node || node->TrafficNodeType != TrafficNodeType::DestroyVehicle)
        approach.StopWithin(ApproachType::NoNextNode, to.DistanceToEndOfPath - holdDistance);
}

// The car is told to stand when it has reached the node, and must be slow by then.
void BeforeStop(const Road& road, const TrafficDestinationComponent& to, const TrafficWayAheadComponent& way,
                Approach& approach) {
    const bool hasOwnReach = way.ToStop == 0 && way.CustomAchieveDistance != 0;
    const float reach = hasOwnReach ? way.CustomAchieveDistance : road.Navigation.MinDistanceToTarget;
    approach.StopWithin(ApproachType::Default, to.DistanceToEndOfPath + way.ToStop - reach);
}

// It may have to wait for a gap there, and must not roll past the place.
void BeforeLaneChange(const Road& road, const TrafficDestinationComponent& to, const TrafficWayAheadComponent& way,
                      Approach& approach) {
    constexpr float Slowly = 4;
    const float distance = to.DistanceToEndOfPath + way.ToLaneChange - road.Navigation.MinDistanceToTarget;
    approach.SlowTo(ApproachType::BrakingLane, Slowly, distance);
}

void BeforeSlowerPath(const Road& road, const TrafficDestinationComponent& to, float limit, float laneLimit,
                      Approach& approach) {
    const TrafficApproachConfig& config = road.Config;
    const float distance = to.DistanceToEndOfPath, toSwitch = distance - road.Navigation.MinDistanceToTarget;
    const bool isInZone = distance < std::max(config.SoftBrakingDistance, config.BrakingDistance);
    if (limit <= 0 || limit >= laneLimit) return;
    approach.SlowTo(ApproachType::BrakingLane, limit, toSwitch);
    if (distance < config.BrakingDistance) approach.EaseTo(ApproachType::BrakingLane, limit);
    else if (isInZone) approach.EaseTo(ApproachType::BrakingLaneSoft, Lerp(limit, laneLimit, config.SoftBrakingRate));
}

// A bend within a path has its limit on the waypoints.
void BeforeSlowerWaypoints(const Road& road, const TrafficPathComponent& path, const TrafficDestinationComponent& to,
                           Approach& approach) {
    float distance = to.DistanceToWaypoint - road.Navigation.MinDistanceToTargetRouteNode;
    const std::span<const RouteNodeData> nodes = road.Graph.GetRouteNodes(path.CurrentGlobalPathIndex);
    for (size_t i = path.LocalPathNodeIndex; i + 1 < nodes.size() && approach.IsNear(distance); ++i) {
        const float limit = nodes[i].SpeedLimit;
        if (limit > 0) approach.SlowTo(ApproachType::BrakingLane, limit, distance);
        distance += Distance(nodes[i].Position, nodes[i + 1].Position);
    }
}

}  // namespace

// How fast a car may come near what lies ahead: the car in front, a person, a closed gate, a light, the end of the road,
// a stop, a bend. The lowest speed counts, and each is one from which the car's own brakes stop it in time.
struct TrafficApproachSystem : System {
    Query<TrafficApproachDataComponent, const TrafficObstacleComponent, const TrafficPathComponent,
          const TrafficDestinationComponent, const TrafficWayAheadComponent, const TrafficLightDataComponent,
          const SpeedComponent, const TrafficSettingsComponent, Maybe<const TrafficDestinationSharedConfig>,
          Maybe<const TrafficNpcObstacleComponent>, Maybe<const TrafficRaycastObstacleComponent>, On<HasDriverTag>,
          Absent<TrafficCustomApproachTag>>
        cars_{Required};
    Singleton<PathGraph> graph_;
    Setting<TrafficApproachConfigReference> config_;
    Setting<TrafficDestinationConfigReference> navigation_;

    void OnUpdate() override {
        const Road road{Entities(), *graph_, *config_, *navigation_};
        const float frame = Time().Delta;
        cars_.Parallel([&](TrafficApproachDataComponent& result, const TrafficObstacleComponent& obstacle,
                           const TrafficPathComponent& path, const TrafficDestinationComponent& to,
                           const TrafficWayAheadComponent& way, const TrafficLightDataComponent& light,
                           const SpeedComponent& speed, const TrafficSettingsComponent& settings,
                           const TrafficDestinationSharedConfig* own, const TrafficNpcObstacleComponent* people,
                           const TrafficRaycastObstacleComponent* cast) {
            Approach approach(Braking(settings.BrakePower, frame), speed.Value);
            const float holdDistance = own ? own->MinDistanceToNewLight : road.Navigation.MinDistanceToNewLight;
            if (road.Graph.Exist(path.CurrentGlobalPathIndex)) {
                BehindCar(road.Config, obstacle, approach);
                BeforeLight(road.Config, light, holdDistance, approach);
                BeforeEndOfRoad(road, to, way, holdDistance, approach);
                BeforeStop(road, to, way, approach);
                BeforeLaneChange(road, to, way, approach);
                if (road.Config.AutoBrakeBeforeSpeedLimit) {
                    BeforeSlowerPath(road, to, way.NextSpeedLimit, speed.LaneLimit, approach);
                    if (way.HasSlowerWaypoints) BeforeSlowerWaypoints(road, path, to, approach);
                }
            }
            if (people) approach.StopWithin(ApproachType::Default, people->Room);
            if (cast && cast->HasObstacle) approach.StopWithin(ApproachType::Default, cast->Room);
            result = approach.Lowest();
        });
    }
};
SYSTEM(TrafficApproachSystem).In<TrafficSimulationGroup>().After<TrafficObstacleSystem>().WithWorld();

}  // namespace city
