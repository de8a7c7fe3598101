/*
 * Keeps entities as rows of tables, one table for each combination of component types and shared
 * values, with the rows laid out column by column in chunks. TableFor finds or makes a table, and
 * the steps between tables are remembered. Rows enter at the end through Append or Move, which
 * both get space from ChunkWithRoom, and leave through CloseRow, which fills the hole with the
 * table's last row. Cells must be moved out or destroyed before CloseRow, since it overwrites
 * them. SetPlace and the lists of columns by chunk id must follow these changes, as they lead from
 * handles to values.
 */
#include "engine/entities/Tables.h"

#include "engine/entities/Misuse.h"

#if __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace engine {
namespace detail {

void FailIndex(int index, int count) { throw Misuse(fmt::format("element {} of a buffer that has {}", index, count)); }

// The memory is raw, and size_t keeps the product from overflowing int. It must be freed with the
// same alignment.
static void* AllocateElements(const ComponentType& type, int capacity) {
    return ::operator new (size_t{type.Size} * capacity, std::align_val_t(type.Align));
}

// Doubling keeps repeated additions cheap: a full buffer of 4 asked for 5 gets 8, and an empty one
// asked for 1 gets 4. Count stays as it is.
void GrowBuffer(BufferHead& head, const ComponentType& type, int capacity) {
    capacity = std::max({capacity, 2 * head.Capacity, 4});
    void* data = AllocateElements(type, capacity);
    // The old block is freed below without any Destroy, so Move must leave nothing behind that
    // still needs it.
    if (type.Move) {
        for (int i = 0; i < head.Count; ++i) {
            type.Move(static_cast<std::byte*>(data) + size_t{type.Size} * i,
                      static_cast<std::byte*>(head.Data) + size_t{type.Size} * i);
        }
    } else if (head.Count > 0) {
        // An empty buffer may have null Data, which memcpy must not be given even for zero bytes.
        std::memcpy(data, head.Data, size_t{type.Size} * head.Count);
    }
    ::operator delete(head.Data, std::align_val_t(type.Align));
    head.Data = data;
    head.Capacity = capacity;
}

void ClearBuffer(BufferHead& head, const ComponentType& type) {
    if (type.Destroy)
        for (int i = 0; i < head.Count; ++i) type.Destroy(static_cast<std::byte*>(head.Data) + size_t{type.Size} * i);
    ::operator delete(head.Data, std::align_val_t(type.Align));
    // With the head empty again, a second call destroys nothing and deletes null, and the buffer
    // can grow anew.
    head = {};
}

// For a buffer, Construct and Default describe one element while the cell holds just the head, so
// Kind is asked first. The target must be raw memory.
void ConstructCell(const ComponentType& type, void* target) {
    if (type.Kind == ComponentKind::Buffer) new (target) BufferHead();
    else if (type.Construct) type.Construct(target);
    else std::memcpy(target, type.Default, type.Size);
}

// Buffers are copied deeply, so each cell owns its elements. Whatever the target held before is
// not destroyed.
void CopyCell(const ComponentType& type, void* target, const void* source) {
    if (type.Kind == ComponentKind::Buffer) {
        // Constructed before the count is checked, so that an empty source still leaves a valid
        // empty head and costs no allocation.
        auto* to = new (target) BufferHead();
        const auto* from = static_cast<const BufferHead*>(source);
        if (from->Count == 0) return;
        // Without room to grow: most copies keep what they have, and a city has a million.
        *to = {.Data = AllocateElements(type, from->Count), .Count = from->Count, .Capacity = from->Count};
        if (type.Copy) {
            for (int i = 0; i < from->Count; ++i) {
                type.Copy(static_cast<std::byte*>(to->Data) + size_t{type.Size} * i,
                          static_cast<const std::byte*>(from->Data) + size_t{type.Size} * i);
            }
        } else {
            std::memcpy(to->Data, from->Data, size_t{type.Size} * from->Count);
        }
    } else if (type.Copy) {
        type.Copy(target, source);
    } else {
        std::memcpy(target, source, type.Size);
    }
}

// A buffer moves as bytes: its head, and with it the ownership of the elements, passes to the
// target. The source counts as gone afterwards and must not be destroyed, or the elements would be
// freed twice.
void MoveCell(const Table::ColumnType& column, void* target, void* source) {
    if (column.Type->Move && column.Type->Kind == ComponentKind::Record) column.Type->Move(target, source);
    else std::memcpy(target, source, column.Stride);
}

void DestroyCell(const ComponentType& type, void* cell) {
    if (type.Kind == ComponentKind::Buffer) ClearBuffer(*static_cast<BufferHead*>(cell), type);
    else if (type.Destroy) type.Destroy(cell);
}

void CloseToReaders([[maybe_unused]] Chunk& chunk, [[maybe_unused]] int row, [[maybe_unused]] int count) {
#if __SANITIZE_ADDRESS__
    for (size_t i = 0; i < chunk.Owner->Columns.size(); ++i) {
        if (const auto& type = chunk.Owner->Columns[i]; type.Stride > 0)
            ASAN_POISON_MEMORY_REGION(chunk.Columns()[i].Data + size_t{type.Stride} * row, size_t{type.Stride} * count);
    }
#endif
}
void OpenToReaders([[maybe_unused]] Chunk& chunk, [[maybe_unused]] int row, [[maybe_unused]] int count) {
#if __SANITIZE_ADDRESS__
    for (size_t i = 0; i < chunk.Owner->Columns.size(); ++i) {
        if (const auto& type = chunk.Owner->Columns[i]; type.Stride > 0)
            ASAN_UNPOISON_MEMORY_REGION(chunk.Columns()[i].Data + size_t{type.Stride} * row, size_t{type.Stride} * count);
    }
#endif
}

namespace {

// Goes word by word. Row 60 with count 10 sets bits 60 to 63 of word 0, then bits 0 to 5 of word
// 1.
void SwitchOn(Column& column, int row, int count) {
    for (int end = row + count; row < end;) {
        const int inWord = std::min(64 - row % 64, end - row);
        // Shifting a 64-bit value by 64 is undefined, so a full word gets its mask directly.
        column.On[row / 64] |= (inWord == 64 ? ~uint64_t{0} : (uint64_t{1} << inWord) - 1) << row % 64;
        row += inWord;
    }
}

// Small at first: most combinations have few entities. Each further chunk is as large as all before it, up to a limit:
// every change of chunk costs a loop about a microsecond of waiting for memory.
size_t BlockSize(const Table& table, int chunk) {
    // Chunks 0 and 1 get 16 KiB, chunk 3 gets 64 KiB and chunk 7 reaches the limit of 1 MiB, each
    // before the added quarter. RestingBytes relies on the same table and index giving the same
    // size again.
    constexpr size_t first = 16 * 1024, last = 1024 * 1024;
    // Room for 64 rows plus a spare cache line for each column and for the entities, so that even
    // very wide rows yield a capacity above zero.
    const size_t atLeast = std::bit_ceil(64 * table.RowBits / 8 + 64 * (table.Columns.size() + 1));
    const size_t size = std::max(atLeast, std::min(first << std::clamp(chunk - 1, 0, 10), last));
    // Not a power of two: the same column of all chunks would share a part of the caches and leave the rest unused. This much
    // more, since the heap would keep it free otherwise.
    return size + size / 4;
}

}  // namespace
}  // namespace detail

