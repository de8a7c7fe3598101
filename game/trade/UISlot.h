#pragma once

#include "engine/ui/Controls.h"
#include "game/items/Item.h"

namespace game {

class UIPlayerInventory;

// One slot of the inventory's window: it shows what lies there, and tells the window what the pointer does to it.
class UISlot final : public Component, public ui::HoverListener, public ui::DragListener, public ui::DropListener {
public:
    Ref<UIPlayerInventory> window;
    int32_t index = 0;

    void Show(const ItemSlot& slot);
    void ShowCooldown(float share);  // that is left of it

    void OnPointerEnter(const ui::Pointer& pointer) override;
    void OnPointerExit(const ui::Pointer& pointer) override;
    bool TakesDrag(const ui::Pointer& pointer) const override;
    void OnBeginDrag(const ui::Pointer& pointer) override;
    void OnDrag(const ui::Pointer& pointer) override;
    void OnEndDrag(const ui::Pointer& pointer) override;
    void OnDrop(const ui::Pointer& pointer) override;

private:
    std::optional<ItemSlot> shown_;
};

}  // namespace game
