#pragma once

#include "city/City.h"

#include <bit>
#include <cstdint>
#include <type_traits>
#include <vector>

// Enumerations whose values are sets of bits. What members they have: EnumMembers.h.
namespace city::EnumExtension {

template <typename T>
requires std::is_enum_v<T>
constexpr uint64_t Bits(T value) { return static_cast<std::make_unsigned_t<std::underlying_type_t<T>>>(value); }

// True when they share any bit.
template <typename T>
constexpr bool IsFlagSet(T value, T flag) {
    return (Bits(value) & Bits(flag)) != 0;
}
template <typename T>
constexpr T SetFlags(T value, T flags, bool on = true) {
    return static_cast<T>(on ? Bits(value) | Bits(flags) : Bits(value) & ~Bits(flags));
}
template <typename T>
constexpr T ClearFlags(T value, T flags) {
    return SetFlags(value, flags, false);
}

// The numbers of the set bits, lowest first.
inline std::vector<int> GetIndexLayers(uint32_t mask) {
    std::vector<int> indexes;
    for (; mask; mask &= mask - 1) indexes.push_back(std::countr_zero(mask));
    return indexes;
}
// The number of the highest set bit; -1 when there is none.
constexpr int LayerToIndex(uint32_t mask) { return static_cast<int>(std::bit_width(mask)) - 1; }

}  // namespace city::EnumExtension