using namespace detail;

// --- which table ---

const void* EntityManager::Impl::KeepShared(const ComponentType& type, const void* value) {
    // Equal values share one kept copy, so from here on comparing pointers is enough to compare
    // shared values.
    auto& values = SharedValues[&type];
    for (void* kept : values)
        if (type.Equal(kept, value)) return kept;
    void* kept = ::operator new(type.Size, std::align_val_t(type.Align));
    CopyCell(type, kept, value);
    return values.emplace_back(kept);
}

// Sorting makes the key independent of the order in which components were named, and gives all
// tables their columns by id, which Move needs to walk two tables side by side.
EntityManager::Impl::Table& EntityManager::Impl::TableFor(Key key) {
    std::ranges::sort(key, {}, [](const auto& part) { return part.first->Id; });
    key.erase(std::ranges::unique(key, {}, [](const auto& part) { return part.first; }).begin(), key.end());
    size_t hash = key.size();
    for (const auto& [type, value] : key)
        hash = (hash ^ type->Id ^ reinterpret_cast<uintptr_t>(value) << 16) * 0x9E3779B97F4A7C15;

    const auto [first, last] = ByKey.equal_range(hash);
    for (auto it = first; it != last; ++it) {
        // Different keys can have the same hash, so the columns themselves decide.
        const bool same = std::ranges::equal(it->second->Columns, key, [](const auto& column, const auto& part) {
            return column.Type == part.first && column.SharedValue == part.second;
        });
        if (same) return *it->second;
    }

    auto table = std::make_unique<Table>();
    table->ColumnOf.assign(CountComponents(), NoColumn);
    table->RowBits = 8 * sizeof(Entity);
    for (const auto& [type, value] : key) {
        const auto at = static_cast<uint16_t>(table->Columns.size());
        table->ColumnOf[type->Id] = at;
        // Plainness follows from Move alone: a record that needs Destroy must have Move too, or
        // its rows are dropped without it.
        const bool isPlain = type->Kind != ComponentKind::Buffer && (type->Kind != ComponentKind::Record || !type->Move);
        const Table::ColumnType column{type, value, static_cast<uint32_t>(StrideOf(type->Kind, type->Size)), isPlain};
        // Counted in bits because a switch takes just one: a switchable component of 12 bytes adds
        // 97.
        table->RowBits += 8 * column.Stride + type->Switchable;
        if (!column.Plain) table->Complex.push_back(at);
        if (type->Switchable) table->Switches.push_back(at);
        table->HasCleanUp |= type->CleanUp;
        table->IsTemplate |= type == &TypeOf<TemplateTag>();
        table->IsSystem |= type == &TypeOf<SystemTag>();
        table->IsDestroyed |= type == &TypeOf<DestroyedTag>();
        if (type == &TypeOf<LinkedEntityGroup>()) table->GroupColumn = at;
        table->Columns.push_back(column);
    }
    // Chunks keep pointers to these flags, so the vector must not be resized once the table has
    // chunks.
    table->On.resize(key.size());
    // The plain pointer stays valid while Tables grows, because the table itself lies on the heap.
    ByKey.emplace(hash, table.get());
    return *Tables.emplace_back(std::move(table));
}

