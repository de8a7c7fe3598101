/*
 * Copies entities from another manager into this one, with the references between them pointing at
 * the copies. One thread makes the handles, finds the tables and sets aside the rows in batches;
 * then the workers fill the batches side by side. The first part settles all that is shared, such
 * as counts and chunks, so the workers write rows that belong to one batch each. References go
 * through a table that leads from a source's index to its copy.
 */
#include "engine/base/Workers.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Misuse.h"
#include "engine/entities/Tables.h"

namespace engine {

using namespace detail;

namespace {

// Rows of a chunk that are made, and the sources that they are copied from.
struct NewRows {
    Chunk* In;
    int First;
    std::span<const uint32_t> Sources;
};

// Bits of a switch that lie in one word are written by one thread.
constexpr int RowsOfAWord = 64, MostRows = 16 * RowsOfAWord;

}  // namespace

std::vector<Entity> EntityManager::CopyFrom(const EntityManager& other, std::span<const Entity> sources,
                                            const std::function<Entity(Entity)>& outside) {
    impl_->CheckStructure("CopyFrom");
    // Checked before any handle is made, so a bad source leaves no half-made copies. The lookups
    // below also rely on it.
    if (!std::ranges::all_of(sources, [&](Entity source) { return other.Exists(source); }))
        throw Misuse("CopyFrom: an entity that does not exist");
    std::vector<Entity> made(sources.size());
    impl_->MakeHandles(made);
    if (sources.empty()) return made;
    const auto [first, last] = std::ranges::minmax(sources, {}, &Entity::Index);
    // For sources with indices 10 to 14 this has five entries, and source 12 is at 2. Indices in
    // between that are not copied stay no entity. A source listed twice gets two copies, and
    // references lead to the later one.
    std::vector<Entity> copyOf(last.Index - first.Index + 1);  // by the source's index, from that of the first one
    for (size_t i = 0; i < sources.size(); ++i) copyOf[sources[i].Index - first.Index] = made[i];

    std::vector<std::pair<Table*, std::vector<uint32_t>>> tables;  // with the sources of their new rows
    std::unordered_map<const Table*, size_t> tableOf;
    for (size_t i = 0; i < sources.size(); ++i) {
        const Table* from = other.Find(sources[i]).In->Owner;
        const auto [found, isNew] = tableOf.try_emplace(from);
        if (isNew) {
            Impl::Key key;
            for (const auto& [type, shared, stride, plain] : from->Columns) {
                if (type->BuildTime || type->CleanUp || type == &TypeOf<DestroyedTag>()) continue;
                // A shared value belongs to its manager, so this one keeps its own and the key
                // names that.
                key.emplace_back(type, shared ? impl_->KeepShared(*type, shared) : nullptr);
            }
            Table* to = &impl_->TableFor(std::move(key));
            // Two source tables can lead to one table here, as they may differ just in components
            // that are left out; their rows are then gathered in one entry.
            found->second =
                static_cast<size_t>(std::ranges::find(tables, to, &decltype(tables)::value_type::first) - tables.begin());
            if (found->second == tables.size()) tables.push_back({to, {}});
        }
        // The position in the list, not the entity's index: it leads to both the source and its
        // copy in `made`.
        tables[found->second].second.push_back(static_cast<uint32_t>(i));
    }

    // The batches point into the lists in `tables`, which must not change from here on.
    std::vector<NewRows> all;
    for (const auto& [table, numbers] : tables) {
        for (std::span<const uint32_t> rest = numbers; !rest.empty();) {
            Chunk& chunk = impl_->ChunkWithRoom(*table);
            // Makes a full batch end at a word's edge: from row 70, 70 % 64 is 6, so up to 1018
            // rows are taken and the next batch starts at 1088, which is 17 * 64.
            const int toWord = MostRows - chunk.Count % RowsOfAWord;
            const size_t count = std::min<size_t>(rest.size(), std::min(toWord, chunk.Capacity - chunk.Count));
            all.push_back({&chunk, chunk.Count, rest.first(count)});
            OpenToReaders(chunk, chunk.Count, static_cast<int>(count));
            chunk.Count += static_cast<int>(count);
            table->Count += static_cast<int>(count);
            rest = rest.subspan(count);
        }
        for (const uint16_t column : table->Switches) table->On[column].IsStale = true;
    }

    const auto translate = [&](Entity& reference) {
        const bool isInRange = reference.Index >= first.Index && reference.Index <= last.Index;
        // Exists compares the version too, so an old handle whose index was used again does not
        // get the copy of the newcomer.
        const Entity copy = isInRange && other.Exists(reference) ? copyOf[reference.Index - first.Index] : Entity();
        // An empty reference stays empty. One to an entity that was not copied goes to `outside`,
        // or becomes empty without it. Workers call `outside` at the same time, so it must bear
        // that.
        reference = copy || !reference || !outside ? copy : outside(reference);
    };
    Workers::Shared().Run(static_cast<int>(all.size()), [&](int number) {
        const auto& [chunk, firstRow, numbers] = all[static_cast<size_t>(number)];
        const Table& table = *chunk->Owner;
        for (size_t i = 0; i < numbers.size(); ++i) {
            const int row = firstRow + static_cast<int>(i);
            chunk->Entities[row] = made[numbers[i]];
            impl_->SetPlace(made[numbers[i]], *chunk, row);
        }
        for (size_t c = 0; c < table.Columns.size(); ++c) {
            const auto& [type, shared, stride, plain] = table.Columns[c];
            Column& column = chunk->Columns()[c];
            SetMark(*column.Changed, version_);
            for (size_t i = 0; i < numbers.size(); ++i) {
                const int row = firstRow + static_cast<int>(i);
                // Looked up by type, as the source's table may have other columns than the new
                // one.
                const Cell source = other.Find(sources[numbers[i]], *type);
                // Before the test of the stride, because a tag has no bytes but may have a switch.
                if (column.On) SetOn(column, row, source.IsOn());
                if (stride == 0) continue;
                std::byte* cell = column.Data + size_t{stride} * row;
                CopyCell(*type, cell, source.At(stride));
                // Done on the new cell, so the source keeps its own references.
                ForReferences(*type, cell, translate);
            }
        }
    });
    return made;
}

}  // namespace engine
