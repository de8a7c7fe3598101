#pragma once

#include "game/items/ItemDrop.h"

namespace game {

class NetPlayer;

// What a player does with what stands and lies around him: he takes it, buys, sells and gambles. Every price is the server's.
class PlayerInteractionModule final : public NetworkComponent {
public:
    using Interactable = INetInteractable<PlayerInventoryModule>;

    // Of the local player: what he could take or use, with an Interactable on it. None: nothing is in reach.
    Ref<SceneObject> currentInteractable;

    void AddItem(const ItemSO& kind);       // buys a full stack from the stand that he is at
    void RemoveItem(int32_t slotIndex);     // sells to it all that lies in the slot
    bool RemoveMoney(int32_t amount);       // puts it into the slot machine that he is at. False when he has too little
    void AddMoney(int32_t amount);          // on the server
    bool HasMoneyFor(int32_t price) const;  // or else he is told

    // The first argument is the player's own inventory: another one's is refused.
    void CmdInteract(const Vec3& position, const Vec3& forward);
    void CmdAddItem(PlayerInventoryModule* player, int32_t itemPrice, const Item& item, int32_t amount);
    void CmdRemoveItem(PlayerInventoryModule* player, NetPlayer* giveFunds, int32_t sellPrice, const Item& item,
                       int32_t amount);
    void CmdRemoveMoney(PlayerInventoryModule* player, int32_t amount);
    void RpcAddMoney(NetPlayer* netPlayer, int32_t amount);
    void RpcTaken(NetPlayer* netPlayer, const Item& item, int32_t amount);
    void RpcSpin(const std::vector<int32_t>& reels, int32_t prize);

    void OnFrame() override;

private:
    PlayerInventoryModule& Things() const;
    NetPlayer& Player() const;
    bool HasHandsFree() const;
    SceneObject* Raycast(const Vec3& position, const Vec3& forward) const;
    SceneObject* FindInView() const;
};

}  // namespace game
