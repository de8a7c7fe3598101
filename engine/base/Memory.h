#pragma once

#include <string_view>
#include <vector>

namespace engine {

// Throws a std::runtime_error that names both sizes when the process cannot have so many more bytes. Call it before building
// something large: Linux grants memory that it does not have, and kills the process without a word when it is used.
void ExpectMemory(double bytes, std::string_view forWhat);

// For a large table that is read here and there, between its allocation and its first use. With ordinary pages, the processor
// has to look up where most of them lie.
void PreferHugePages(void* data, size_t size);

// Makes room for so many values in place of the old ones, in huge pages.
template <typename T>
void MakeRoom(std::vector<T>& table, size_t count) {
    if (count > table.capacity()) {
        table = {};
        table.reserve(count + count / 4);
        PreferHugePages(table.data(), table.capacity() * sizeof(T));
    }
    table.resize(count);
}

// What the process occupies of the machine's memory: now, and at most so far. In bytes.
struct ResidentMemory {
    double Now = 0, Peak = 0;
};
ResidentMemory MeasureMemory();

}  // namespace engine
