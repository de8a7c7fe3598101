/*
 * Describes the catalogue types to the engine by pairing members with names. The structs that
 * derive from SettingsAsset go through ASSET, the one component through COMPONENT. Only members
 * with a line here are described, so one that is added to a struct needs its line too.
 */
#include "game/profile/Catalogues.h"

#include "engine/scene/Describe.h"

namespace game {

ASSET(ChestRewardSO) {
    field("rewardType", &ChestRewardSO::rewardType);
    field("minLevelToGet", &ChestRewardSO::minLevelToGet);
    field("minNumberOfRewards", &ChestRewardSO::minNumberOfRewards);
    field("maxNumberOfRewards", &ChestRewardSO::maxNumberOfRewards);
    field("rewardName", &ChestRewardSO::rewardName).Help("Of a weapon or an item: also the loadout's entry that receives it");
    field("rewardImage", &ChestRewardSO::rewardImage);
    field("coinNumber", &ChestRewardSO::coinNumber);
}

ASSET(ChestRewardListSO) { field("rewardsList", &ChestRewardListSO::rewardsList); }

ASSET(ShopItemSO) {
    field("id", &ShopItemSO::id);
    field("itemName", &ShopItemSO::itemName);
    field("image", &ShopItemSO::image);
    field("price", &ShopItemSO::price);
    field("shopItemType", &ShopItemSO::shopItemType);
    field("currency", &ShopItemSO::currency);
}

// Lists the references alone; what an item holds is described with ShopItemSO.
ASSET(ShopItemListSO) { field("shopItemList", &ShopItemListSO::shopItemList); }

COMPONENT(EquipmentItemSO) {
    field("id", &EquipmentItemSO::id);
    field("itemName", &EquipmentItemSO::itemName);
    field("image", &EquipmentItemSO::image);
}

}  // namespace game
