#include "city/traffic/casts/TrafficCasts.h"

#include "engine/physics/CollisionCategories.h"
#include "engine/scene/Layers.h"

namespace city::TrafficCasts {

namespace {

struct Masks {
    uint32_t Hybrid, RaycastOnly, People, Ground;
};

// The box reaches into the road, and over the kerb in a bend, so the ground and its props must never count.
uint32_t Choose(const Masks& masks, const TrafficCommonSettingsConfigBlob& common) {
    const uint32_t obstacles = common.DetectObstacleMode == DetectObstacleMode::Hybrid        ? masks.Hybrid
                               : common.DetectObstacleMode == DetectObstacleMode::RaycastOnly ? masks.RaycastOnly
                                                                                              : ~masks.Ground;
    return obstacles | (common.DetectNpcMode == DetectNpcMode::Raycast ? masks.People : 0);
}

}  // namespace

uint32_t CategoriesOf(const RaycastConfig& config, const TrafficCommonSettingsConfigBlob& common) {
    return Choose({config.HybridModeFilter, config.RaycastOnlyFilter, config.RaycastNpcFilter,
                   CollisionCategories::Ground | CollisionCategories::Props},
                  common);
}

uint32_t LayersOf(const RaycastConfig& config, const TrafficCommonSettingsConfigBlob& common) {
    return Choose({config.HybridModeLayer, config.RaycastOnlyLayer, config.RaycastNpcLayer, Layers::MaskOf("Ground")}, common);
}

bool IsCustomTarget(const EntityManager& entities, Entity entity, bool hasAvoidance) {
    return entities.Has<TrafficCustomRaycastTargetTag>(entity) || entities.Has<CarExplodeRequestedTag>(entity) ||
           (!hasAvoidance && entities.Has<TrafficCollidedTag>(entity));
}

static constexpr float HalfDepth = 0.01f;

Sweep SweepOf(const RaycastConfig& config, const Caster& car) {
    constexpr float Margin = 1 + RoomToTurnOut;
    const float share = car.MaxSpeed > 0 ? car.Speed / car.MaxSpeed : 0;
    float length = std::max(Lerp(config.MinRayLength, config.MaxRayLength, share), 0.0f);
    // A car that brakes for something does not lose sight of it for being slower.
    if (car.Found.HasObstacle) length = std::max(length, config.MinRayLength + car.Found.Room + Margin);
    const Vec3 direction = NormalizedSafe(car.Path.DestinationWayPoint - car.At.Position);
    return {.HalfSize = {std::max(config.SideOffset, car.Size.x / 2), config.BoxCastHeight, HalfDepth},
            .From = car.At.Position + Up * config.RayYaxisOffset + direction * (car.Size.z * config.BoundsMultiplier),
            .Direction = direction,
            .Length = length};
}

void Note(const RaycastConfig& config, TrafficRaycastObstacleComponent& found, std::optional<float> distance, Entity hit) {
    found.HasObstacle = distance.has_value();
    found.ObstacleEntity = hit;
    found.Room = distance ? *distance + HalfDepth - config.MinRayLength : 0;  // the box hits with its face
}

}  // namespace city::TrafficCasts
