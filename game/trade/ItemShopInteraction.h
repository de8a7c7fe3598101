#pragma once

#include "game/items/ItemSO.h"
#include "game/trade/TradingPlace.h"

namespace game {

// A stand that buys and sells. Whoever is at it opens its window.
class ItemShopInteraction final : public TradingPlace {
public:
    std::vector<Ref<ItemSO>> items;  // that it sells; it buys everything

    bool Sells(const ItemSO& kind) const;

    void OnFrame() override;

private:
    void OnPlayerLeft() override;
};

}  // namespace game
