#include "city/traffic/obstacles/TrafficObstacles.h"

#include "engine/base/Workers.h"

namespace city {

void CarsOnPaths::Arrange(int pathCount, std::span<const Place> cars) {
    // A counting sort: the start of each path moves to its end and back again, last car first.
    starts_.assign(pathCount + 2, 0);
    const auto pathOf = [pathCount](const Place& place) {
        return static_cast<uint32_t>(place.PathIndex) < static_cast<uint32_t>(pathCount) ? place.PathIndex : pathCount;
    };
    for (const Place& place : cars) ++starts_[pathOf(place)];
    uint32_t end = 0;
    for (uint32_t& start : starts_) start = end += start;
    sorted_.resize(cars.size());
    for (size_t i = cars.size(); i-- > 0;) {
        const float distance = cars[i].DistanceToEnd;
        // Sorting needs numbers.
        sorted_[--starts_[pathOf(cars[i])]] = {distance > 0 ? distance : 0, static_cast<uint32_t>(i)};
    }

    slots_.resize(cars.size());
    cars_.resize(cars.size());
    details_.resize(cars.size());
    constexpr int partSize = 2048;
    Workers::Shared().Run(pathCount / partSize + 1, [&](int part) {
        for (int path = part * partSize; path < std::min((part + 1) * partSize, pathCount + 1); ++path) {
            const uint32_t first = starts_[path], last = starts_[path + 1];
            std::sort(sorted_.begin() + first, sorted_.begin() + last);
            for (uint32_t slot = first; slot < last; ++slot) slots_[sorted_[slot].Index] = slot;
        }
    });
}

}  // namespace city
