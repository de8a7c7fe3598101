#pragma once

#include "engine/scene/Fields.h"

#include <optional>

// Numbers from 0 to 31 that content knows by name, such as those of layers:
//
//     field("castMask", Named<Layers::Names>(&Bullet::castMask));    // castMask Car Character
namespace engine {

struct NumberNames {
    std::string_view One, Several;           // "layer", "layers"
    std::string_view (*NameOf)(int number);  // empty for one without a name, which stays a number
};

// Stand for an int, and for a uint32_t that has a bit for each number.
template <const NumberNames& Names>
struct NamedNumber {
    int32_t Value = 0;
};
template <const NumberNames& Names>
struct NamedBits {
    uint32_t Value = 0;
};

template <const NumberNames& Names, typename T>
NamedNumber<Names> T::*Named(int32_t T::*member) {
    return std::bit_cast<NamedNumber<Names> T::*>(member);
}
template <const NumberNames& Names, typename T>
NamedBits<Names> T::*Named(uint32_t T::*member) {
    return std::bit_cast<NamedBits<Names> T::*>(member);
}

// The number's name, or the number where it has none.
void WriteNumber(TextWriter& out, const NumberNames& names, int number);
// Takes both. Empty, after a report, when the next word is neither.
std::optional<int> ReadNumber(TextReader& in, const NumberNames& names);

namespace detail {

// They keep the names for good.
const FieldType& MakeNamedNumberType(const NumberNames& names);
const FieldType& MakeNamedBitsType(const NumberNames& names);

template <typename T>
struct FieldTypeFor;
template <const NumberNames& Names>
struct FieldTypeFor<NamedNumber<Names>> {
    static const FieldType& Get() { return MakeNamedNumberType(Names); }
};
template <const NumberNames& Names>
struct FieldTypeFor<NamedBits<Names>> {
    static const FieldType& Get() { return MakeNamedBitsType(Names); }
};

}  // namespace detail
}  // namespace engine