namespace {

EntityManager::Impl::Key KeyOf(const Table& table, auto&& keep) {
    EntityManager::Impl::Key key;
    for (const auto& column : table.Columns)
        if (keep(*column.Type)) key.emplace_back(column.Type, column.SharedValue);
    return key;
}

}  // namespace

EntityManager::Impl::Table& EntityManager::Impl::TableWith(Table& from, const ComponentType& type) {
    for (const auto& step : from.With)
        if (step.Type == &type) return *step.To;
    Key key = KeyOf(from, [](auto&) { return true; });
    // If the table has this type already, TableFor drops the duplicate and the step leads back to
    // the same table.
    key.emplace_back(&type, nullptr);
    Table& to = TableFor(std::move(key));
    from.With.push_back({&type, &to});
    return to;
}

EntityManager::Impl::Table& EntityManager::Impl::TableWithShared(Table& from, const ComponentType& type, const void* value) {
    const void* shared = KeepShared(type, value);
    // A kept value belongs to one type, so its address alone identifies the step.
    for (const auto& step : from.WithShared)
        if (step.SharedValue == shared) return *step.To;
    // The type's former value is left out first: TableFor keeps one entry for each type, and its
    // sort does not promise which of two would stay.
    Key key = KeyOf(from, [&](auto& kept) { return &kept != &type; });
    key.emplace_back(&type, shared);
    Table& to = TableFor(std::move(key));
    from.WithShared.push_back({&type, &to, shared});
    return to;
}

EntityManager::Impl::Table& EntityManager::Impl::TableWithout(Table& from, const ComponentType& type) {
    for (const auto& step : from.Without)
        if (step.Type == &type) return *step.To;
    Table& to = TableFor(KeyOf(from, [&](auto& kept) { return &kept != &type; }));
    from.Without.push_back({&type, &to});
    return to;
}

EntityManager::Impl::Table& EntityManager::Impl::TableOfCopies(Table& from) {
    if (!from.Copied) {
        // Shared values stay, but a copy of a template is an ordinary entity, and clean-up
        // components remain with the original.
        from.Copied = &TableFor(KeyOf(from, [](const ComponentType& type) {
            return !type.CleanUp && &type != &TypeOf<TemplateTag>() && &type != &TypeOf<DestroyedTag>();
        }));
    }
    return *from.Copied;
}

EntityManager::Impl::Table& EntityManager::Impl::TableOfRemains(Table& from) {
    if (!from.Remains) {
        Key key = KeyOf(from, [](const ComponentType& type) { return type.CleanUp; });
        key.emplace_back(&TypeOf<DestroyedTag>(), nullptr);
        from.Remains = &TableFor(std::move(key));
    }
    return *from.Remains;
}

