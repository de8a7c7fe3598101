#pragma once

#include "game/trade/ItemShopInteraction.h"
#include "game/trade/PlayerInteractionModule.h"
#include "game/trade/SlotMachineManager.h"
#include "tests/game/items/BareFighter.h"
#include "tests/game/items/Fight.h"

// What a client without objects says to take, buy, sell and gamble.
namespace game {

// A reference to a component of a player, as it travels.
template <typename T>
struct AddressOf {
    uint32_t Player;
    uint8_t Component = ComponentNumber<T>();
};
using ThingsAddress = AddressOf<PlayerInventoryModule>;
using PlayerAddress = AddressOf<NetPlayer>;

template <typename... Arguments>
void SayOfTrade(BareClient& client, uint32_t player, std::string_view command, const Arguments&... arguments) {
    client.Command(player, ComponentNumber<PlayerInteractionModule>(), FunctionHash("PlayerInteractionModule", command),
                   arguments...);
}

inline void Buy(BareClient& client, const ItemSO& kind) {
    SayOfTrade(client, client.Player, "CmdAddItem", ThingsAddress{client.Player}, kind.price, Item::Of(kind.uniqueName),
               kind.stackSize);
}
inline void Sell(BareClient& client, int32_t slot) {
    SayOfThings(client, client.Player, "CmdDropAndRemoveItem", slot, true);
    SayOfTrade(client, client.Player, "CmdRemoveItem", ThingsAddress{client.Player}, PlayerAddress{client.Player}, 0, Item(),
               0);
}
inline void Gamble(BareClient& client, int32_t stake) {
    SayOfTrade(client, client.Player, "CmdRemoveMoney", ThingsAddress{client.Player}, stake);
}
// Whatever lies there, seen from the origin of the place.
inline void TakeFrom(BareClient& client, const Vec3& place) {
    const Vec3 chest = client.Origin() + client.Position + Up * 1.4f;
    SayOfTrade(client, client.Player, "CmdInteract", chest, client.Origin() + place + Up * 0.15f - chest);
}

inline const ItemSO& Kind(std::string_view name) { return *Item::Of(name).Kind(); }
inline constexpr Vec3 AtTheStand{-2.9f, 0, 10.9f}, AtTheMachine{3.5f, 0, 11.7f};

}  // namespace game
