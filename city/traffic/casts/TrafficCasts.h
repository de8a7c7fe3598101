#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <optional>

// What does not keep to a path is found by sweeping a box towards the waypoint.
namespace city::TrafficCasts {

// What the casts hit under these settings: among entities, and among scene objects.
uint32_t CategoriesOf(const RaycastConfig& config, const TrafficCommonSettingsConfigBlob& common);
uint32_t LayersOf(const RaycastConfig& config, const TrafficCommonSettingsConfigBlob& common);

// What cars cast at unless they always cast: whatever asks for it, wrecks, which may have been thrown anywhere, and cars that
// stand after a collision and will not back off.
bool IsCustomTarget(const EntityManager& entities, Entity entity, bool hasAvoidance);

// Behind a car that somebody has left there, drivers keep so much more room: from there they get round it.
constexpr float RoomToTurnOut = 3;

// A car whose cast is due.
struct Caster {
    TrafficRaycastObstacleComponent& Found;
    const LocalTransform& At;
    const TrafficPathComponent& Path;
    float Speed, MaxSpeed;
    const Vec3& Size;
};
struct Sweep {
    Vec3 HalfSize;  // of the box, which is at least as wide as the car
    Vec3 From, Direction;
    float Length;
};
Sweep SweepOf(const RaycastConfig& config, const Caster& car);

// `distance`: that the box went until it hit something that counts.
void Note(const RaycastConfig& config, TrafficRaycastObstacleComponent& found, std::optional<float> distance, Entity hit = {});

// The cars whose cast is due. Visiting them serves their requests.
class DueCars : Query<Touch<TrafficRaycastTag>, TrafficRaycastObstacleComponent, const LocalTransform,
                      const TrafficPathComponent, const SpeedComponent, const TrafficSettingsComponent, const BoundsComponent,
                      On<TrafficRaycastTag, TrafficTag, HasDriverTag>> {
public:
    DueCars() : Query(Required) {}

    using Query::Snapshot;
    void Serve(auto&& visit) {
        Parallel([&](Step step, Touch<TrafficRaycastTag> due, TrafficRaycastObstacleComponent& found, const LocalTransform& at,
                     const TrafficPathComponent& path, const SpeedComponent& speed, const TrafficSettingsComponent& settings,
                     const BoundsComponent& bounds) {
            visit(step, Caster{found, at, path, speed.Value, settings.MaxSpeed, bounds.Size});
            due.Switch(false);
        });
    }
};

}  // namespace city::TrafficCasts
