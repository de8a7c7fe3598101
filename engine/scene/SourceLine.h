#pragma once

#include "engine/scene/FieldTypes.h"

namespace engine {

// A record with a field of this type learns where it begins in its file, for faults that show only after loading. The field is
// neither read nor saved.
struct SourceLine {
    int Number = 0;  // 0 in what was made by code

    std::string In(std::string_view file) const;  // "Door.asset:12"
};

namespace detail {

const FieldType& SourceLineType();

template <>
struct FieldTypeFor<SourceLine> {
    static const FieldType& Get() { return SourceLineType(); }
};

}  // namespace detail

}  // namespace engine
