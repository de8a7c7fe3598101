#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Fields.h"

#include <optional>
#include <string>

// The values of a settings asset as the menu saves them: a number in the unit that content uses, "true" or "false", or the
// name of a member. Each text reads back as the same value.
namespace city {

bool IsEditable(const Field& field);  // a number, a switch or a choice that is not hidden
std::string TextOf(const Field& field, const SettingsAsset& config);
// The field stays as it is, and the result is false, when the text does not fit. A number is brought into the field's range.
bool SetFromText(const Field& field, SettingsAsset& config, std::string_view text);

std::optional<float> ParseNumber(std::string_view text);  // only a finite one

}  // namespace city
