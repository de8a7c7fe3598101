#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Transforms.h"

#include <algorithm>

namespace city::TrafficCollisionUtils {

// m/s² that the locked tyres of a simple body take from it at that speed (m/s). A player who keeps his foot down shoves it out
// of his way, but at a walk at most, or he would push it ahead through the whole city.
constexpr float SkidSlowing(float speed) { return std::min(1 + 6 * speed, 8.0f); }
constexpr float FastestShove = 1.2f;  // m/s, from where on the tyres hold as well as they can

// Whether the driver has the throttle open. A wagon has none.
bool DrivesOn(const EntityManager& entities, Entity car);

// Which sides of two cars have touched: of the first one, and of the other.
struct Sides {
    TrafficCollisionDirectionType Source, Target;
    friend bool operator==(const Sides&, const Sides&) = default;
};
Sides CalculateDirection(const TrafficCollisionConfig& config, const LocalTransform& car, const LocalTransform& other);

// Lets a traffic car stand as after a collision at that time, unless it does so already.
void AddCollisionState(EntityManager& entities, CommandBuffer& commands, Entity car, float time);

struct Collision {
    Entity Car, Other;
    city::TrafficCollisionUtils::Sides Sides;
    float Time;
};
// Notes the collision on the first car. A car of the traffic then stands until TrafficCollisionStateSystem lets it go on. False
// when it drives on, such as right after another collision.
bool StopAfterCollision(EntityManager& entities, CommandBuffer& commands, const TrafficCollisionConfig& config,
                        const Collision& collision);

// Where a car gets off what it is stuck against: straight back, or ahead if it has backed into that.
Vec3 PlaceAway(const EntityManager& entities, const TrafficCollisionConfig& config, Entity car, bool isAhead);

}  // namespace city::TrafficCollisionUtils
