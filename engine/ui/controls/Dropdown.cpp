#include <cmath>

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/blocks/Parts.h"
#include "engine/ui/layout/Sheets.h"

namespace engine::ui {

namespace {

// The list opens below the control, unless it does not fit there and there is more room above.
// Returns whether it shows all options.
bool PlaceBeside(Rect& list, const Area& control, size_t options) {
    const Theme& theme = Theme::Current();
    const Area units{control.Low / ScreenScale(), control.High / ScreenScale()};
    const float whole = static_cast<float>(options) * theme.controlHeight + 2 * theme.smallGap;
    const float above = WholeScreen().High.y / ScreenScale() - units.High.y;
    const bool opensDown = units.Low.y >= std::min(above, whole + theme.gap);
    const float room = (opensDown ? units.Low.y : above) - theme.gap;
    const float rowsThatFit = (room - 2 * theme.smallGap) / theme.controlHeight;
    const float halfRow = std::max(1.0f, std::floor(rowsThatFit - 0.5f)) + 0.5f;  // it shows that there are more
    const float height = whole <= room ? whole : halfRow * theme.controlHeight + 2 * theme.smallGap;
    list.Anchor({0, 0});
    list.pivot.y = opensDown ? 1 : 0;
    list.position = {units.Low.x, opensDown ? units.Low.y - theme.smallGap / 2 : units.High.y + theme.smallGap / 2};
    list.size.x = units.Size().x;
    list.maxSize = {std::max(list.size.x, theme.cornerWidth), height};
    list.staysOnScreen = true;
    return height == whole;
}

}  // namespace

COMPONENT(Dropdown) {
    field.Base<Control>();
    field("label", &Dropdown::label);
    field("options", &Dropdown::options_);
    field("value", &Dropdown::value_);
}

void Dropdown::SetValue(int value) {
    value = std::clamp(value, -1, std::max(static_cast<int>(options_.size()) - 1, 0));
    if (std::exchange(value_, value) != value) Changed(value);
}

void Dropdown::SetOptions(std::vector<std::string> options) {
    Close();
    options_ = std::move(options);
    SetValue(value_);
}

void Dropdown::Present() {
    if (label) label->text = value_ >= 0 && value_ < std::ssize(options_) ? std::string_view(options_[value_]) : "";
}

void Dropdown::OnKey(const Keystroke& stroke) {
    const Key back = list_ ? Key::Up : Key::Left, on = list_ ? Key::Down : Key::Right;
    const int step = stroke.Pressed == on ? 1 : stroke.Pressed == back ? -1 : 0;
    if (step == 0) return Clickable::OnKey(stroke);
    if (list_) Mark(marked_ + step);
    else SetValue(std::max(0, value_ + step));
}

// In an open list the arrow keys only look around: Return takes what is marked, and Escape leaves the value as it was.
void Dropdown::Mark(int option) {
    marked_ = std::clamp(option, 0, static_cast<int>(rows_.size()) - 1);
    for (int i = 0; i < std::ssize(rows_); ++i) rows_[i]->isChosen = i == marked_;
    ScrollIntoView(rows_[marked_]->Owner());
}

// The window may be resized meanwhile.
void Dropdown::OnFrame() {
    if (list_) PlaceList();
}

void Dropdown::OnDisable() {
    Control::OnDisable();
    Close();
}

void Dropdown::Act() {
    if (!list_) return options_.empty() ? void() : Open();
    Close();
    SetValue(marked_);
}

// The list has a canvas of its own, so that no mask cuts it. The rest of that canvas takes the click that closes it.
void Dropdown::Open() {
    Focus();
    SceneObject& canvas = AddCanvas(Owner(), "Options", Canvas::PopupOrder);
    list_ = canvas;
    AddShape(canvas, Invisible);
    canvas.Add<Button>().Clicked.Add(this, [this] { Unfocus(); });

    SceneObject& plate = AddGroup(canvas, "List", {});
    AddShape(plate, Theme::Current().popup);
    PlaceList();
    const Box rows(AddScrollView(plate, "Rows", {}));
    for (int i = 0; i < std::ssize(options_); ++i) {
        Button& row = *rows_.emplace_back(rows.ListRow(options_[i]).Get<Button>());
        row.Clicked.Add(this, [this, i] {
            Unfocus();
            SetValue(i);
        });
    }
    if (value_ >= 0) Mark(value_);
    else marked_ = value_;
}

void Dropdown::PlaceList() {
    const Theme& theme = Theme::Current();
    const SceneObject& plate = *list_->Child(0);
    const bool showsAll = PlaceBeside(*plate.Get<Rect>(), ScreenArea(Owner()), options_.size());
    plate.Get<Layout>()->padding = {showsAll ? theme.smallGap : theme.gap, theme.smallGap};  // room for the bar
}

void Dropdown::Close() {
    if (!list_) return;
    list_->SetActive(false);
    Destroy(std::exchange(list_, nullptr).Get());
    rows_.clear();
}

}  // namespace engine::ui
