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

// What a player looks like. Who he is follows from his name, so that friends tell each other apart, and what he wears from the
// item in his slot for clothes. The server sees that for itself, so no client can wear what it has not.
class OutfitManager final : public NetworkComponent {
public:
    static constexpr const char* DefaultOutfit = "defaultOutfit";

    std::vector<Ref<PersonRecipe>> looks;  // without an outfit
    std::vector<OutfitItem> outfits;
    SyncVar<std::string> currentOutfitName = std::string(DefaultOutfit);  // the item's unique name

    void OnStartClient() override { Dress(); }
    void OnFrame() override;

private:
    friend void DescribeNetwork(engine::NetworkList<OutfitManager>&);
    void Dress();
    const PersonRecipe* EverydayLook() const;
};

}  // namespace game
