#pragma once

#include <cstdint>

// What the colliders of a city's entities belong to, as masks. Content has the same numbers; docs/physics.md lists them.
namespace city::CollisionCategories {

constexpr uint32_t Ground = 1u << 0;  // with all that is built on it
constexpr uint32_t Cars = 1u << 14;
constexpr uint32_t CarsAndObstacles = Cars | 1u << 15 | 1u << 16;
constexpr uint32_t People = 1u << 17;
constexpr uint32_t Props = 1u << 18;

}  // namespace city::CollisionCategories
