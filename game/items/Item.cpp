#include "game/items/Item.h"

#include "engine/net/Wire.h"

#include <fmt/format.h>

namespace game {

std::string Replaced(std::string text, std::string_view placeholder, std::string_view value);  // ItemSO.cpp

Item Item::Of(std::string_view uniqueName, float shelfLifeInSeconds) { return {StableHash(uniqueName), shelfLifeInSeconds}; }

std::string Item::TooltipText() const {
    const ItemSO* kind = Kind();
    if (!kind) return {};
    const auto seconds = static_cast<int64_t>(std::max(0.0f, currentShelfLifeInSeconds));
    return Replaced(kind->GetTooltipText(), "{CURRENT_SHELF_LIFE}",
                    fmt::format("{:02}:{:02}:{:02}", seconds / 3600 % 24, seconds / 60 % 60, seconds % 60));
}

int32_t ItemSlot::IncreaseBy(int32_t value) {
    const ItemSO* kind = Item.Kind();
    const int32_t added = kind ? std::clamp(value, 0, std::max(0, kind->stackSize - amount)) : 0;
    amount += added;
    return added;
}

int32_t ItemSlot::DecreaseBy(int32_t value) {
    const int32_t removed = std::clamp(value, 0, std::max(0, amount));
    amount -= removed;
    return removed;
}

std::string ItemSlot::TooltipText() const { return Replaced(Item.TooltipText(), "{AMOUNT}", std::to_string(amount)); }

}  // namespace game
