/*
 * Draws a settings asset as a list of rows, writes the player's edits into it and reports them.
 * DrawConfig makes a row for each field that can be edited and remembers its value from before any
 * edit. A control's change goes to Edit, which writes the field, runs its rule and then compares
 * all rows, as the rule may have touched others. ApplyEdits writes saved edits into an asset
 * without any view. Shares are stored as fractions and shown in percent, so numbers are scaled on
 * the way in and out.
 */
#include "city/start/menu/MainMenuConfigView.h"

#include "city/core/ChoiceWords.h"
#include "city/start/menu/FieldTexts.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

#include <fmt/core.h>

#include <cmath>

namespace city {

COMPONENT(MainMenuConfigView) {}

namespace {

// Files have 0.25, and people type 25 %.
bool IsShare(const Field& field) { return field.Unit == "share"; }

std::string CaptionOf(const Field& field) {
    const std::string_view unit = IsShare(field) ? "%" : field.Unit;
    return unit.empty() ? field.Title() : fmt::format("{} ({})", field.Title(), unit);
}

// How many times the stored number the menu shows.
float ScaleOf(const Field& field) { return IsShare(field) ? 100.0f : 1.0f; }

float ShownNumber(const Field& field, float stored) {
    constexpr double Digits = 1e4;  // 0.07 is 7 %, and not 7.0000005 %
    return IsShare(field) ? static_cast<float>(std::round(stored * 100.0 * Digits) / Digits) : stored;
}

// An open end of the field's range is the usual one, or lies where the value did before any edit.
SliderRange RangeOf(const Field& field, float initialValue) {
    SliderRange range{.WholeNumbers = field.Type->What == FieldType::Kind::Integer};
    range.Min = std::isfinite(field.Min) ? static_cast<float>(field.Min) : std::min(range.Min, initialValue);
    range.Max = std::isfinite(field.Max) ? static_cast<float>(field.Max) : std::max(range.Max, initialValue);
    const float span = range.Max - range.Min;
    // From 0 to 1000, a first value of 50 makes the slider logarithmic, and 200 leaves it even.
    // This is measured before the scaling below: a share from 0 to 1 has a span of 1 and stays
    // even, though it shows 0 to 100.
    range.IsLogarithmic = span >= 100 && initialValue - range.Min < span / 10;
    range.Min *= ScaleOf(field);
    range.Max *= ScaleOf(field);
    return range;
}

// "Custom" stands for what the scene itself brings. Where its settings don't say so it brings nothing, and that is no choice.
std::vector<std::string_view> OfferedChoices(const Field& field, std::string_view initialValue) {
    constexpr std::string_view OfTheScene = "Custom";
    const std::span<const std::string_view> all = field.Type->Choices();
    std::vector<std::string_view> choices(all.begin(), all.end());
    // The name is blanked and not removed, because a choice's position is its value: without the
    // entry, all later ones would move down by one.
    if (initialValue != OfTheScene) std::ranges::replace(choices, OfTheScene, std::string_view());
    return choices;
}

// Blank entries stay blank, or the choices taken out before would be offered again.
std::vector<std::string_view> InWordsOfTheMenu(const Field& field, std::vector<std::string_view> choices) {
    for (size_t number = 0; number < choices.size(); ++number)
        if (!choices[number].empty()) choices[number] = ChoiceWords::Of(*field.Type, number);
    return choices;
}

size_t CountOf(std::span<const std::string_view> choices) {
    return std::ranges::count_if(choices, std::not_fn(&std::string_view::empty));
}

// A type's own fields come before those of its base: they are the ones that players look for.
std::vector<const Field*> InMenuOrder(const TypeInfo& type) {
    std::vector<const Field*> ordered;
    size_t end = type.Fields().size();
    for (const TypeInfo* level = &type; level; level = level->Base) {
        // The type's list starts with the fields of its base. With five fields, three of them from
        // the base, the first round takes numbers 3 and 4 and the second one 0 to 2.
        const size_t begin = level->Base ? level->Base->Fields().size() : 0;
        for (const Field& field : type.Fields().subspan(begin, end - begin)) ordered.push_back(&field);
        end = begin;
    }
    return ordered;
}

}  // namespace

// All values are written before any rule of the asset runs, since a rule may compare one with another.
void ApplyEdits(SettingsAsset& config, const PlayerMenuSettings& saved, std::string ParamData::*which) {
    std::vector<const Field*> written;
    for (const Field& field : config.Type().Fields()) {
        const std::optional<ParamData> edit = saved.TryToGetParam(config.Path(), field.Name);
        // The member that which points to decides the direction: the initial value undoes an edit,
        // the edited one applies it. Edits whose field can't be edited or whose text does not fit
        // are passed over, and their rules don't run.
        if (edit && IsEditable(field) && SetFromText(field, config, (*edit).*which)) written.push_back(&field);
    }
    for (const Field* field : written) {
        if (field->Changed) field->Changed(&config);
    }
}

MainMenuConfigView& MainMenuConfigView::AddTo(const ui::Box& parent) {
    const ui::Box column = parent.Column().Tall();
    auto& view = column.Object().Add<MainMenuConfigView>();
    view.panel_ = column.Scrolling();
    const ui::Box help = column.Row();
    help.Icon("info", ui::Tone::Note);
    view.help_ = help.Note({});
    ui::Box(view.help_->Owner()).Wide();
    view.resetButton_ = help.Button("Reset");
    view.resetButton_->Clicked.Add(&view, [&view] { view.OnResetClicked(); });
    return view;
}

void MainMenuConfigView::DrawConfig(SettingsAsset* config, const PlayerMenuSettings& saved) {
    // rows_ is emptied before the items go, so that it never holds a destroyed one. Without a
    // config it stays empty, which HelpAtHand takes as a scene without settings.
    for (const Row& row : std::exchange(rows_, {})) DestroyNow(&row.Item->Owner());
    panel_->Get<ui::ScrollView>()->SetPosition(1);
    config_ = config;
    if (!config) return;
    for (const Field* listed : InMenuOrder(config->Type())) {
        const Field& field = *listed;
        if (!IsEditable(field)) continue;
        const std::optional<ParamData> edit = saved.TryToGetParam(config->Path(), field.Name);
        const std::string value = TextOf(field, *config);
        // Once there is an edit, the asset may no longer hold its first value, so the saved one
        // goes first.
        const std::string initialValue = edit ? edit->InitialValue : value;
        // One option is no choice: of "Custom" and "High" with "High" as the first value, just
        // "High" is left, and the field gets no row.
        if (field.Type->What == FieldType::Kind::Enum && CountOf(OfferedChoices(field, initialValue)) < 2) continue;
        ConfigItemBase& item = AddItem(field, initialValue);
        // The condition is asked again in every frame, since an edit of one setting may show or
        // hide another.
        item.ShowCallback = [this, &field] { return field.IsShown(config_->Type(), config_.Get()); };
        item.CheckShowState();
        rows_.push_back({&field, item, initialValue, value});
        ShowValue(rows_.back());
    }
}

ConfigItemBase& MainMenuConfigView::AddItem(const Field& field, std::string_view initialValue) {
    const ui::Box panel(*panel_);
    // Switches and choices report the value as it is stored, so they share this listener. Sliders
    // need the scale taken out first.
    const auto listen = [&](auto& item) -> ConfigItemBase& {
        item.Changed.Add(this, [this, &field](auto value) { Edit(field, value); });
        return item;
    };
    if (field.Type->What == FieldType::Kind::Bool) return listen(ConfigBoolValueUIItem::AddTo(panel, CaptionOf(field)));
    if (field.Type->What == FieldType::Kind::Enum) {
        return listen(ConfigEnumValueUIItem::AddTo(panel, CaptionOf(field),
                                                   InWordsOfTheMenu(field, OfferedChoices(field, initialValue))));
    }
    // The range depends on the value before any edit, so the slider looks the same each time the
    // config is drawn. Text that is no number counts as 0.
    auto& item = ConfigSliderValueUIItem::AddTo(panel, CaptionOf(field), RangeOf(field, ParseNumber(initialValue).value_or(0)));
    // The slider works with shown numbers: 25 on a share is stored as 0.25.
    item.Changed.Add(this, [this, &field](float value) { Edit(field, value / ScaleOf(field)); });
    return item;
}

// The field's rule may change other fields too. Those count as edited, so that a reset brings them back as well.
void MainMenuConfigView::Edit(const Field& field, const Json& value) {
    // If the value is refused, no rule runs, but the rows are still shown anew, so the control
    // returns to what the asset holds.
    if (FromJson(field, config_.Get(), value) && field.Changed) field.Changed(config_.Get());
    for (Row& row : rows_) {
        ShowValue(row);
        const std::string text = TextOf(*row.Edits, *config_);
        // If an edit of one field moves a second one by its rule, both texts differ from the
        // remembered ones and both are reported. The exchange stores the new text, so the next
        // edit does not report them again.
        if (std::exchange(row.Value, text) == text) continue;
        // The initial value stays that of the first drawing: going from 0.5 to 0.7 and on to 0.9
        // reports 0.5 as the initial value both times.
        const ParamData edit{config_->Path(), std::string(row.Edits->Name), row.InitialValue, text};
        OnConfigChanged(edit);
    }
}

// Each row holds one of the three kinds of item, so one of the lookups finds something. The items'
// SetValue raises no change, so this can run inside Edit without starting it again.
void MainMenuConfigView::ShowValue(const Row& row) const {
    const Json value = ToJson(*row.Edits, config_.Get());
    const SceneObject& object = row.Item->Owner();
    if (auto* item = object.Get<ConfigBoolValueUIItem>()) item->SetValue(value.AsBool().value_or(false));
    if (auto* item = object.Get<ConfigEnumValueUIItem>()) item->SetValue(value.AsInt().value_or(-1));
    if (auto* item = object.Get<ConfigSliderValueUIItem>())
        item->SetValue(ShownNumber(*row.Edits, value.AsFloat().value_or(0)));
}

void MainMenuConfigView::OnFrame() {
    // This goes before the help, which passes over hidden rows when it looks for the mouse.
    for (const Row& row : rows_) row.Item->CheckShowState();
    help_->text = HelpAtHand();
}

// Of the row under the mouse, or else of the one that has the keyboard.
std::string_view MainMenuConfigView::HelpAtHand() const {
    const std::optional<Vec2> mouse = Input::Current().MousePosition();
    const ui::Control* focused = ui::Control::Focused();
    const auto isShown = [](const Row& row) { return row.Item->Owner().IsActive(); };
    std::string_view help = rows_.empty() ? "This scene has no settings."
                            : std::ranges::none_of(rows_, isShown)
                                ? "With what you chose under the other headings, there is nothing to choose here."
                            : Input::Current().IsPadInHand() ? "Go to a setting to read what it does."
                                                             : "Point at a setting to read what it does.";
    for (const Row& row : rows_) {
        const SceneObject& object = row.Item->Owner();
        if (mouse && object.IsActive() && ui::ScreenArea(object).Contains(*mouse)) return row.Edits->Help;
        // The keyboard's row is only noted, and the search goes on: a later row may lie under the
        // mouse, and that one wins.
        if (focused && focused->Owner().IsBelow(object)) help = row.Edits->Help;
    }
    return help;
}

}  // namespace city
