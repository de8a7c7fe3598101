#include "engine/base/Memory.h"
#include "engine/base/Workers.h"
#include "engine/entities/Tables.h"

#include <sys/mman.h>

namespace engine::detail {
namespace {

constexpr size_t FirstSlab = 256 * 1024;  // small worlds, such as those of tests, stay small
constexpr size_t LargePage = 2 * 1024 * 1024, LargestSlab = 4 * LargePage;

}  // namespace

ChunkMemory::~ChunkMemory() {
    for (std::byte* slab : slabs_) std::free(slab);
}

std::byte* ChunkMemory::Take(size_t size) {
    auto& free = free_[size];
    if (!free.empty()) {
        std::byte* block = free.back();
        free.pop_back();
        return block;
    }
    if (size > restSize_) {
        size_t slabSize = FirstSlab;
        if (!slabs_.empty() || size > slabSize)
            slabSize = std::max(size, std::clamp(std::bit_floor(total_), 2 * LargePage, LargestSlab));
        total_ += slabSize;
        rest_ = static_cast<std::byte*>(std::aligned_alloc(std::min(slabSize, LargePage), slabSize));
        if (!rest_) throw std::bad_alloc();
        slabs_.push_back(rest_);
        restSize_ = slabSize;
        PreferHugePages(rest_, restSize_);
        // The system clears what it gives, when it is first touched. Of a world that grows by so much, all cores touch it.
        if (slabSize == LargestSlab) {
            Workers::Shared().Run(LargestSlab / LargePage, [&](int page) {
                madvise(rest_ + static_cast<size_t>(page) * LargePage, LargePage, MADV_POPULATE_WRITE);
            });
        }
    }
    restSize_ -= size;
    return std::exchange(rest_, rest_ + size);
}

void ChunkMemory::Give(std::byte* block, size_t size) { free_[size].push_back(block); }

}  // namespace engine::detail
