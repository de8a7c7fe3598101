/*
 * Turns touches into a joystick direction and a held button, and builds how both look. The
 * joystick follows one pointer from press to release and keeps its tilt in input_, a vector no
 * longer than 1 that Direction reads and Present uses to place the handle. AddJoystick and
 * AddHoldButton put each component on the round shape that it belongs to.
 */
#include "engine/ui/TouchControls.h"

#include "engine/scene/Describe.h"
#include "engine/ui/blocks/Parts.h"

#include <glm/geometric.hpp>

namespace engine::ui {

template <typename T>
static void DescribeFeel(FieldList<T>& field) {
    field("handleRange", &T::handleRange).Range(0, 10).Help("How far the handle travels; 1 is to the rim");
    field("deadZone", &T::deadZone).Range(0, 1).Help("Tilts up to this one count as none");
    field("axisOptions", &T::axisOptions);
    field("snapX", &T::snapX).Help("Only -1, 0 and 1 come out");
    field("snapY", &T::snapY);
}
RECORD(JoystickFeel) { DescribeFeel(field); }
COMPONENT(FixedJoystick) {
    DescribeFeel(field);
    field("background", &FixedJoystick::background).Hidden();
    field("handle", &FixedJoystick::handle).Hidden();
}
COMPONENT(HoldButton) { field.Base<Button>(); }

// The joystick

Vec2 FixedJoystick::Direction() const {
    return {snapX ? Snapped(input_.x, input_.y) : input_.x, snapY ? Snapped(input_.y, input_.x) : input_.y};
}

// With both axes on, a tilt that is mostly along the other one counts as none.
float FixedJoystick::Snapped(float value, float along) const {
    constexpr float Share = 0.41421356f;  // the tangent of 22.5°
    // With both axes on, a tilt of (0.3, 0.9) gives x = 0, as 0.3 is under 0.414 * 0.9 = 0.373;
    // (0.5, 0.8) gives 1 on both, so diagonals come out too.
    if (value == 0 || (axisOptions == Axis::Both && std::abs(value) < Share * std::abs(along))) return 0;
    return value > 0 ? 1 : -1;
}

void FixedJoystick::OnPointerDown(const Pointer& pointer) {
    // A second finger is ignored until the first one is lifted.
    if (pointer_ || pointer.Button != MouseButton::Left) return;
    pointer_ = pointer.Id;
    OnDrag(pointer);
}

void FixedJoystick::OnDrag(const Pointer& pointer) {
    if (pointer.Id != pointer_) return;
    // Maps the fraction across the background from 0..1 to -1..1, with 0 in the middle: 0.75
    // becomes 0.5.
    input_ = 2.0f * background->FractionAt(pointer.Position) - 1.0f;
    if (axisOptions == Axis::Horizontal) input_.y = 0;
    if (axisOptions == Axis::Vertical) input_.x = 0;
    // Measured after the unused axis is cleared, so that a slip along it can't pass the dead zone.
    // A tilt beyond 1 keeps its direction: (1.2, 1.6) has length 2 and becomes (0.6, 0.8).
    const float tilt = glm::length(input_);
    if (tilt <= deadZone) input_ = Vec2(0);
    else if (tilt > 1) input_ /= tilt;
}

void FixedJoystick::OnPointerUp(const Pointer& pointer) {
    if (pointer.Id == pointer_) LetGo();
}

void FixedJoystick::LetGo() {
    pointer_.reset();
    input_ = Vec2(0);
}

void FixedJoystick::Present() {
    // Rest gives the anchor 0.5, the centre; with handleRange 1, a full tilt to the right gives 1,
    // the rim.
    if (handle) handle->anchorMin = handle->anchorMax = (1.0f + input_ * handleRange) / 2.0f;
}

// The button

void HoldButton::OnPointerUp(const Pointer& pointer) {
    if (pointer.Button == MouseButton::Left) isHeld_ = false;
}

void HoldButton::OnDisable() {
    Button::OnDisable();
    // The release may not arrive once the button is disabled, and it would stay held.
    isHeld_ = false;
}

// Their looks

static Rect& AddRound(SceneObject& parent, std::string name, float size, const Color& color) {
    Rect& rect = AddFixed(parent, std::move(name), Vec2(size));
    AddPill(rect.Owner(), color);
    return rect;
}

FixedJoystick& AddJoystick(const Box& parent, std::string icon, std::string name) {
    const Theme& theme = Theme::Current();
    Rect& background = AddRound(parent.Object(), std::move(name), theme.mapSize, WithOpacity(theme.panel, 0.6f));
    AddPill(AddRect(background.Owner(), "Rim").Owner(), theme.note).ring = theme.stroke;
    Rect& handle = AddRound(background.Owner(), "Handle", theme.slotSize + theme.gap, theme.control);
    handle.Owner().Get<Image>()->isFace = true;
    Box(handle.Owner()).Icon(std::move(icon));

    // The background is both the touched area and the measure of the tilt, so the component sits
    // on its object.
    FixedJoystick& joystick = background.Owner().Add<FixedJoystick>();
    joystick.background = background;
    joystick.handle = handle;
    return joystick;
}

HoldButton& AddHoldButton(const Box& parent, std::string text) {
    const Theme& theme = Theme::Current();
    SceneObject& face = AddRound(parent.Object(), "Hold button", theme.slotSize + theme.gap, theme.control).Owner();
    face.Get<Image>()->isFace = true;
    HoldButton& button = face.Add<HoldButton>();
    button.label = AddLabel(face, std::move(text), theme.textSize, Tone::Text, Typeface::SemiBold);
    return button;
}

}  // namespace engine::ui
