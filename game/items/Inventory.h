#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/items/Item.h"

namespace game {

// Slots that the server owns and everybody sees. They are values: write back what you have changed.
class ItemContainer : public NetworkComponent {
public:
    SyncList<ItemSlot> slots;

    int32_t GetSlotIndex(std::string_view itemSOUniqueName) const;  // of the first that holds it; -1: none
};

// The first four slots are special. `Add` fills only the others, and `Remove` takes from all. Both are the server's.
class Inventory : public ItemContainer {
public:
    static constexpr int32_t SpecialSlots = 4;

    bool PossibleToAdd(const Item& item, int32_t amount) const;
    bool Add(const Item& item, int32_t amount);     // all or nothing
    bool Remove(const Item& item, int32_t amount);  // false when there were fewer; those are gone
};

}  // namespace game
