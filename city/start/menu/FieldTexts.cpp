/*
 * Turns the value of a settings field into the text that is saved, and back, with the field's JSON
 * as the step between. Choices go by their member's name, and everything else as JSON.
 */
#include "city/start/menu/FieldTexts.h"

#include "engine/scene/FieldJson.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace city {

bool IsEditable(const Field& field) {
    using enum FieldType::Kind;
    const FieldType::Kind kind = field.Type->What;
    return !field.Hidden && field.Type->OneWord && (kind == Bool || kind == Integer || kind == Real || kind == Enum);
}

std::string TextOf(const Field& field, const SettingsAsset& config) {
    const Json value = ToJson(field, &config);
    const std::span<const std::string_view> choices = field.Type->Choices();
    const int member = value.AsInt().value_or(-1);
    // A member that has no name, or lies outside the list, is written as its number, which
    // SetFromText parses again.
    const bool hasName = member >= 0 && member < std::ssize(choices) && !choices[member].empty();
    return hasName ? std::string(choices[member]) : value.Write();
}

bool SetFromText(const Field& field, SettingsAsset& config, std::string_view text) {
    const std::span<const std::string_view> choices = field.Type->Choices();
    // Among "Low", "", "High" the text "High" gives 2. Empty text must not be looked up, or it
    // would match the blank name and set 1.
    const auto choice = text.empty() ? choices.end() : std::ranges::find(choices, text);
    const std::optional<Json> value = choice != choices.end() ? Json(choice - choices.begin()) : Json::Parse(text);
    return value && FromJson(field, &config, *value);
}

std::optional<float> ParseNumber(std::string_view text) {
    float number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The number must fill the whole text: "12" passes, while "12a", an empty text and "inf" do
    // not.
    const bool isNumber = error == std::errc() && end == text.data() + text.size() && std::isfinite(number);
    return isNumber ? std::optional(number) : std::nullopt;
}

}  // namespace city
