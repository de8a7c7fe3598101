#pragma once

#include "engine/base/Json.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Fields.h"

// JSON of any described type: an object with a member for each field, in their order. Enumerations are integers, numbers are
// in the unit that content uses, a vector is {"x":…,"y":…}, a dictionary {"keys":[…],"values":[…]}, an empty optional null.
// References are left out, and so are lists and dictionaries of them.
namespace engine {

Json ToJson(const TypeInfo& type, const void* owner);
// Fields without a member keep their values, and numbers are brought into their ranges. The result is false, and nothing has
// changed, when a member does not fit its field.
bool FromJson(const TypeInfo& type, void* owner, const Json& json);

inline Json ToJson(const SettingsAsset& asset) { return ToJson(asset.Type(), &asset); }
inline bool FromJson(SettingsAsset& asset, const Json& json) { return FromJson(asset.Type(), &asset, json); }

// The same for one field. A list or a record that does not fit may be left partly read.
Json ToJson(const Field& field, const void* owner);
bool FromJson(const Field& field, void* owner, const Json& json);

}  // namespace engine
