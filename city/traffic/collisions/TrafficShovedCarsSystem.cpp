#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Braking.h"
#include "city/traffic/collisions/TrafficCollisionUtils.h"
#include "city/vehicles/CarFootprint.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficAvoidanceSystem;

namespace {

// Whether no other car stands where one would drive straight from place to place.
bool IsFree(const CarGrid& cars, Entity self, const Vec3& from, const Vec3& to, float width) {
    constexpr float Berth = 0.3f;
    const Vec3 way = Flat(to - from);
    const ObstacleLayout ground(from + way * 0.5f, LookRotation(way), {width / 2 + Berth, 0, Length(way) / 2});
    return !VisitCarsOn(cars, ground, [&](const CarHashEntityComponent& other) { return other.Entity != self; });
}

}  // namespace

// A driver who was shoved out of his lane may find the car that did it in his way. He backs up until he can turn before it. If
// the lane beside him is not free, he backs into it where he can, and goes on with the others there.
struct TrafficShovedCarsSystem : System {
    Query<const TrafficStuckInfoComponent, const TrafficRaycastObstacleComponent, const LocalTransform, const BoundsComponent,
          const SpeedComponent, const TrafficPathComponent, On<HasDriverTag, AliveTag, TrafficAvoidanceComponent>,
          Absent<TrafficCustomDestinationComponent>, Absent<TrafficPlayerControlTag>, NotOn<TrafficCustomMovementTag>,
          NotOn<TrafficChangingLaneEventTag>>
        cars_{Required};
    Singleton<PathGraph> graph_;
    Singleton<CarHashMap> allCars_;
    Setting<TrafficCollisionConfigReference> config_;

    void OnUpdate() override {
        constexpr float Patience = 3, Longest = 8, Aside = 1.2f;  // s, s, m
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, const TrafficStuckInfoComponent& held, const TrafficRaycastObstacleComponent& cast,
                       const LocalTransform& at, const BoundsComponent& bounds, const SpeedComponent& speed,
                       const TrafficPathComponent& path) {
            if (!cast.Stops() || held.HeldSeconds < Patience || !HasStopped(speed.Value)) return;
            const int lane = path.CurrentGlobalPathIndex;
            if (!graph_->Exist(lane) || graph_->GetPathData(lane).BayLane >= 0 || MetresBeside(lane, at.Position) < Aside)
                return;
            const std::optional<Vec3> place = PlaceBehind(car, at, bounds.Size, lane);
            if (!place) return;
            TrafficCollisionUtils::BackOff(Entities(), commands, *config_, car,
                                           {.To = place, .AchieveDistance = 1, .Duration = Longest});
        });
    }

    float MetresBeside(int lane, const Vec3& place) const { return Length(Flat(graph_->GetClosestPoint(lane, place) - place)); }

    // For his rear.
    std::optional<Vec3> PlaceBehind(Entity car, const LocalTransform& at, const Vec3& size, int lane) const {
        constexpr float ToTurn = 4, Ahead = 10, Farthest = 7;  // metres; the last one from his lane
        const auto isFree = [&](const Vec3& from, const Vec3& to) { return IsFree(*allCars_->Cars, car, from, to, size.x); };
        const float here = graph_->GetPathData(lane).PathLength - graph_->GetDistanceToEnd(lane, at.Position);
        const auto onLane = [&](float metres) { return graph_->GetPositionOnRoad(lane, metres).Position; };
        if (!isFree(onLane(here), onLane(here + Ahead))) {
            for (const float back : {8.0f, 11.0f, 14.0f, 17.0f}) {
                const Vec3 place = onLane(here - back);
                if (back < here && Dot(place - at.Position, at.Forward()) < -size.z / 2 && isFree(at.Position, place))
                    return place;
            }
        }
        const Vec3 place = at.Position - at.Forward() * (size.z / 2 + ToTurn);
        return MetresBeside(lane, at.Position) < Farthest && isFree(at.Position, place) ? std::optional(place) : std::nullopt;
    }
};
SYSTEM(TrafficShovedCarsSystem).In<SimulationGroup>().After<TrafficSimulationGroup, TrafficAvoidanceSystem>();

}  // namespace city
