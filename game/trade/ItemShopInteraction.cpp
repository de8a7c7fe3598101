#include "game/trade/ItemShopInteraction.h"

#include "engine/scene/Describe.h"
#include "game/screens/Attention.h"
#include "game/trade/ItemShop.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(ItemShopInteraction) {
    field.Base<TradingPlace>();
    field("items", &ItemShopInteraction::items).Help("What it sells; it buys everything");
}

bool ItemShopInteraction::Sells(const ItemSO& kind) const {
    return std::ranges::any_of(items, [&](const Ref<ItemSO>& each) { return each == &kind; });
}

namespace {

bool IsAtVehicleDoor() {
    const Situation* now = (*NetPlayer::LocalNetPlayer)->Owner().Get<Situation>();
    return now && now->atVehicleDoor;
}

}  // namespace

void ItemShopInteraction::OnFrame() {
    ItemShop* window = ItemShop::Instance->Get();
    const bool canOpen = IsPlayerHere() && window && !window->IsOpen() && !IsAtVehicleDoor();
    ShowPrompt(canOpen);
    if (canOpen && Attention::WasPressedInPlay(Key::E)) window->Open(items);
}

void ItemShopInteraction::OnPlayerLeft() {
    if (ItemShop* window = ItemShop::Instance->Get()) window->Close();
}

}  // namespace game
