#pragma once

#include "game/items/ItemSO.h"

namespace game {

// A thing in play, as it travels.
struct Item {
    int32_t hash = 0;                     // of its kind's unique name
    float currentShelfLifeInSeconds = 0;  // of food; else 0

    static Item Of(std::string_view uniqueName, float shelfLifeInSeconds = 0);
    ItemSO* Kind() const { return ItemSO::GetItemSO(hash); }  // null when there is none
    std::string TooltipText() const;

    friend bool operator==(const Item&, const Item&) = default;
};

// An emptied one may still name what it held: only `amount` tells.
struct ItemSlot {
    game::Item Item;
    int32_t amount = 0;

    int32_t IncreaseBy(int32_t value);  // both give how many that were
    int32_t DecreaseBy(int32_t value);
    std::string TooltipText() const;
    template <typename T = ItemSO>
    T* Holds() const {  // null when it is empty, or holds another kind
        return amount > 0 ? dynamic_cast<T*>(Item.Kind()) : nullptr;
    }

    friend bool operator==(const ItemSlot&, const ItemSlot&) = default;
};

}  // namespace game
