#pragma once

#include "city/ground/CityLayout.h"

namespace city {

// The layout of a city whose roads have slopes, on the hills that it needs. None where the scene has ground of its own.
std::optional<CityLayout> LayOnHills(std::span<SceneObject* const> roots, Furnished furnished = Furnished::Yes,
                                     BlockPlans* last = nullptr);

}  // namespace city
