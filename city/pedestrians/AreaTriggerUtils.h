#pragma once

#include "city/pedestrians/Components.h"

namespace engine {
class World;
}

// Dangers. Code that keeps one of its own, as for somebody who waves a weapon, creates an entity with a TriggerComponent and
// destroys it in the end. All others end by themselves.
namespace city::AreaTriggerUtils {

constexpr float ShotFrightens = 40;  // metres: all of the street that a player sees around him

struct ScaryTrigger {
    float Distance = 12;  // metres, in which it frightens
    float Duration = 2;   // seconds, for which it frightens who comes near; the fright itself is in the settings
    city::TriggerAreaType TriggerAreaType = TriggerAreaType::FearPointTrigger;
};

// Whoever shoots on from the same spot renews the danger there.
Entity CreateScaryTrigger(World& world, const Vec3& position, const ScaryTrigger& trigger = {});

}  // namespace city::AreaTriggerUtils
