#pragma once

#include "engine/base/Workers.h"

#include <algorithm>
#include <vector>

namespace engine::physics {

// So many items are worth another thread's while.
inline constexpr size_t BatchSize = 32;

// Calls `work(index, batch)` for all indexes, on all cores. The batches do not depend on the number of threads.
template <typename Work>
void InBatches(size_t count, const Work& work) {
    const auto run = [&](int batch) {
        const size_t end = std::min(count, (batch + 1) * BatchSize);
        for (size_t i = batch * BatchSize; i < end; ++i) work(i, batch);
    };
    if (count <= BatchSize) run(0);
    else Workers::Shared().Run(static_cast<int>((count + BatchSize - 1) / BatchSize), run);
}

template <typename Item, typename Work>
void InBatches(const std::vector<Item>& items, const Work& work) {
    InBatches(items.size(), [&](size_t i, int batch) { work(items[i], batch); });
}

}  // namespace engine::physics
