#pragma once

#include "engine/scene/Fields.h"

namespace engine::detail {

// Types whose C++ value does the comparing and copying.
template <typename T>
class Plain : public FieldType {
public:
    using FieldType::FieldType;
    bool Equal(const void* a, const void* b) const override { return *static_cast<const T*>(a) == *static_cast<const T*>(b); }
    void Assign(void* target, const void* source) const override { *static_cast<T*>(target) = *static_cast<const T*>(source); }
};

}  // namespace engine::detail
