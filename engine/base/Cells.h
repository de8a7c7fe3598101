#pragma once

#include "engine/base/Maths.h"

#include <cstdint>

namespace engine {

// Spatial hashing: the cell of a position in a uniform grid, and the key of that cell. Content stores keys, so the hash
// function must never change.
inline Int3 CellOf(const Vec3& position, float size) {
    const auto cell = [size](float v) {
        const float index = std::floor(v / size);
        return index > -2147483648.0f && index < 2147483648.0f ? static_cast<int>(index) : INT32_MIN;
    };
    return {cell(position.x), cell(position.y), cell(position.z)};
}

constexpr int CellKey(const Int3& cell) {
    return static_cast<int>(static_cast<uint32_t>(cell.x) * 0x4C7F6DD1u + static_cast<uint32_t>(cell.y) * 0x4822A3E9u +
                            static_cast<uint32_t>(cell.z) * 0xAAC3C25Du + 0xD21D0945u);
}

}  // namespace engine
