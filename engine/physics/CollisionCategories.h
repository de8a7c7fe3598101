#pragma once

#include <cstdint>

namespace engine {

struct NumberNames;

// What the colliders of entities belong to, and whom they meet: the masks of a CollisionFilter. Content names them, as in
// "collidesWith Ground Cars".
namespace CollisionCategories {

enum Category : uint32_t {
    Ground = 1u << 0,  // with all that is built on it. Wheels cast against it from inside their car, so no car belongs to it
    Triggers = 1u << 1,
    Players = 1u << 2,
    Cars = 1u << 14,
    Obstacles = 1u << 15,
    People = 1u << 17,
    Props = 1u << 18,  // people and the casts of traffic pass through them
};
constexpr uint32_t CarsAndObstacles = Cars | Obstacles | 1u << 16;
constexpr uint32_t LevelTriggers = Triggers | 1u << 3 | 1u << 4;

extern const NumberNames Names;  // for fields: field("belongsTo", Named<CollisionCategories::Names>(&T::belongsTo))

}  // namespace CollisionCategories
}  // namespace engine
