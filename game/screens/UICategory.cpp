/*
 * Builds a list of named rows and reports which one was chosen. AddOption and AddItem both go
 * through AddRow, which enters the row in options_ and wires its click to SelectOption; that looks
 * the name up again and raises the event that fits. The screen has to be built first, since the
 * rows go into its content.
 */
#include "game/screens/UICategory.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Money.h"

namespace game {

COMPONENT(UICategory) {
    field("content", &UICategory::content).Hidden();
    field("headerText", &UICategory::headerText).Hidden();
    field("returnButton", &UICategory::returnButton).Hidden();
}

SCREEN(UICategory) {
    const ui::Box place = screen.Here();
    const ui::Box top = place.Row();
    self.returnButton = top.IconButton("arrow_back", "Return");
    self.returnButton->Owner().SetActive(false);
    self.headerText = top.Heading({});
    self.headerText->hasColorMarks = true;
    const ui::Box list = place.Column().Wide().Tall();
    self.content = list.List("There is nothing here yet");
    self.emptyText = list.Object().GetInChildren<ui::Label>();  // the only one before there are rows
}

SceneObject& UICategory::AddRow(const std::string& name, std::string text, bool isItem) {
    SceneObject& row = ui::Box(*content).ListRow(std::move(text)).Object();
    row.SetName(name);
    // Asked before the row is entered below, so that just the first row of a list gets the flag;
    // after ClearOptions the next one can get it again.
    row.Get<ui::Button>()->isEntry = isEntry && options_.empty();
    row.Get<ui::Button>()->Clicked.Add(this, [this, name] { SelectOption(name); });
    options_[name] = {row, isItem};
    return row;
}

void UICategory::AddOption(const std::string& name, std::string text, Typeface face) {
    if (options_.contains(name)) return;
    AddRow(name, std::move(text), /*isItem=*/false).Get<ui::Button>()->label->face = face;
}

void UICategory::AddItem(const std::string& name, const Ref<const SceneObject>& picture, int32_t price) {
    if (options_.contains(name)) return;
    const ui::Box row(AddRow(name, name, /*isItem=*/true));
    row.Number(MoneyText(price));
    row.Slot().picture->model = picture;
    row.Get<ui::Layout>().padding.y = ui::Theme::Current().smallGap / 2;  // or the pictures of two rows would touch
}

void UICategory::ClearOptions() {
    // The map is emptied before the rows go, so options_ never holds a row that is being
    // destroyed.
    for (const auto& [name, option] : std::exchange(options_, {})) DestroyNow(option.gO.Get());
}

void UICategory::SelectOption(const std::string& name) {
    const auto found = options_.find(name);
    // A name that isn't listed is reported as an item too, and leaves the marks as they are.
    if (!name.empty() && (found == options_.end() || found->second.item)) return onItemSelect(name);
    for (const auto& [each, option] : options_) option.gO->Get<ui::Button>()->isChosen = each == name;
    if (!name.empty()) onOptionSelect(name);
}

std::string UICategory::EmptySpace(int length) { return std::string(static_cast<size_t>(std::max(length, 0)), ' '); }

}  // namespace game
