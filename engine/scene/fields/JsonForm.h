#pragma once

#include "engine/scene/FieldJson.h"

namespace engine::detail {

// The side of a FieldType that reads and writes JSON.
class JsonForm {
public:
    static const JsonForm* Of(const FieldType& type);  // null when its values cannot be JSON

    virtual Json Write(const void* value) const = 0;
    virtual bool Read(void* value, const Json& json) const = 0;  // false when it does not fit

protected:
    ~JsonForm() = default;
    virtual bool AreItsPartsJson() const { return true; }
};

// Like FromJson, but it stops in the middle when a member does not fit.
bool ReadMembers(const TypeInfo& type, void* owner, const Json& json);

}  // namespace engine::detail
