#include "game/trade/UISlot.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Theme.h"
#include "game/trade/UIPlayerInventory.h"

namespace game {

COMPONENT(UISlot) { field("window", &UISlot::window).Hidden(); }

// Widgets stay, and only their values change: whoever drags something goes on while his food ages.
void UISlot::Show(const ItemSlot& slot) {
    if (shown_ == slot) return;
    shown_ = slot;
    const ui::Slot& widget = *Ref(Owner().Get<ui::Slot>());
    const ItemSO* kind = slot.Holds();
    widget.picture->model = kind ? kind->modelPrefab : nullptr;
    widget.amount->text = kind && slot.amount > 1 ? fmt::format("x{}", slot.amount) : "";
    const std::optional<Color> rarity = kind ? ConfigurationSO::Instance().ColorOf(kind->rarity) : std::nullopt;
    widget.badge->color = rarity.value_or(Color{1, 1, 1, 0});
}

void UISlot::ShowCooldown(float share) { Ref(Owner().Get<ui::Slot>())->cooldown->fill = share; }

void UISlot::OnPointerEnter(const ui::Pointer&) { window->PointAt(index); }
void UISlot::OnPointerExit(const ui::Pointer&) { window->PointAt(std::nullopt); }

// The right button takes half of a stack, and so does the left one with Shift.
bool UISlot::TakesDrag(const ui::Pointer& pointer) const {
    return pointer.Button != MouseButton::Middle && window->CanDrag() && shown_ && shown_->Holds();
}

void UISlot::OnBeginDrag(const ui::Pointer& pointer) {
    window->Lift(*shown_);
    OnDrag(pointer);
}

void UISlot::OnDrag(const ui::Pointer& pointer) { window->dragImage->Owner().Get<ui::Rect>()->MoveTo(pointer.Position); }

void UISlot::OnEndDrag(const ui::Pointer& pointer) {
    window->Lift({});
    if (!pointer.Over && !pointer.IsCancelled && pointer.Button == MouseButton::Left) window->ThrowAway(index);
}

void UISlot::OnDrop(const ui::Pointer& pointer) {
    const UISlot* from = pointer.Dragged->Get<UISlot>();
    const bool isHalf = pointer.Button == MouseButton::Right || Input::Current().IsShiftDown();
    if (from) window->Move(from->index, index, isHalf);
}

}  // namespace game
