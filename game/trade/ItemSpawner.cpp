/*
 * Puts one stack of an item into the world at its own place, and takes it away again when it is
 * destroyed itself. Both happen on the server alone, and without an itemSO nothing is made.
 */
#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/scene/Describe.h"
#include "game/items/ItemDrop.h"

namespace game {

// Has a stack lie at its place when an instance begins, for whoever comes first.
class ItemSpawner final : public Component {
public:
    Ref<ItemSO> itemSO;
    int32_t amount = 1;

    void OnStart() override {
        if (!NetworkServer::IsActive() || !itemSO) return;
        SceneObject& made = NetworkServer::Make(*ConfigurationSO::Instance().itemDropPrefab, NetworkPlace::Of(Owner()),
                                                Owner().Position(), Owner().Rotation());
        spawned_ = made.Get<ItemDrop>();
        // The stack is filled before Spawn, so that it is complete when others first hear of it.
        spawned_->item = Item::Of(itemSO->uniqueName, itemSO->FreshShelfLife());
        // An amount of 5 becomes 1 for a useable item and stays 5 for others.
        spawned_->amount = dynamic_cast<UseableItemSO*>(itemSO.Get()) ? 1 : amount;
        NetworkServer::Spawn(made);
    }
    void OnDestroy() override {
        if (spawned_ && NetworkServer::IsActive()) NetworkServer::Destroy(&spawned_->Owner());
    }

private:
    Ref<ItemDrop> spawned_;
};
COMPONENT(ItemSpawner) {
    field("itemSO", &ItemSpawner::itemSO);
    field("amount", &ItemSpawner::amount).Range(1, 1'000'000).Help("1 of food and weapons");
}

}  // namespace game
