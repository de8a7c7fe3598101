#include "game/screens/ChoiceWheel.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(ChoiceWheel) {
    field("ring", &ChoiceWheel::ring).Hidden();
    field("panel", &ChoiceWheel::panel).Hidden();
    field("name", &ChoiceWheel::name).Hidden();
    field("note", &ChoiceWheel::note).Hidden();
    field("needle", &ChoiceWheel::needle).Hidden();
}

namespace {

// Clockwise from above, in degrees.
constexpr std::array<float, ChoiceWheel::MostChoices> Directions{0, 180, 90, 270, 45, 225, 135, 315};

Vec2 WayOf(float degrees) { return {std::sin(degrees * DegreesToRadians), std::cos(degrees * DegreesToRadians)}; }
float Radius() { return 2.4f * ui::Theme::Current().slotSize; }  // to the middles of the slots

}  // namespace

SCREEN(ChoiceWheel) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box wheel = screen.Corner(ui::Corner::Top);
    ui::Rect& rect = wheel.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.fitsWidth = rect.fitsHeight = false;
    rect.size = Vec2(2 * Radius() + theme.slotSize + 2 * theme.gap);
    rect.letsPointerThrough = true;
    ui::Image& disc = wheel.Object().Add<ui::Image>();
    disc.color = theme.shade;
    disc.corner = rect.size.x;
    self.panel = wheel.Panel();
    self.ring = wheel;

    const ui::Box words = wheel.Column();
    words.Get<ui::Rect>().Anchor({0.5f, 0.5f});
    words.Get<ui::Rect>().floats = true;
    words.Get<ui::Rect>().maxSize.x = 2 * Radius() - theme.slotSize - 2 * theme.largeGap;
    words.Get<ui::Layout>().across = ui::Align::Center;
    self.name = words.Heading({});
    self.name->overflow = Overflow::Wrap;
    self.name->align = ui::Align::Center;
    self.note = words.Note({});
    self.note->align = ui::Align::Center;
    self.needle = wheel.Icon("navigation", ui::Tone::Accent);
    self.needle->Owner().Get<ui::Rect>()->floats = true;
    wheel.Object().SetActive(false);
}

void ChoiceWheel::SetChoices(std::vector<Choice> choices) {
    choices_ = std::move(choices);
    choices_.resize(std::min(choices_.size(), MostChoices));
    for (; slots_.size() > choices_.size(); slots_.pop_back()) Destroy(&slots_.back()->Owner());
    while (slots_.size() < choices_.size()) slots_.emplace_back(ui::Box(*ring).Slot());
    for (size_t i = 0; i < choices_.size(); ++i) {
        slots_[i]->picture->icon = choices_[i].Icon;
        slots_[i]->picture->model = choices_[i].Model;
        slots_[i]->Owner().Get<ui::Rect>()->floats = true;
        slots_[i]->Owner().Get<ui::Rect>()->position = WayOf(DirectionOf(i)) * Radius();
    }
}

float ChoiceWheel::DirectionOf(size_t choice) const {
    return choices_.size() == 3 ? 120 * static_cast<float>(choice) : Directions[choice];
}

void ChoiceWheel::Open() {
    if (IsOpen()) return;
    attention_ = Attention::Take();
    // A free cursor could stop at the border of the screen.
    Input::Current().CursorLocked = true;
    Input::Current().CursorVisible = false;
    way_ = {0, 0};
    panel->Show();
    Point();
}

void ChoiceWheel::Close() {
    if (!IsOpen()) return;
    attention_.GiveBack();
    panel->Hide();
}

void ChoiceWheel::OnFrame() {
    if (IsOpen()) Point();
}

void ChoiceWheel::Point() {
    constexpr float Reach = 90, Least = 0.4f;  // pixels of the mouse; the share of the way that counts
    const Vec2 stick = Input::Current().Stick(PadStick::Right);
    way_ += Input::Current().MouseMotion() / Reach;
    way_ /= std::max(1.0f, glm::length(way_));
    if (glm::length(stick) > Least) way_ = stick;  // it may spring back before the button does

    chosen_.reset();
    for (size_t i = 0; i < choices_.size() && glm::length(way_) > Least; ++i) {
        const auto along = [&](size_t choice) { return glm::dot(way_, WayOf(DirectionOf(choice))); };
        if (!chosen_ || along(i) > along(*chosen_)) chosen_ = i;
    }
    for (size_t i = 0; i < slots_.size(); ++i) slots_[i]->isChosen = chosen_ == i;
    name->text = chosen_ ? choices_[*chosen_].Name : "";
    note->text = chosen_ ? choices_[*chosen_].Note : "";
    needle->Owner().SetActive(chosen_.has_value());
    if (!chosen_) return;
    const ui::Theme& theme = ui::Theme::Current();
    needle->Owner().SetLocalRotation(AngleAxis(-DirectionOf(*chosen_), Forward));
    needle->Owner().Get<ui::Rect>()->position = WayOf(DirectionOf(*chosen_)) * (Radius() - theme.slotSize / 2 - theme.gap);
}

}  // namespace game
