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
    auto& free = free_[std::countr_zero(size)];
    if (!free.empty()) {
        std::byte* block = free.back();
        free.pop_back();
        return block;
    }
    if (size > restSize_) {
        while (restSize_ >= 4096) {  // what is left of the old slab serves smaller chunks
            const size_t part = std::bit_floor(restSize_);
            free_[std::countr_zero(part)].push_back(rest_);
            rest_ += part;
            restSize_ -= part;
        }
        const size_t slabSize = slabs_.empty() && size <= FirstSlab ? FirstSlab : std::max(size, 2 * LargePage);
        void* data = mmap(nullptr, slabSize + LargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (data == MAP_FAILED) throw std::bad_alloc();
        slabs_.push_back({static_cast<std::byte*>(data), slabSize + LargePage});
        const size_t misfit = reinterpret_cast<uintptr_t>(data) % LargePage;
        rest_ = slabs_.back().Data + (misfit ? LargePage - misfit : 0);
        restSize_ = slabSize;
        if (slabSize >= LargePage) madvise(rest_, restSize_, MADV_HUGEPAGE);
    }
    std::byte* block = rest_;
    rest_ += size;
    restSize_ -= size;
    return block;
}

void ChunkMemory::Give(std::byte* block, size_t size) { free_[std::countr_zero(size)].push_back(block); }

}  // namespace engine::detail
