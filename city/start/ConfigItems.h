#pragma once

#include "city/City.h"
#include "engine/ui/Blocks.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

// Rows that edit one value each, for the start menu and for the panels of test scenes. A row raises `Changed` only for what the
// player does, never for `SetValue`.
namespace city {

class ConfigItemBase : public Component {
public:
    std::function<bool()> ShowCallback;  // without one the row always shows

    bool CanShow() const { return !ShowCallback || ShowCallback(); }
    void CheckShowState() { Owner().SetActive(CanShow()); }

protected:
    bool isSetting_ = false;  // the program changes the row's controls
};

struct SliderRange {
    float Min = 0, Max = 1000;
    bool WholeNumbers = false;
    bool IsLogarithmic = false;  // for a wide range whose usual values are small

    // The value at a place of the slider is a round one, since a hand cannot mean more digits.
    float ValueAt(float place) const;
    float PlaceOf(float value) const;
};

// A slider, and a box in which the exact number can be typed.
class ConfigSliderValueUIItem : public ConfigItemBase {
public:
    Event<float> Changed;  // within the range

    static ConfigSliderValueUIItem& AddTo(const ui::Box& parent, std::string valueName, const SliderRange& range,
                                          ui::Caption length = ui::Caption::Long);
    void SetRange(const SliderRange& range);
    void SetValue(float value);
    void OnFrame() override;

private:
    void OnSlid(float place);
    void OnTyped(const std::string& text);
    void Take(float value);

    SliderRange range_;
    Ref<ui::Slider> slider_;
    Ref<ui::TextField> inputField_;
    float value_ = 0;
};

class ConfigBoolValueUIItem : public ConfigItemBase {
public:
    Event<bool> Changed;

    static ConfigBoolValueUIItem& AddTo(const ui::Box& parent, std::string valueName, ui::Caption length = ui::Caption::Long);
    void SetValue(bool value);

private:
    Ref<ui::Toggle> toggle_;
};

class ConfigEnumValueUIItem : public ConfigItemBase {
public:
    Event<int> Changed;  // the number of a member

    // `choices` are the members' names by their numbers, as FieldType::Choices gives them.
    static ConfigEnumValueUIItem& AddTo(const ui::Box& parent, std::string valueName, std::span<const std::string_view> choices,
                                        ui::Caption length = ui::Caption::Long);
    void SetValue(int value);  // a number without a name shows nothing

private:
    Ref<ui::Dropdown> dropDown_;
    std::vector<int> values_;  // of the options
};

}  // namespace city
