#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/items/ItemSO.h"

namespace engine {
class PersonRecipe;
}

namespace game {

struct OutfitItem {
    Ref<OutfitItemSO> itemSO;
    Ref<PersonRecipe> clothes;  // whose garments it is; the player keeps his own face and hair
};

// What a player looks like: who he is, so that friends tell each other apart, and what he wears by the item in his slot for
// clothes. The server sees to both, so no client can wear what it has not.
class OutfitManager final : public NetworkComponent {
public:
    static constexpr const char* DefaultOutfit = "defaultOutfit";

    std::vector<Ref<PersonRecipe>> looks;     // of players without an outfit; at most 256
    std::vector<Ref<PersonRecipe>> botLooks;  // the same of bots, whom nobody is to take for a friend
    std::vector<OutfitItem> outfits;
    SyncVar<uint8_t> everydayLook;                                        // among its own looks
    SyncVar<std::string> currentOutfitName = std::string(DefaultOutfit);  // the item's unique name

    void OnStartServer() override;
    void OnStartClient() override { Dress(); }
    void OnFrame() override;

private:
    friend void DescribeNetwork(engine::NetworkList<OutfitManager>&);
    void Dress();
    const std::vector<Ref<PersonRecipe>>& Looks() const;
};

}  // namespace game
