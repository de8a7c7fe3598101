#pragma once

// How entities lie in memory. For the fast paths of EntityManager.h and Query.h; nothing else should need it.
//
// Entities with the same components and the same shared values form a table. A table is a list of chunks, and only its
// last chunk has room. Inside a chunk each component is a column: one array over all rows.

#include "engine/entities/Component.h"

namespace engine::detail {

struct Table;

struct Column {
    std::byte* Data;    // null for tags; of a shared value: the value
    uint64_t* On;       // a bit for each row; null unless switchable
    int* OnCount;       // in the whole table
    uint64_t Changed;   // version of the last write, or of the last entity that entered
};

inline bool IsRowOn(const Column& column, int row) {
    return !column.On || (column.On[row / 64] >> row % 64 & 1);
}

struct Chunk {
    Table* Owner;
    const uint16_t* ColumnOf;  // by component id
    Entity* Entities;
    int Count;
    int Capacity;  // a multiple of 64
    int First;     // row of the table that row 0 is
    int Index;     // in the table

    Column* Columns() { return reinterpret_cast<Column*>(this + 1); }
};

constexpr uint16_t NoColumn = 0xFFFF;

// One for each entity index.
struct Place {
    Chunk* In = nullptr;
    int32_t Row = 0;
    // Of a living entity: that of its handle. Else the number that the next one gets, which matches no handle.
    uint32_t Version = 1;
};

// What a buffer's column holds for each row.
struct BufferHead {
    void* Data = nullptr;
    int32_t Count = 0;
    int32_t Capacity = 0;
};
void GrowBuffer(BufferHead& head, const ComponentType& type, int capacity);
void ClearBuffer(BufferHead& head, const ComponentType& type);  // gives its memory back, too

template <typename T>
inline constexpr size_t StrideOf = KindOf<T> == ComponentKind::Record   ? sizeof(T)
                                   : KindOf<T> == ComponentKind::Buffer ? sizeof(BufferHead)
                                                                        : 0;
// References to tags point here.
template <typename T>
inline T tagValue{};

}  // namespace engine::detail
