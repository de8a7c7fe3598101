#pragma once

#include "city/traffic/Configs.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Transforms.h"

namespace city::TrafficCollisionUtils {

// m/s² that the locked tyres of a simple body take from it. Whoever pushes harder moves it: a player at full throttle must not,
// or he would push the car ahead through the whole city.
constexpr float SkidSlowing = 8;

// Where two cars have met: on the first one, and on the other.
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
// Notes it on the first car. One of the traffic then stands for a while, until TrafficCollisionStateSystem lets it go on. False
// when it does not, such as one that has just gone on.
bool StopAfterCollision(EntityManager& entities, CommandBuffer& commands, const TrafficCollisionConfig& config,
                        const Collision& collision);

// How a car gets off what it is stuck against.
struct Retreat {
    bool Reverses = true;       // else it was going backwards, and now goes forwards
    float AchieveDistance = 0;  // 0: as for every point beside the route
    float Duration = 0;         // the same
};
// Sends it there, blind to its obstacle. It needs a TrafficAvoidanceComponent, by which it will look again.
void BackOff(EntityManager& entities, CommandBuffer& commands, const TrafficCollisionConfig& config, Entity car,
             const Retreat& retreat);

}  // namespace city::TrafficCollisionUtils
