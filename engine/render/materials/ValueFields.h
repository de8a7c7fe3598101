#pragma once

#include "engine/render/Values.h"
#include "engine/scene/Describe.h"

// Lets fields hold named values. Content writes one a line: - _BaseColor = 1 0 0 0.5
namespace engine::detail {

template <>
struct FieldTypeFor<ValueId> {
    static const FieldType& Get();
};
template <>
struct FieldTypeFor<NamedValue> {
    static const FieldType& Get();
};

}  // namespace engine::detail
