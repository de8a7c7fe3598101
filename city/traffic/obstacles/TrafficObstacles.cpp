#include "city/traffic/obstacles/TrafficObstacles.h"

#include "engine/base/Memory.h"
#include "engine/base/Workers.h"

namespace city {

void CarsOnPaths::Arrange(int pathCount, std::span<const Place> cars) {
    paths_.resize(cars.size());
    for (size_t i = 0; i < cars.size(); ++i)
        paths_[i] = std::min(static_cast<uint32_t>(cars[i].PathIndex), static_cast<uint32_t>(pathCount));
    sort_.Arrange(paths_, pathCount + 1);

    sorted_.resize(cars.size());
    slots_.resize(cars.size());
    MakeRoom(cars_, cars.size());
    MakeRoom(details_, cars.size());
    constexpr int partSize = 2048;
    Workers::Shared().Run(pathCount / partSize + 1, [&](int part) {
        for (int path = part * partSize; path < std::min((part + 1) * partSize, pathCount + 1); ++path) {
            const uint32_t first = sort_.Starts()[path], last = sort_.Starts()[path + 1];
            for (uint32_t slot = first; slot < last; ++slot) {
                const uint32_t index = sort_.Order()[slot];
                const float distance = cars[index].DistanceToEnd;
                sorted_[slot] = {distance > 0 ? distance : 0, index};  // sorting needs numbers
            }
            std::sort(sorted_.begin() + first, sorted_.begin() + last);
            for (uint32_t slot = first; slot < last; ++slot) slots_[sorted_[slot].Index] = slot;
        }
    });
}

}  // namespace city