int Table::CountOn(int column) {
    // Recounts only after a switch was touched. Whoever changes a bit must set IsStale, or the old
    // count is returned.
    auto& [isStale, count] = On[column];
    if (isStale) {
        count = 0;
        // Whole words are counted, including bits past the last row, so those must be zero.
        // ChunkWithRoom clears them at first and CloseRow clears each row that goes.
        for (Chunk* chunk : Chunks)
            for (int block = 0; block * 64 < chunk->Count; ++block) count += std::popcount(chunk->Columns()[column].On[block]);
        isStale = false;
    }
    return count;
}

// --- rows ---

void EntityManager::Impl::MakeRoomForChunks() {
    // Room doubles from 16, with one array for all components: at room 32, the list of component 3
    // starts at element 96. New places are null, meaning that the chunk has no such column.
    const size_t room = std::max<size_t>(2 * ChunkRoom, 16);
    Columns.resize(CountComponents());
    auto all = std::make_unique<Column*[]>(room * Columns.size());
    for (size_t type = 0; type < Columns.size(); ++type)
        Columns[type] = std::copy_n(Columns[type], ChunkRoom, &all[room * type]) - ChunkRoom;
    // Replaced after the copying, since the old lists lie in the array that this frees.
    AllColumns = std::move(all);
    ChunkRoom = room;
    Owner.columns_ = Columns.data();
}

// Rows are added at the end, so only the last chunk can have room. A new or resting chunk comes
// back empty, and the caller must fill it at once, as no chunk in the list may stay empty.
Chunk& EntityManager::Impl::ChunkWithRoom(Table& table) {
    if (!table.Chunks.empty() && table.Chunks.back()->Count < table.Chunks.back()->Capacity) return *table.Chunks.back();
    if (Chunk* resting = TakeResting(table)) return *table.Chunks.emplace_back(resting);

    const int index = static_cast<int>(table.Chunks.size());
    const size_t columns = table.Columns.size();
    // The capacity is rounded down to 64 rows, so switches fill whole words. With 160 bits a row
    // and 2 columns, 20480 bytes less 192 hold 1014 rows, which become 960. It is also capped,
    // because SetPlace packs the row into the low bits beside the chunk id.
    const size_t size = BlockSize(table, index);
    auto* data = static_cast<std::byte*>(::operator new(size, CacheLine));
    // One allocation holds the chunk, its columns and their change versions. Rounding up, say from
    // 200 to 256, starts the versions on a cache line of their own.
    const size_t headerSize = (sizeof(Chunk) + sizeof(Column) * columns + 63) / 64 * 64;
    auto* chunk = static_cast<Chunk*>(::operator new(headerSize + sizeof(uint64_t) * columns, CacheLine));
    auto* changed = reinterpret_cast<uint64_t*>(reinterpret_cast<std::byte*>(chunk) + headerSize);
    *chunk = {
        .Owner = &table,
        .Entities = reinterpret_cast<Entity*>(data),
        .Count = 0,
        .Capacity = static_cast<int>(std::min((size - 64 * (columns + 1)) * 8 / table.RowBits / 64 * 64, size_t{1} << RowBits)),
        .Index = index,
        .Id = FreeChunks.empty() ? static_cast<uint32_t>(Chunks.size()) : FreeChunks.back()};
    if (FreeChunks.empty()) Chunks.push_back(chunk);
    else FreeChunks.pop_back();
    Chunks[chunk->Id] = chunk;
    // The push may have moved the array, so the owner's pointer is renewed.
    Owner.chunks_ = Chunks.data();
    // New ids rise by one, so equality catches the first that does not fit. This must come before
    // the columns are entered below.
    if (chunk->Id == ChunkRoom) MakeRoomForChunks();
    // The capacity keeps columns on cache lines; one line between them keeps them from sharing cache sets.
    const auto take = [&](size_t bytes) { return std::exchange(data, data + bytes + 64); };
    take(sizeof(Entity) * chunk->Capacity);
    for (size_t i = 0; i < columns; ++i) {
        const auto& type = table.Columns[i];
        Column& column =
            *new (&chunk->Columns()[i]) Column{nullptr, nullptr, &table.On[i].IsStale, new (&changed[i]) uint64_t{0}};
        Columns[type.Type->Id][chunk->Id] = &column;
        // All rows of the chunk read the one kept value, which the chunk does not own.
        if (type.SharedValue) column.Data = static_cast<std::byte*>(const_cast<void*>(type.SharedValue));
        else if (type.Stride > 0) column.Data = take(size_t{type.Stride} * chunk->Capacity);
    }
    for (const uint16_t i : table.Switches) {
        chunk->Columns()[i].On = reinterpret_cast<uint64_t*>(data);
        data = std::fill_n(data, chunk->Capacity / 8, std::byte{0});
    }
    CloseToReaders(*chunk, 0, chunk->Capacity);
    return *table.Chunks.emplace_back(chunk);
}

