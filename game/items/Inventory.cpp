#include "game/items/Inventory.h"

#include "engine/net/Networked.h"

namespace game {

COMPONENT(ItemContainer) {}
NETWORKED(ItemContainer, "Mallowin.InventorySystem.ItemContainer") { net.Collection(&ItemContainer::slots); }
COMPONENT(Inventory) { field.Base<ItemContainer>(); }
NETWORKED(Inventory, "Mallowin.InventorySystem.Inventory") {}

int32_t ItemContainer::GetSlotIndex(std::string_view itemSOUniqueName) const {
    for (int32_t i = 0; i < std::ssize(slots); ++i) {
        const ItemSO* kind = slots[i].Holds();
        if (kind && kind->uniqueName == itemSOUniqueName) return i;
    }
    return -1;
}

bool Inventory::PossibleToAdd(const Item& item, int32_t amount) const {
    const ItemSO* kind = item.Kind();
    int64_t left = amount;
    for (int32_t i = SpecialSlots; kind && i < std::ssize(slots); ++i) {
        const ItemSlot& slot = slots[i];
        if (slot.amount <= 0) left -= kind->stackSize;
        else if (slot.Item == item) left -= kind->stackSize - slot.amount;
        if (left < 1) return true;
    }
    return false;
}

bool Inventory::Add(const Item& item, int32_t amount) {
    if (!PossibleToAdd(item, amount)) return false;
    for (int32_t i = SpecialSlots; i < std::ssize(slots) && amount > 0; ++i) {
        ItemSlot slot = slots[i];
        if (slot.amount < 1 || !(slot.Item == item)) continue;
        amount -= slot.IncreaseBy(amount);
        slots.Set(i, slot);
    }
    for (int32_t i = SpecialSlots; i < std::ssize(slots) && amount > 0; ++i) {
        if (slots[i].amount > 0) continue;
        const int32_t put = std::min(amount, item.Kind()->stackSize);
        slots.Set(i, {item, put});
        amount -= put;
    }
    return true;
}

bool Inventory::Remove(const Item& item, int32_t amount) {
    for (int32_t i = 0; i < std::ssize(slots); ++i) {
        ItemSlot slot = slots[i];
        if (slot.amount < 1 || !(slot.Item == item)) continue;
        const int32_t removed = slot.DecreaseBy(amount);
        slots.Set(i, slot);
        if (removed == amount) return true;
        amount -= removed;
    }
    return false;
}

}  // namespace game
