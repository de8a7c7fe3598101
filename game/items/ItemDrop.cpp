#include "game/items/ItemDrop.h"

#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(ItemDrop) { field("modelParent", &ItemDrop::modelParent).Help("Below which the thing itself is shown"); }
NETWORKED(ItemDrop, "Mallowin.InventorySystem.ItemDrop") {
    net.Variable(&ItemDrop::item);
    net.Variable(&ItemDrop::amount);
}

void ItemDrop::OnStart() {
    const ItemSO* kind = item->Kind();
    if (kind && kind->modelPrefab && isClient())
        GetStage().Copy(*kind->modelPrefab, modelParent ? modelParent.Get() : &Owner());
}

void ItemDrop::OnServerInteract(PlayerInventoryModule& player) {
    if (amount > 0 && !player.Add(item, amount)) return;
    amount = 0;
    NetworkServer::Destroy(&Owner());
}

std::string ItemDrop::GetInfoText() const {
    const ItemSO* kind = item->Kind();
    if (amount < 1 || !kind) return "???";
    return amount == 1 ? kind->uniqueName : fmt::format("{} ({})", kind->uniqueName, *amount);
}

}  // namespace game