// `sources` holds `period` entries for each column in turn. With a period of 3, entity 7 takes
// entry 2 * 3 + 7 % 3 = 7 for column 2. A null Cell means the default value.
void EntityManager::Impl::Append(Table& table, std::span<const Entity> made, std::span<const Source> sources, int period) {
    for (size_t done = 0; done < made.size();) {
        Chunk& chunk = ChunkWithRoom(table);
        const int first = chunk.Count;
        const int count = std::min(chunk.Capacity - first, static_cast<int>(made.size() - done));
        OpenToReaders(chunk, first, count);
        std::copy_n(&made[done], count, chunk.Entities + first);
        for (int i = 0; i < count; ++i) SetPlace(made[done + i], chunk, first + i);
        for (size_t c = 0; c < table.Columns.size(); ++c) {
            const auto& [type, shared, stride, plain] = table.Columns[c];
            Column& column = chunk.Columns()[c];
            *column.Changed = Owner.version_;
            const Source* source = &sources[c * period];
            const auto at = [&](int i) -> const Source& { return source[(done + i) % period]; };
            std::byte* cells = column.Data + size_t{stride} * first;
            if (plain && stride > 0) {
                // The first ones are copied one by one; then what is there doubles until all are filled.
                int filled = std::min(count, period);
                for (int i = 0; i < filled; ++i)
                    std::memcpy(cells + stride * i, at(i).Cell ? at(i).Cell : type->Default, stride);
                // With a period of 3 and 10 rows, 3 cells become 6, then 4 more are copied. What
                // is filled stays a multiple of the period until the last copy, so the pattern
                // continues unbroken.
                for (; filled < count; filled = std::min(2 * filled, count))
                    std::memcpy(cells + size_t{stride} * filled, cells, size_t{stride} * std::min(filled, count - filled));
            } else if (stride > 0) {
                for (int i = 0; i < count; ++i) {
                    if (at(i).Cell) CopyCell(*type, cells + size_t{stride} * i, at(i).Cell);
                    else ConstructCell(*type, cells + size_t{stride} * i);
                }
            }
            if (!column.On) continue;
            *column.IsStale = true;
            if (period == 1) {
                // Nothing is written for rows that are off, as the bits past the last row are zero
                // already.
                if (source->On) SwitchOn(column, first, count);
            } else {
                for (int i = 0; i < count; ++i) SetOn(column, first + i, at(i).On);
            }
        }
        chunk.Count += count;
        table.Count += count;
        done += count;
    }
}

void EntityManager::Impl::CloseRow(Chunk& chunk, int row) {
    Table& table = *chunk.Owner;
    Chunk& last = *table.Chunks.back();
    const int lastRow = last.Count - 1;
    // The last row's bit is read before it is cleared. If the closed row is itself the last, both
    // steps hit the same bit and it ends up off.
    for (const uint16_t i : table.Switches) {
        Column& column = chunk.Columns()[i];
        Column& lastColumn = last.Columns()[i];
        *column.IsStale = true;
        SetOn(column, row, IsRowOn(lastColumn, lastRow));
        SetOn(lastColumn, lastRow, false);
    }
    if (&chunk != &last || row != lastRow) {
        for (size_t i = 0; i < table.Columns.size(); ++i) {
            const auto& type = table.Columns[i];
            Column& column = chunk.Columns()[i];
            Column& lastColumn = last.Columns()[i];
            if (type.Stride > 0)
                MoveCell(type, column.Data + size_t{type.Stride} * row, lastColumn.Data + size_t{type.Stride} * lastRow);
            // Whoever has yet to see the moved entity's changes must find them here.
            *column.Changed = std::max(*column.Changed, *lastColumn.Changed);
        }
        const Entity moved = last.Entities[lastRow];
        chunk.Entities[row] = moved;
        SetPlace(moved, chunk, row);
    }
    --table.Count;
    // Comes after the cells were moved out, because reading them later would be reported.
    CloseToReaders(last, lastRow, 1);
    if (--last.Count > 0) return;
    table.Chunks.pop_back();
    // A table keeps one resting chunk at most, and it is the one that would come right after its
    // last. So a chunk returns to the index it was made for.
    if (Chunk* next = TakeResting(table)) Free(*next);
    constexpr size_t MostResting = 32 << 20;  // of all tables
    const size_t size = BlockSize(table, last.Index);
    if (RestingBytes + size <= MostResting) {
        RestingBytes += size;
        table.Resting = &last;
    } else {
        Free(last);
    }
}

