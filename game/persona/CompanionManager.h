#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/items/ItemSO.h"

namespace game {

class Companion;

struct CompanionItem {
    Ref<CompanionItemSO> itemSO;
    Ref<SceneObject> companionPrefab;  // with a Companion
};

// A player has a pet while the item of one lies in his slot for companions. The server sees that for itself, so no client can
// ask for more.
class CompanionManager final : public NetworkComponent {
public:
    std::vector<CompanionItem> companions;
    SyncVar<std::string> currentCompanionName;  // the item's unique name; empty: he has none

    void OnFrame() override;

private:
    const CompanionItem* Wanted() const;
    void Bring(const CompanionItem& companion);

    Ref<Companion> companion_;  // on the server
};

}  // namespace game
