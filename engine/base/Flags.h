#pragma once

#include <type_traits>

// Makes an enumeration a set of bits: gives it |, &, ~, |=, &= and HasAny. The line stands right after the enumeration,
// in its namespace.
//
//     enum class Sides : uint8_t { None = 0, Left = 1, Right = 2 };
//     FLAGS(Sides);
#define FLAGS(Type)                                                                                                       \
    [[maybe_unused]] constexpr Type operator|(Type a, Type b) { return Type(::engine::BitsOf(a) | ::engine::BitsOf(b)); } \
    [[maybe_unused]] constexpr Type operator&(Type a, Type b) { return Type(::engine::BitsOf(a) & ::engine::BitsOf(b)); } \
    [[maybe_unused]] constexpr Type operator~(Type a) { return Type(~::engine::BitsOf(a)); }                              \
    [[maybe_unused]] constexpr Type& operator|=(Type& a, Type b) { return a = a | b; }                                    \
    [[maybe_unused]] constexpr Type& operator&=(Type& a, Type b) { return a = a & b; }                                    \
    [[maybe_unused]] constexpr bool HasAny(Type set, Type flags) { return ::engine::BitsOf(set & flags) != 0; }           \
    static_assert(std::is_enum_v<Type>)

namespace engine {

template <typename T>
constexpr std::underlying_type_t<T> BitsOf(T flags) {
    return static_cast<std::underlying_type_t<T>>(flags);
}

}  // namespace engine
