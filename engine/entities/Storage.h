#pragma once

// How entities lie in memory. For the fast paths of EntityManager.h and Query.h; nothing else should need it.
//
// Entities with the same components and the same shared values form a table (an archetype). A table is a list of chunks, and
// only its last chunk has room. A chunk is a structure of arrays: each component is a column over all rows.

#include "engine/entities/Component.h"

#include <atomic>

namespace engine::detail {

struct Table;

struct Column {
    std::byte* Data;    // null for tags; of a shared value: the value
    uint64_t* On;       // a bit for each row; null unless switchable
    bool* IsStale;      // to be set when a switch changes: the table counts again when asked
    uint64_t* Changed;  // version of the last write, or of the last entity that entered; apart from what all threads read
};

// Parallel loops set the same value from many threads. Only the first write costs.
template <typename T>
void SetMark(T& mark, T value) {
    const std::atomic_ref shared(mark);
    if (shared.load(std::memory_order_relaxed) != value) shared.store(value, std::memory_order_relaxed);
}

// A loop visits these rows without checking their switches again. Switching a component in the meantime clears this.
struct Ahead {
    int64_t End = 0;    // up to this row, or
    uint64_t Rows = 0;  // these of a block of 64
};

inline bool IsRowOn(const Column& column, int row) { return !column.On || (column.On[row / 64] >> row % 64 & 1); }

struct Chunk {
    Table* Owner;
    Entity* Entities;
    int Count;
    int Capacity;  // a multiple of 64
    int Index;     // in the table
    uint32_t Id;   // in the manager

    Column* Columns() { return reinterpret_cast<Column*>(this + 1); }
};

// Where an entity is; nowhere when it does not exist.
struct Place {
    Chunk* In = nullptr;
    int Row = 0;

    explicit operator bool() const { return In != nullptr; }
};

// Where one of its components is; nowhere when the entity or the component does not exist.
struct Cell {
    Column* In = nullptr;
    uint32_t Row = 0;

    explicit operator bool() const { return In != nullptr; }
    std::byte* At(size_t stride) const { return In->Data + stride * Row; }
    bool IsOn() const { return IsRowOn(*In, static_cast<int>(Row)); }
};

constexpr int RowBits = 15;
constexpr uint32_t RowMask = (1u << RowBits) - 1;

constexpr uint32_t MaxEntities = 1u << 24;

// The slot of one entity index. It is small, because the time of a random lookup is mostly the cache miss on it.
struct Slot {
    uint32_t Where = 0;  // the chunk's id, then the row
    // Of a living entity: that of its handle. Else the count that the next one gets, which matches no handle.
    uint32_t Version = 0;
};

// What a buffer's column holds for each row.
struct BufferHead {
    void* Data = nullptr;
    int32_t Count = 0;
    int32_t Capacity = 0;
};
void GrowBuffer(BufferHead& head, const ComponentType& type, int capacity);
void ClearBuffer(BufferHead& head, const ComponentType& type);  // gives its memory back, too

// The bytes that each row takes.
constexpr size_t StrideOf(ComponentKind kind, size_t size) {
    return kind == ComponentKind::Record ? size : kind == ComponentKind::Buffer ? sizeof(BufferHead) : 0;
}
// References to tags point here.
template <typename T>
inline T tagValue{};

}  // namespace engine::detail
