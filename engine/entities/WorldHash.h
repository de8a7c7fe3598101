#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace engine {

class EntityManager;

// A checksum that tells whether two runs are in the same state. It covers the living entities by index and their components by
// content, and does not depend on the number of threads, the order in memory, versions, padding or pointers. Of components that
// are not trivially copyable, and of `Unhashed` ones, only the presence counts.
struct WorldHash {
    uint64_t Total = 0;

    struct Part {
        std::string_view Component;
        uint64_t Value;
        friend bool operator==(const Part&, const Part&) = default;
    };
    std::vector<Part> Parts;  // by name

    static WorldHash Of(const EntityManager& entities);
    // The first component in which the two differ; empty when they are equal.
    std::string_view FirstDifference(const WorldHash& other) const;
};

}  // namespace engine
