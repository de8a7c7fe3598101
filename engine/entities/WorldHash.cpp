/*
 * Computes a checksum of the entities, chunk by chunk on the workers, and merges the results by
 * component name. Each chunk yields one sum per column and one over its entities; since sums
 * ignore order, it doesn't matter how entities are spread over chunks. The map then sorts the
 * parts, which gives Total a fixed order to chain them in and lets FirstDifference walk two lists
 * side by side.
 */
#include "engine/entities/WorldHash.h"

#include "engine/base/Workers.h"
#include "engine/entities/Tables.h"

#include <map>

namespace engine {

using namespace detail;

namespace {

// Each step can be undone, so different values stay different. Zero stays zero.
uint64_t Mix(uint64_t value) {
    value = (value ^ value >> 32) * 0xD6E8FEB86659FD93;
    value = (value ^ value >> 32) * 0xD6E8FEB86659FD93;
    return value ^ value >> 32;
}

uint64_t HashRecord(uint64_t hash, const ComponentType& type, const std::byte* record) {
    for (const auto& [offset, size] : type.Hashed) {
        // Eight bytes at a time, the last part filled up with zeros: a range of 12 gives a part of
        // 8 and one of 4.
        for (uint32_t at = 0; at < size; at += 8) {
            uint64_t part = 0;
            std::memcpy(&part, record + offset + at, std::min(size - at, 8u));
            hash = Mix(hash ^ part);
        }
    }
    return hash;
}

// A sum over entities, so that their order does not matter.
uint64_t HashColumn(const Table::ColumnType& column, Chunk& chunk, int at) {
    const ComponentType& type = *column.Type;
    const Column& in = chunk.Columns()[at];
    uint64_t sum = 0;
    for (int row = 0; row < chunk.Count; ++row) {
        // The lowest bit tells whether the component is on: index 5 gives 11 when on and 10 when
        // off. The index ties content to its entity, so that two entities swapping values show in
        // the sum.
        uint64_t hash = Mix(static_cast<uint64_t>(chunk.Entities[row].Index) << 1 | IsRowOn(in, row));
        const std::byte* cell = in.Data + size_t{column.Stride} * row;
        if (type.Kind == ComponentKind::Buffer) {
            const auto& head = *reinterpret_cast<const BufferHead*>(cell);
            hash = Mix(hash + static_cast<uint64_t>(head.Count));
            for (int i = 0; i < head.Count; ++i)
                hash = HashRecord(hash, type, static_cast<const std::byte*>(head.Data) + size_t{type.Size} * i);
        } else if (type.Kind != ComponentKind::Tag) {
            hash = HashRecord(hash, type, cell);
        }
        sum += hash;
    }
    return sum;
}

}  // namespace

WorldHash WorldHash::Of(const EntityManager& entities) {
    std::vector<Chunk*> chunks;
    for (Chunk* chunk : entities.impl_->Chunks)
        if (chunk && chunk->Count > 0) chunks.push_back(chunk);
    std::vector<std::vector<uint64_t>> sums(chunks.size());
    // Each task writes to its own list, so no lock is needed.
    Workers::Shared().Run(static_cast<int>(chunks.size()), [&](int i) {
        const auto& columns = chunks[i]->Owner->Columns;
        for (size_t c = 0; c < columns.size(); ++c) sums[i].push_back(HashColumn(columns[c], *chunks[i], static_cast<int>(c)));
        // One more sum after those of the columns, over the entities themselves, so that one
        // without components counts too.
        sums[i].push_back(0);
        for (int row = 0; row < chunks[i]->Count; ++row)
            sums[i].back() += Mix(static_cast<uint64_t>(chunks[i]->Entities[row].Index));
    });

    std::map<std::string_view, uint64_t> parts;
    for (size_t i = 0; i < chunks.size(); ++i) {
        const auto& columns = chunks[i]->Owner->Columns;
        for (size_t c = 0; c < columns.size(); ++c) parts[columns[c].Type->FullName] += sums[i][c];
        parts["Entity"] += sums[i].back();
    }
    WorldHash hash;
    for (const auto& [name, value] : parts) {
        hash.Parts.push_back({name, value});
        for (const char letter : name) hash.Total = Mix(hash.Total ^ static_cast<uint8_t>(letter));
        hash.Total = Mix(hash.Total ^ value);
    }
    return hash;
}

std::string_view WorldHash::FirstDifference(const WorldHash& other) const {
    const auto [mine, others] = std::ranges::mismatch(Parts, other.Parts);
    if (mine == Parts.end() && others == other.Parts.end()) return {};
    if (mine == Parts.end()) return others->Component;
    if (others == other.Parts.end()) return mine->Component;
    // The lists are sorted, so when the names differ the smaller one is what the other list lacks:
    // A, C against A, B, C gives B.
    return std::min(mine->Component, others->Component);
}

}  // namespace engine
