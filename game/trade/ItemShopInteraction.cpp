/*
 * Connects a stand in the world with the shop's window: it offers itself while the player is near,
 * opens the window with its items when the offer is taken up, and closes it when he leaves.
 */
#include "game/trade/ItemShopInteraction.h"

#include "engine/scene/Describe.h"
#include "game/trade/ItemShop.h"

namespace game {

COMPONENT(ItemShopInteraction) {
    field.Base<TradingPlace>();
    field("items", &ItemShopInteraction::items).Help("What it sells; it buys everything");
}

bool ItemShopInteraction::Sells(const ItemSO& kind) const {
    // The very same ItemSO has to be listed; an equal name isn't enough.
    return std::ranges::any_of(items, [&](const Ref<ItemSO>& each) { return each == &kind; });
}

void ItemShopInteraction::OnFrame() {
    ItemShop* window = ItemShop::Instance->Get();
    if (Offer(IsPlayerHere() && window && !window->IsOpen())) window->Open(items);
}

void ItemShopInteraction::OnPlayerLeft() {
    if (ItemShop* window = ItemShop::Instance->Get()) window->Close();
}

}  // namespace game
