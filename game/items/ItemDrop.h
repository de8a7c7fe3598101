#pragma once

#include "game/items/Item.h"
#include "game/items/PlayerInventoryModule.h"

namespace game {

// What a player can look at and use. `T` is the component that does so.
template <typename T>
class INetInteractable {
public:
    virtual void OnServerInteract(T& interactor) = 0;
    virtual void OnClientInteract(T& interactor) = 0;
    virtual std::string GetInfoText() const = 0;

protected:
    ~INetInteractable() = default;
};

// A stack that lies in the world, until somebody takes all of it. The server makes it from the template of ConfigurationSO.
class ItemDrop final : public NetworkComponent, public INetInteractable<PlayerInventoryModule> {
public:
    SyncVar<Item> item;
    SyncVar<int32_t> amount;
    Ref<SceneObject> modelParent;

    void OnServerInteract(PlayerInventoryModule& player) override;
    void OnClientInteract(PlayerInventoryModule&) override {}
    std::string GetInfoText() const override;

    void OnStart() override;
};

}  // namespace game
