/*
 * Builds the rows with which the menu edits a number, a switch or a choice, and tells listeners
 * what the player changed. Values set by code go through SetValue, which raises isSetting_ while
 * it moves the control, so that only the player's input reaches Changed. A number has a slider and
 * a text box that both end in Take, and SliderRange translates between the knob's place and the
 * value.
 */
#include "city/start/ConfigItems.h"

#include "city/start/menu/FieldTexts.h"
#include "engine/base/InWords.h"
#include "engine/scene/Describe.h"

#include <fmt/core.h>

#include <cmath>

namespace city {

COMPONENT(ConfigSliderValueUIItem) {}
COMPONENT(ConfigBoolValueUIItem) {}
COMPONENT(ConfigEnumValueUIItem) {}

// Turns a knob's place into a rounded value. The two checks for the ends return Min and Max
// exactly, and keep zero away from the logarithms below: past them, the place lies strictly inside
// the range.
float SliderRange::ValueAt(float place) const {
    if (place <= PlaceOf(Min)) return Min;
    if (place >= PlaceOf(Max)) return Max;
    const double above = IsLogarithmic ? std::expm1(place) : place - Min;
    // Two digits on a logarithmic slider, and 100 to 1000 steps on an even one.
    const double digit = IsLogarithmic ? std::floor(std::log10(above)) - 1 : std::floor(std::log10(Max - Min)) - 2;
    // On a logarithmic slider from 0, place 5 gives 147.4, so the step is 10 and the value 150. An
    // even slider from 0 to 5 has steps of 0.01, which whole numbers raise to 1.
    const double step = std::pow(10.0, WholeNumbers ? std::max(digit, 0.0) : digit);
    // Steps count from zero and not from the ends, so rounding can leave the range: with Max 996,
    // 995.5 becomes 1000 and is brought back to 996.
    return std::clamp(static_cast<float>(std::round((Min + above) / step) * step), Min, Max);
}

// The 1 that log1p adds puts Min at place 0, where a plain logarithm has no value. From 0 to 1000
// the places run from 0 to 6.9, and 30 lies at 3.4, about the middle.
float SliderRange::PlaceOf(float value) const { return IsLogarithmic ? std::log1p(std::max(value - Min, 0.0f)) : value; }

ConfigSliderValueUIItem& ConfigSliderValueUIItem::AddTo(const ui::Box& parent, std::string valueName, const SliderRange& range,
                                                        ui::Caption length) {
    const ui::Box row = parent.FormRow(std::move(valueName), length);
    auto& item = row.Object().Add<ConfigSliderValueUIItem>();
    item.slider_ = row.Slider();
    item.inputField_ = row.NumberField();
    item.SetRange(range);
    item.SetValue(range.Min);
    item.slider_->Changed.Add(&item, [&item](float place) { item.OnSlid(place); });
    item.inputField_->Changed.Add(&item, [&item](const std::string& text) { item.OnTyped(text); });
    return item;
}

void ConfigSliderValueUIItem::SetRange(const SliderRange& range) {
    isSetting_ = true;
    range_ = range;
    slider_->SetRange(range.PlaceOf(range.Min), range.PlaceOf(range.Max));
    // A logarithmic knob must not snap to whole places, or 0 to 1000 would have just a handful of
    // stops. ValueAt rounds the value instead.
    slider_->SetWholeNumbers(range.WholeNumbers && !range.IsLogarithmic);
    isSetting_ = false;
}

void ConfigSliderValueUIItem::SetValue(float value) {
    isSetting_ = true;
    value_ = value;
    // The knob does not snap to its value, or the small steps of the arrow keys would never add up to the next one.
    if (range_.ValueAt(slider_->Value()) != value) slider_->SetValue(range_.PlaceOf(value));
    // The box is left alone while the player types: on the way to 100 lies 1, which may be outside of the range.
    if (!inputField_->HasFocus()) inputField_->SetText(fmt::format("{}", value));
    isSetting_ = false;
}

// Typing 5000 where Max is 1000 makes the value 1000 at once, but the box keeps the typed text
// while it has the focus. This repeated call corrects it afterwards.
void ConfigSliderValueUIItem::OnFrame() { SetValue(value_); }

void ConfigSliderValueUIItem::OnSlid(float place) {
    if (!isSetting_) Take(range_.ValueAt(place));
}

void ConfigSliderValueUIItem::OnTyped(const std::string& text) {
    if (const std::optional<float> number = ParseNumber(text); number && !isSetting_) Take(*number);
}

// Slider and box both pass here, so both obey the same limits. Typed 2.6 becomes 3 in a range of
// whole numbers, and another 3 after it raises nothing.
void ConfigSliderValueUIItem::Take(float value) {
    const float before = value_;
    SetValue(std::clamp(range_.WholeNumbers ? std::round(value) : value, range_.Min, range_.Max));
    if (value_ != before) Changed(value_);
}

ConfigBoolValueUIItem& ConfigBoolValueUIItem::AddTo(const ui::Box& parent, std::string valueName, ui::Caption length) {
    const ui::Box row = parent.FormRow(std::move(valueName), length);
    auto& item = row.Object().Add<ConfigBoolValueUIItem>();
    item.toggle_ = row.Toggle();
    item.toggle_->Changed.Add(&item, [&item](bool value) {
        if (!item.isSetting_) item.Changed(value);
    });
    return item;
}

// Listeners hear nothing of this, so showing a stored value does not count as an edit.
void ConfigBoolValueUIItem::SetValue(bool value) {
    isSetting_ = true;
    toggle_->SetOn(value);
    isSetting_ = false;
}

ConfigEnumValueUIItem& ConfigEnumValueUIItem::AddTo(const ui::Box& parent, std::string valueName,
                                                    std::span<const std::string_view> choices, ui::Caption length) {
    const ui::Box row = parent.FormRow(std::move(valueName), length);
    auto& item = row.Object().Add<ConfigEnumValueUIItem>();
    std::vector<std::string> options;
    for (int number = 0; number < std::ssize(choices); ++number) {
        // A blank name is not offered, but still counts as a number. "Low", "", "High" give two
        // options with the values 0 and 2, so picking the second one reports 2.
        if (choices[number].empty()) continue;
        options.push_back(InWords(choices[number]));
        item.values_.push_back(number);
    }
    item.dropDown_ = row.Dropdown(std::move(options));
    item.dropDown_->Changed.Add(&item, [&item](int option) {
        if (!item.isSetting_ && option >= 0 && option < std::ssize(item.values_)) item.Changed(item.values_[option]);
    });
    return item;
}

void ConfigEnumValueUIItem::SetValue(int value) {
    const auto option = std::ranges::find(values_, value);
    isSetting_ = true;
    // A value that is not among the offered ones selects nothing.
    dropDown_->SetValue(option == values_.end() ? -1 : static_cast<int>(option - values_.begin()));
    isSetting_ = false;
}

}  // namespace city
