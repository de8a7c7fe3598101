#pragma once

#include "city/traffic/Configs.h"
#include "city/traffic/route/FollowRoute.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <array>
#include <optional>
#include <span>

// What does not keep to a path is found by sweeping a box along the car's way.
namespace city::TrafficCasts {

// What the casts hit under these settings: among entities, and among scene objects.
uint32_t CategoriesOf(const RaycastConfig& config, const TrafficCommonSettingsConfigBlob& common);
uint32_t LayersOf(const RaycastConfig& config, const TrafficCommonSettingsConfigBlob& common);

// What cars cast at unless they always cast: whatever asks for it, wrecks, which may have been thrown anywhere, and cars that
// stand after a collision and will not back off.
bool IsCustomTarget(const EntityManager& entities, Entity entity, bool hasAvoidance);

// From its nose, the way on which a vehicle must see what stands there, to stop in time.
float WayToStop(const RaycastConfig& config, float brakePower, float speed);

// So many more metres drivers keep behind a car that somebody has left: from there they can overtake it.
constexpr float RoomToTurnOut = 3;

// A car whose cast is due.
struct Caster {
    TrafficRaycastObstacleComponent& Found;
    const LocalTransform& At;
    const TrafficPathComponent& Path;
    const TrafficDestinationComponent& To;
    float Speed, MaxSpeed, BrakePower;
    const Vec3& Size;
    bool KeepsToPath;
    const TrafficWayRoundComponent* Round;     // null unless it drives round a car
    const TrafficChangeLaneComponent* Change;  // null unless it changes to another lane
};
// A way turns, so it is swept in straight pieces. A line to the next waypoint would lead a long bus in a bend into the lane
// beside its own.
class Sweep {
public:
    struct Piece {
        Vec3 HalfSize;  // of the box
        Vec3 From, Direction;
        float Start, Length;  // in metres from the start of the sweep
        float Ahead;          // metres of the car's way that lie before the box, and that no other piece sweeps

        Quat Rotation() const { return LookRotation(Direction); }
    };

    Sweep(const RaycastConfig& config, const PathGraph& graph, const Caster& car);

    std::span<const Piece> Pieces() const { return std::span(pieces_).first(count_); }
    // What stands here when the piece begins is in the car's way. What only rubs against its flank is not.
    ObstacleLayout GroundAtStart(const Piece& piece) const;

private:
    float carsHalfWidth_;
    std::array<Piece, 32> pieces_;  // a train looks round a whole bend
    size_t count_ = 0;
};

// Metres that the car leaves to what it finds. It backs up slowly, and the car behind it has left little room.
float GapOf(const RaycastConfig& config, const Caster& car);

// `distance`: that the box went until it hit something that counts.
void Note(TrafficRaycastObstacleComponent& found, float gap, std::optional<float> distance, Entity hit = {});

// The cars whose cast is due. Visiting them serves their requests.
class DueCars : Query<Touch<TrafficRaycastTag>, TrafficRaycastObstacleComponent, const LocalTransform,
                      const TrafficPathComponent, const TrafficDestinationComponent, const SpeedComponent,
                      const TrafficSettingsComponent, const BoundsComponent, Maybe<const TrafficBackwardMovementTag>,
                      Maybe<const TrafficChangingLaneEventTag>, Maybe<const TrafficWayRoundComponent>,
                      Maybe<const TrafficChangeLaneComponent>, On<TrafficRaycastTag, TrafficTag, HasDriverTag>> {
public:
    DueCars() : Query(Required) {}

    using Query::Snapshot;
    void Serve(auto&& visit) {
        Parallel([&](Step step, Touch<TrafficRaycastTag> due, TrafficRaycastObstacleComponent& found, const LocalTransform& at,
                     const TrafficPathComponent& path, const TrafficDestinationComponent& to, const SpeedComponent& speed,
                     const TrafficSettingsComponent& settings, const BoundsComponent& bounds,
                     const TrafficBackwardMovementTag* backward, const TrafficChangingLaneEventTag* changesLane,
                     const TrafficWayRoundComponent* round, const TrafficChangeLaneComponent* change) {
            visit(step, Caster{found, at, path, to, speed.Value, settings.MaxSpeed, settings.BrakePower, bounds.Size,
                               KeepsToPath(at, path, backward, changesLane), changesLane ? round : nullptr,
                               changesLane && !round ? change : nullptr});
            due.Switch(false);
        });
    }
};

}  // namespace city::TrafficCasts
