#pragma once

// Private to the storage: tables, their memory, and how rows enter and leave them.

#include "engine/entities/Query.h"

namespace engine::detail {

constexpr uint16_t NoColumn = 0xFFFF;
constexpr std::align_val_t CacheLine{64};  // of chunks and their rows

// Marks what was destroyed but still has clean-up components.
struct DestroyedTag {};

struct Table {
    struct ColumnType {
        const ComponentType* Type;
        const void* SharedValue;  // null unless shared
        uint32_t Stride;          // bytes of each row
        bool Plain;               // rows may be moved and forgotten as bytes
    };

    std::vector<ColumnType> Columns;  // by component id
    std::vector<uint16_t> ColumnOf;   // by component id
    std::vector<Chunk*> Chunks;       // all full but the last; none is empty
    Chunk* Resting = nullptr;         // one that ran empty and comes next: entities pass through many a table
    struct OnCount {
        bool IsStale = true;
        int Count = 0;
    };
    std::vector<OnCount> On;         // by column
    std::vector<uint16_t> Switches;  // columns that have a switch
    std::vector<uint16_t> Complex;   // columns whose rows must be destroyed one by one
    int Count = 0;
    uint32_t RowBits = 0;  // what a row takes
    bool IsTemplate = false, IsSystem = false, IsDestroyed = false, HasCleanUp = false;
    int GroupColumn = -1;

    // Where entities go, found once.
    struct Step {
        const ComponentType* Type;
        Table* To;
        const void* SharedValue = nullptr;
    };
    std::vector<Step> With, Without, WithShared;
    Table* Copied = nullptr;
    Table* Remains = nullptr;

    int Find(const ComponentType& type) const {
        const uint16_t at = ColumnOf[type.Id];
        return at == NoColumn ? -1 : at;
    }
    int CountOn(int column);
};

// One component as it lies in a column.
void ConstructCell(const ComponentType& type, void* target);
void CopyCell(const ComponentType& type, void* target, const void* source);
void MoveCell(const Table::ColumnType& column, void* target, void* source);
void DestroyCell(const ComponentType& type, void* cell);
inline void SetOn(Column& column, int row, bool on) {
    const uint64_t bit = uint64_t{1} << row % 64;
    column.On[row / 64] = on ? column.On[row / 64] | bit : column.On[row / 64] & ~bit;
}

// Poisons a row that is gone, so that the address sanitizer reports any further use.
void CloseToReaders(Chunk& chunk, int row, int count);
void OpenToReaders(Chunk& chunk, int row, int count);

// Calls visit(Entity&) for each reference that a cell holds.
template <typename F>
void ForReferences(const ComponentType& type, void* cell, F&& visit) {
    const auto inRecord = [&](std::byte* record) {
        for (const uint32_t offset : type.EntityOffsets) visit(*reinterpret_cast<Entity*>(record + offset));
    };
    if (type.EntityOffsets.empty()) return;
    if (type.Kind == ComponentKind::Buffer) {
        auto* head = static_cast<BufferHead*>(cell);
        for (int i = 0; i < head->Count; ++i) inRecord(static_cast<std::byte*>(head->Data) + size_t{type.Size} * i);
    } else {
        inRecord(static_cast<std::byte*>(cell));
    }
}

}  // namespace engine::detail

namespace engine {

struct EntityManager::Impl {
    explicit Impl(EntityManager& owner) : Owner(owner) {}

    using Table = detail::Table;
    using Chunk = detail::Chunk;
    using Key = std::vector<std::pair<const ComponentType*, const void*>>;  // type and shared value, by id

    EntityManager& Owner;
    std::vector<std::unique_ptr<Table>> Tables;
    std::unordered_multimap<size_t, Table*> ByKey;
    std::unordered_map<const ComponentType*, std::vector<void*>> SharedValues;
    std::vector<std::unique_ptr<QueryBase>> Singles;  // by component id

    uint32_t Lane = 0;  // the high bits of all handles of this manager
    std::vector<int32_t> FreeIndexes;
    std::vector<Chunk*> Chunks{nullptr};  // by id; null where an id is free, and at 0 for entities in no chunk
    // The way from handles to values: for each component its columns by chunk id, null where a chunk has none.
    std::vector<detail::Column**> Columns;
    std::unique_ptr<detail::Column*[]> AllColumns;
    size_t ChunkRoom = 0;
    void MakeRoomForChunks();
    std::vector<uint32_t> FreeChunks;
    size_t RestingBytes = 0;
    Chunk* TakeResting(Table& table);
    void Free(Chunk& chunk);

    struct Loop {
        const QueryBase* Query;
        Loop* Outer;
    };
    Loop* Loops = nullptr;  // those running

    // Fails when a loop runs.
    void CheckStructure(const char* action, const ComponentType* type = nullptr) const;

    const void* KeepShared(const ComponentType& type, const void* value);
    Table& TableFor(Key key);
    Table& TableWith(Table& from, const ComponentType& type);  // not shared
    Table& TableWithShared(Table& from, const ComponentType& type, const void* value);
    Table& TableWithout(Table& from, const ComponentType& type);
    Table& TableOfCopies(Table& from);
    Table& TableOfRemains(Table& from);  // after destruction

    void MakeHandles(std::span<Entity> made);
    void FreeHandle(int32_t index);
    void SetPlace(Entity entity, const Chunk& chunk, int row) {
        Owner.slots_[entity.Index].Where = chunk.Id << detail::RowBits | static_cast<uint32_t>(row);
    }

    Chunk& ChunkWithRoom(Table& table);
    // Appends rows. Their cells are copied from `sources`, for each column one a row, over and over from the first.
    struct Source {
        const void* Cell;
        bool On;
    };
    void Append(Table& table, std::span<const Entity> made, std::span<const Source> sources, int period);
    // The row's cells are gone already; the table's last row takes its place.
    void CloseRow(Chunk& chunk, int row);
    void DestroyRow(Chunk& chunk, int row);
    void Move(Entity entity, Table& to);

    void Destroy(Entity entity);
    // The head, then all that its group and the groups in it link to. MemberOf then tells a member's place among them.
    std::vector<Entity> GroupOf(Entity head);
    int MemberOf(Entity entity) const;  // -1 for others

    std::unordered_map<int32_t, int> Members;  // of the last group: their places in it, by entity index
};

}  // namespace engine
