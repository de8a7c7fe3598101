#pragma once

#include "city/utility/EnumExtension.h"
#include "engine/entities/Query.h"
#include "engine/scene/FieldTypes.h"

#include <array>
#include <utility>

namespace city::EnumExtension {

namespace detail {

// Which numbers may have a name: all up to 255, single bits, and all bits up to some place.
constexpr int ProbeCount = 256 + 2 * 24;
constexpr uint64_t ProbeAt(int index) {
    if (index < 256) return index;
    const uint64_t bit = uint64_t{1} << (8 + (index - 256) / 2);
    return index % 2 ? 2 * bit - 1 : bit;
}
template <typename T, int Index>
constexpr bool HasName() {
    constexpr uint64_t number = ProbeAt(Index);
    constexpr T value = static_cast<T>(number);
    if constexpr (Bits(value) != number) return false;  // more than the type holds
    else return !engine::detail::EnumValueName<value>().empty();
}

}  // namespace detail

// Every member of T, in ascending order.
template <typename T>
const std::vector<T>& GetAllFlags() {
    static const std::vector<T> members = []<int... Index>(std::integer_sequence<int, Index...>) {
        std::vector<T> found;
        ((detail::HasName<T, Index>() ? found.push_back(static_cast<T>(detail::ProbeAt(Index))) : void()), ...);
        return found;
    }
    (std::make_integer_sequence<int, detail::ProbeCount>());
    return members;
}

// As content spells it; a value without a name gives its number.
template <typename T>
std::string GetName(T value) {
    const std::span<const std::string_view> names = engine::detail::ChoicesOfEnum<T>();
    const uint64_t number = Bits(value);
    return number < names.size() && !names[number].empty() ? std::string(names[number]) : std::to_string(number);
}

// The members that share a bit with the value; never the one without bits.
template <typename T>
std::vector<T> GetFlags(T value) {
    std::vector<T> flags;
    for (const T member : GetAllFlags<T>())
        if (IsFlagSet(value, member)) flags.push_back(member);
    return flags;
}

// The members that the value contains wholly; also the one without bits.
template <typename T>
std::vector<T> GetUniqueFlags(T value) {
    std::vector<T> flags;
    for (const T member : GetAllFlags<T>())
        if (ClearFlags(member, value) == T{}) flags.push_back(member);
    return flags;
}

}  // namespace city::EnumExtension
