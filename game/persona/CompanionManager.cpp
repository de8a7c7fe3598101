#include "game/persona/CompanionManager.h"

#include "engine/base/Log.h"
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "game/items/PlayerInventoryModule.h"
#include "game/persona/Companion.h"
#include "game/world/NetPlayer.h"

namespace game {

RECORD(CompanionItem) {
    field("itemSO", &CompanionItem::itemSO);
    field("companionPrefab", &CompanionItem::companionPrefab).Help("With a Companion");
}
COMPONENT(CompanionManager) {
    field("companions", &CompanionManager::companions).Help("Of two for one item, the later one counts");
}
NETWORKED(CompanionManager, "CompanionManager") { net.Variable(&CompanionManager::currentCompanionName); }

void CompanionManager::OnFrame() {
    if (!isServer()) return;
    const CompanionItem* wanted = Wanted();
    if (wanted ? currentCompanionName == wanted->itemSO->uniqueName : currentCompanionName->empty()) return;
    if (companion_) NetworkServer::Destroy(&companion_->Owner());
    currentCompanionName = wanted ? wanted->itemSO->uniqueName : "";
    if (wanted) Bring(*wanted);
}

const CompanionItem* CompanionManager::Wanted() const {
    const PlayerInventoryModule* things = Owner().Get<PlayerInventoryModule>();
    if (!things || things->slots.empty()) return nullptr;
    const auto* kind = things->slots[PlayerInventoryModule::CompanionSlot].Holds<CompanionItemSO>();
    const auto found = std::ranges::find(companions.rbegin(), companions.rend(), kind,
                                         [](const CompanionItem& companion) { return companion.itemSO.Get(); });
    return kind && found != companions.rend() ? &*found : nullptr;
}

void CompanionManager::Bring(const CompanionItem& companion) {
    if (!companion.companionPrefab) return;
    const Ref<NetPlayer> player = Owner().Get<NetPlayer>();
    SceneObject& made = Make(*companion.companionPrefab, Owner().Position() - Right * 2.0f, Owner().Rotation());
    companion_ = made.Get<Companion>();
    if (companion_) companion_->owner = player.Get();
    NetworkServer::Spawn(made);
    Log::Detail("Companion '{}' of the player '{}' has been spawned.", made.Name(), *player->username);
}

}  // namespace game
