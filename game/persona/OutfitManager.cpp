#include "game/persona/OutfitManager.h"

#include "engine/net/Networked.h"
#include "engine/people/Person.h"
#include "engine/render/Skinning.h"
#include "engine/ui/Elements.h"
#include "game/items/PlayerInventoryModule.h"
#include "game/trade/UIPlayerInventory.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"

namespace game {

RECORD(OutfitItem) {
    field("itemSO", &OutfitItem::itemSO);
    field("clothes", &OutfitItem::clothes).Help("Its garments count, and not the person");
}
COMPONENT(OutfitManager) {
    field("looks", &OutfitManager::looks)
        .Help("Of players without an outfit. Those who are together have different ones, as long as there are any");
    field("botLooks", &OutfitManager::botLooks).Help("The same of bots. None: those of players");
    field("outfits", &OutfitManager::outfits);
}
NETWORKED(OutfitManager, "OutfitManager") {
    net.Variable(&OutfitManager::everydayLook);
    net.Variable(&OutfitManager::currentOutfitName, [](OutfitManager& manager, const auto&, const auto&) { manager.Dress(); });
}

namespace {

// Each is made once: what follows the mesh's name are thousands of triangles.
PersonRecipe& Dressed(const PersonRecipe& person, const PersonRecipe& clothes) {
    static PerPeer<std::map<std::string, Ref<PersonRecipe>>> made;
    const std::string name = fmt::format("{} in {}", person.Path(), clothes.Path());
    Ref<PersonRecipe>& recipe = (*made)[name];
    if (recipe) return *recipe;
    recipe = Assets::Create<PersonRecipe>(name);
    PersonLook& look = *recipe;
    look = clothes;
    look.Sex = person.Sex;
    look.Height = person.Height;
    look.Build = person.Build;
    look.Age = person.Age;
    look.Skin = person.Skin;
    look.Hair = person.Hair;
    look.FacialHair = person.FacialHair;
    look.HairColor = person.HairColor;
    look.Glasses = person.Glasses;
    return *recipe;
}

}  // namespace

void OutfitManager::OnFrame() {
    const PlayerInventoryModule* things = Owner().Get<PlayerInventoryModule>();
    if (!isServer() || !things || things->slots.empty()) return;
    const auto* kind = things->slots[PlayerInventoryModule::OutfitSlot].Holds<OutfitItemSO>();
    if (std::string wanted = kind ? kind->uniqueName : DefaultOutfit; currentOutfitName != wanted) currentOutfitName = wanted;
}

const std::vector<Ref<PersonRecipe>>& OutfitManager::Looks() const {
    const NetPlayer* player = Owner().Get<NetPlayer>();
    return player && player->IsBot() && !botLooks.empty() ? botLooks : looks;
}

// It follows from his name, and of bots from their number. Where players look like that already, he gets the next look that
// the fewest of them have.
void OutfitManager::OnStartServer() {
    const NetPlayer* player = Owner().Get<NetPlayer>();
    if (Looks().empty() || !player) return;
    std::vector<int> wearers(Looks().size());
    for (const auto& [id, other] : player->instance ? player->instance->players : std::map<int32_t, Ref<NetPlayer>>()) {
        const OutfitManager* its = other && other != player ? other->Owner().Get<OutfitManager>() : nullptr;
        if (its && other->IsBot() == player->IsBot() && its->everydayLook < wearers.size()) ++wearers[its->everydayLook];
    }
    const uint32_t number = player->IsBot() ? NetId() : static_cast<uint32_t>(StableHash(*player->username));
    const int fewest = std::ranges::min(wearers);
    size_t look = number % wearers.size();
    while (wearers[look] > fewest) look = (look + 1) % wearers.size();
    everydayLook = static_cast<uint8_t>(look);
}

// A name that it does not know leaves the clothes as they are.
void OutfitManager::Dress() {
    const Person* person = Owner().Get<Person>();
    const PersonRecipe* look = everydayLook < Looks().size() ? Looks()[everydayLook].Get() : nullptr;
    if (!isClient() || !person || !person->HasBody() || !look) return;
    if (currentOutfitName != DefaultOutfit) {
        const auto outfit = std::ranges::find_if(
            outfits, [&](const OutfitItem& each) { return each.itemSO && currentOutfitName == each.itemSO->uniqueName; });
        if (outfit == outfits.end() || !outfit->clothes) return;
        look = &Dressed(*look, *outfit->clothes);
    }
    person->Renderer().mesh = look->NearMesh();
    UIPlayerInventory* window = UIPlayerInventory::Instance->Get();
    if (isLocalPlayer() && window) window->currentCharacter->model = look->Template();
}

}  // namespace game
