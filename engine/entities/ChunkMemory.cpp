#include "engine/entities/Tables.h"

#include <sys/mman.h>

namespace engine::detail {
namespace {

constexpr size_t FirstSlab = 256 * 1024;  // small worlds, such as those of tests, stay small
constexpr size_t LargePage = 2 * 1024 * 1024;

}  // namespace

ChunkMemory::~ChunkMemory() {
    for (const Slab& slab : slabs_) munmap(slab.Data, slab.Size);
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
        void* data = mmap(nullptr, slabSize + LargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (data == MAP_FAILED) throw std::bad_alloc();
        slabs_.push_back({static_cast<std::byte*>(data), slabSize + LargePage});
        const size_t misfit = reinterpret_cast<uintptr_t>(data) % LargePage;
        rest_ = slabs_.back().Data + (misfit ? LargePage - misfit : 0);
        restSize_ = slabSize;
        if (slabSize >= LargePage) madvise(rest_, restSize_, MADV_HUGEPAGE);
    }
    restSize_ -= size;
    return std::exchange(rest_, rest_ + size);
}

void ChunkMemory::Give(std::byte* block, size_t size) { free_[size].push_back(block); }

}  // namespace engine::detail
