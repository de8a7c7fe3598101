#pragma once

#include <cstddef>
#include <optional>

namespace city {

// The number in an old list of what has this one in a new list. Few things come and go, so the search begins there.
template <typename IsSame>
std::optional<size_t> FindAgain(size_t number, size_t oldCount, const IsSame& isSame) {
    for (size_t i = 0; i < oldCount; ++i) {
        const size_t old = (number + i) % oldCount;
        if (isSame(old)) return old;
    }
    return std::nullopt;
}

}  // namespace city
