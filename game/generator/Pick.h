#pragma once

#include "engine/base/Random.h"

#include <vector>

namespace game {

// One draw, also from a list of one. The list must not be empty.
template <typename T>
const T& PickFrom(const std::vector<T>& entries, engine::RandomGenerator& random) {
    return entries.at(static_cast<size_t>(random.NextInt(0, static_cast<int>(entries.size()))));
}

}  // namespace game
