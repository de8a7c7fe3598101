#include "engine/base/Memory.h"
#include "engine/entities/Tables.h"

namespace engine::detail {
namespace {

constexpr size_t FirstSlab = 256 * 1024;  // small worlds, such as those of tests, stay small
constexpr size_t LargePage = 2 * 1024 * 1024;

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
            slabSize = std::max(size, std::clamp(std::bit_floor(total_), 2 * LargePage, 16 * LargePage));
        total_ += slabSize;
        rest_ = static_cast<std::byte*>(std::aligned_alloc(std::min(slabSize, LargePage), slabSize));
        if (!rest_) throw std::bad_alloc();
        slabs_.push_back(rest_);
        restSize_ = slabSize;
        PreferHugePages(rest_, restSize_);
    }
    restSize_ -= size;
    return std::exchange(rest_, rest_ + size);
}

void ChunkMemory::Give(std::byte* block, size_t size) { free_[size].push_back(block); }

}  // namespace engine::detail
