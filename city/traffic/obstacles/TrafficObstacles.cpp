#include "city/traffic/obstacles/TrafficObstacles.h"

#include "engine/base/Memory.h"
#include "engine/base/Workers.h"

namespace city {

void CarsOnPaths::Arrange(int pathCount, std::span<const Place> cars) {
    const uint32_t none = pathCount;  // for those without a path
    sort_.Arrange(cars.size(), none + 1, [&](size_t i) { return std::min(static_cast<uint32_t>(cars[i].PathIndex), none); });

    sorted_.resize(cars.size());
    slots_.resize(cars.size());
    MakeRoom(cars_, cars.size());
    MakeRoom(details_, cars.size());
    constexpr int partSize = 2048;
    Workers::Shared().Run(pathCount / partSize + 1, [&](int part) {
        const int begin = part * partSize, end = std::min(begin + partSize, pathCount + 1);
        const uint32_t first = sort_.Starts()[begin], last = sort_.Starts()[end];
        // Three short loops: so the processor waits for the memory of many cars at once.
        for (uint32_t slot = first; slot < last; ++slot) {
            const uint32_t index = sort_.Order()[slot];
            const float distance = cars[index].DistanceToEnd;
            sorted_[slot] = {distance > 0 ? distance : 0, index};  // sorting needs numbers
        }
        for (int path = begin; path < end; ++path)
            std::sort(sorted_.begin() + sort_.Starts()[path], sorted_.begin() + sort_.Starts()[path + 1]);
        for (uint32_t slot = first; slot < last; ++slot) slots_[sorted_[slot].Index] = slot;
    });
}

}  // namespace city
