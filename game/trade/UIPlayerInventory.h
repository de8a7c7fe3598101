#pragma once

#include "engine/base/Peer.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "game/items/PlayerInventoryModule.h"
#include "game/screens/Attention.h"

namespace game {

class UISlot;

// The window of what the local player carries. Tab opens it, and a stand does so to have something sold.
class UIPlayerInventory final : public Component {
public:
    static inline PerPeer<Ref<UIPlayerInventory>> Instance;

    Ref<ui::Panel> page, tooltip;
    Ref<ui::Label> funds, help, tooltipName, tooltipRarity, tooltipText;
    Ref<ui::Image> currentCharacter;  // him as he is dressed; whoever dresses him sets the model
    Ref<ui::Image> dragImage;
    Ref<ui::Button> back;
    Ref<SceneObject> slotsContent;
    std::array<Ref<SceneObject>, Inventory::SpecialSlots> specialContent;
    Ref<ui::Slot> slotTemplate;

    void Open();
    void OpenForSale(std::function<void(int32_t slotIndex)> sell);  // a click sells, and nothing is moved
    void Close();
    bool IsOpen() const { return static_cast<bool>(attention_); }

    // For its slots
    bool CanDrag() const { return IsOpen() && !sell_; }
    void PointAt(std::optional<int32_t> slotIndex);
    void Lift(const ItemSlot& slot);  // an empty one ends it
    void Move(int32_t from, int32_t to, bool isHalf);
    void ThrowAway(int32_t slotIndex);

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { Close(); }

private:
    bool IsAskedToClose() const;
    void ObeyPad();
    void AddSlots();
    void Click(int32_t slotIndex);
    void Refresh(const PlayerInventoryModule& things);
    void Describe(const ItemSlot& slot);

    Attention attention_;
    Ref<PlayerInventoryModule> things_;
    std::vector<Ref<UISlot>> slots_;
    std::optional<int32_t> pointedAt_;
    std::optional<int32_t> carried_;  // by the pad
    std::function<void(int32_t)> sell_;
};

}  // namespace game