Chunk* EntityManager::Impl::TakeResting(Table& table) {
    if (table.Resting) RestingBytes -= BlockSize(table, table.Resting->Index);
    return std::exchange(table.Resting, nullptr);
}

void EntityManager::Impl::Free(Chunk& chunk) {
    // The heap must get the memory back unpoisoned. No cells are destroyed here, so the chunk must
    // have no rows left.
    OpenToReaders(chunk, 0, chunk.Capacity);
    ::operator delete(chunk.Entities, CacheLine);
    Chunks[chunk.Id] = nullptr;
    // Reads the chunk's owner and id, so it has to run before the chunk is deleted.
    for (const auto& column : chunk.Owner->Columns) Columns[column.Type->Id][chunk.Id] = nullptr;
    FreeChunks.push_back(chunk.Id);
    ::operator delete(&chunk, CacheLine);
}

void EntityManager::Impl::DestroyRow(Chunk& chunk, int row) {
    const Table& table = *chunk.Owner;
    for (const uint16_t i : table.Complex)
        DestroyCell(*table.Columns[i].Type, chunk.Columns()[i].Data + size_t{table.Columns[i].Stride} * row);
    CloseRow(chunk, row);
}

// `to` must not be the table the entity is in: CloseRow would then move the new row into the old
// place, and the place set at the end would be wrong.
void EntityManager::Impl::Move(Entity entity, Table& to) {
    const Place place = Owner.Find(entity);
    Chunk& from = *place.In;
    Table& table = *from.Owner;
    const int row = place.Row;
    Chunk& chunk = ChunkWithRoom(to);
    const int newRow = chunk.Count++;
    OpenToReaders(chunk, newRow, 1);
    ++to.Count;
    chunk.Entities[newRow] = entity;

    // A row has a cache line in each column. Asked for together, they come in the time of a few.
    for (size_t i = 0; i < table.Columns.size(); ++i)
        __builtin_prefetch(from.Columns()[i].Data + size_t{table.Columns[i].Stride} * row);

    // Both lists of columns are in the same order.
    size_t old = 0;
    // Destroys the old cells that have no column in the new table. From ids 2, 5, 7 to 2, 6, 7, it
    // destroys 5 on reaching 6, and 7 is then moved.
    const auto skip = [&](uint32_t id) {
        for (; old < table.Columns.size() && table.Columns[old].Type->Id < id; ++old) {
            if (!table.Columns[old].Plain)
                DestroyCell(*table.Columns[old].Type, from.Columns()[old].Data + size_t{table.Columns[old].Stride} * row);
        }
    };
    for (size_t i = 0; i < to.Columns.size(); ++i) {
        const auto& type = to.Columns[i];
        // Changes are noted for a chunk's whole column, so its other rows count as changed too.
        Column& column = chunk.Columns()[i];
        *column.Changed = Owner.version_;
        std::byte* cell = column.Data + size_t{type.Stride} * newRow;
        skip(type.Type->Id);
        bool on = true;
        if (old < table.Columns.size() && table.Columns[old].Type == type.Type) {
            // Stepping past the column keeps `skip` from destroying the cell that was just moved
            // out.
            Column& source = from.Columns()[old++];
            if (type.Stride > 0) MoveCell(type, cell, source.Data + size_t{type.Stride} * row);
            on = IsRowOn(source, row);
        } else if (type.Stride > 0) {
            ConstructCell(*type.Type, cell);
        }
        if (column.On) {
            SetOn(column, newRow, on);
            *column.IsStale = true;
        }
    }
    // Destroys what is left after the last column of the new table.
    skip(~0u);
    CloseRow(from, row);
    SetPlace(entity, chunk, newRow);
}

}  // namespace engine
