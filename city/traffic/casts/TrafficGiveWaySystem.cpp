#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Braking.h"
#include "city/traffic/Configs.h"
#include "city/vehicles/CarFootprint.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficApproachSystem;
struct TrafficWayRoundSystem;

// The ground that a car covers while it drives so many metres straight on.
static ObstacleLayout GroundAhead(const Vec3& from, const Vec3& direction, float metres, float width) {
    const Vec3 ahead = direction * (metres / 2), side = Vec3(direction.z, 0, -direction.x) * (width / 2);
    return {from + ahead, side, ahead};
}

// A driver who was shoved out of his lane, or backs up, may have to cross the ways of others. They see him only once he is on
// their way, when it may be too late to stop. So he stops before the way of a car that comes.
struct TrafficGiveWaySystem : System {
    Query<TrafficRaycastObstacleComponent, const LocalTransform, const BoundsComponent, const SpeedComponent,
          const TrafficPathComponent, const TrafficSettingsComponent,
          On<TrafficTag, HasDriverTag, TrafficCustomRaycastTargetTag>, NotOn<TrafficChangingLaneEventTag>>
        cars_;
    Singleton<PathGraph> graph_;
    Singleton<CarHashMap> allCars_;

    void OnUpdate() override {
        constexpr float Start = 1;  // metres that a driver needs to set out
        cars_.Each([&](Entity car, TrafficRaycastObstacleComponent& cast, const LocalTransform& at,
                       const BoundsComponent& bounds, const SpeedComponent& speed, const TrafficPathComponent& path,
                       const TrafficSettingsComponent& settings) {
            const int own = path.CurrentGlobalPathIndex;
            if (graph_->Exist(own) && graph_->GetPathData(own).BayLane >= 0) return;  // see TrafficBays
            const Vec3 heading = path.PathDirection == PathForwardType::Backward ? -at.Forward() : at.Forward();
            const Vec3& size = bounds.Size;
            const Braking braking(settings.BrakePower, Time().Delta);
            const ObstacleLayout next = GroundAhead(at.Position + heading * (size.z / 2), heading,
                                                    braking.Horizon(std::abs(speed.Value)) + Start, size.x);
            const Entity other =
                FindComing({car, heading, {at.Position, at.Rotation, size * 0.5f}, next}, at.Position, braking);
            if (!other) return;
            cast = {.HasObstacle = true,
                    .ObstacleEntity = other,
                    .NextCastTime = cast.NextCastTime,
                    .Room = cast.HasObstacle ? std::min(cast.Room, 0.0f) : 0};
        });
    }

    struct Crossing {
        Entity Car;
        Vec3 Heading;
        ObstacleLayout Here, Next;  // the ground that it covers now, and from there to where it could stop
    };
    // A car that comes, and would have to brake hard. If `self` stands in its way already, its driver has seen that.
    Entity FindComing(const Crossing& self, const Vec3& position, const Braking& braking) const {
        constexpr float Sight = 60, Slow = 1, SameWay = 0.8f, Reaction = 1;  // m, m/s, a cosine, s
        Entity found;
        allCars_->Cars->Near(position, Sight, [&](const CarHashEntityComponent& other) {
            const Vec3 velocity = Flat(other.Velocity);
            const float speed = Length(velocity);
            if (other.Entity == self.Car || speed < Slow || Dot(velocity, self.Heading) > SameWay * speed) return false;
            const ObstacleLayout way =
                GroundAhead(other.Position, velocity / speed,
                            other.BoundsSize.z / 2 + braking.Horizon(speed) + speed * Reaction, other.BoundsSize.x);
            if (way.Intersects(self.Next) && !way.Intersects(self.Here)) found = other.Entity;
            return static_cast<bool>(found);
        });
        return found;
    }
};
SYSTEM(TrafficGiveWaySystem).In<TrafficSimulationGroup>().After<TrafficWayRoundSystem>().Before<TrafficApproachSystem>();

}  // namespace city
