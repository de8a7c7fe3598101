#include "game/menu/rewards/RewardManager.h"

#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "game/menu/loadout/LoadoutEquipmentOverlay.h"
#include "game/profile/PlayerCurrencyController.h"

namespace game {

COMPONENT(RewardManager) {
    field("chestRewardListSO", &RewardManager::chestRewardListSO).Help("What a chest may hold");
    field("playerCurrencyController", &RewardManager::playerCurrencyController);
    field("loadoutEquipmentOverlay", &RewardManager::loadoutEquipmentOverlay);
}

void RewardManager::GiveReward(const ChestRewardSO& reward, int quantity) {
    const auto grow = [&](std::vector<EquipmentUI>& catalogue) {
        const auto equip = std::ranges::find(catalogue, reward.rewardName, &EquipmentUI::equipName);
        if (equip != catalogue.end()) equip->Gain(quantity);
    };
    switch (reward.rewardType) {
        case ChestRewardType::Coin:
            return playerCurrencyController->IncreasePlayerCoinCount(quantity);
        case ChestRewardType::PrimaryWeapon:
            return grow(loadoutEquipmentOverlay->primaryWeaponArray);
        case ChestRewardType::SecondaryWeapon:
            return grow(loadoutEquipmentOverlay->secondayWeaponArray);
        case ChestRewardType::Item:
            grow(loadoutEquipmentOverlay->item1Array);
            return grow(loadoutEquipmentOverlay->item2Array);
        case ChestRewardType::Character:
            break;
    }
}

std::pair<const ChestRewardSO*, int> RewardManager::GetReward() {
    const std::vector<Ref<ChestRewardSO>>& rewards = chestRewardListSO->rewardsList;
    if (rewards.empty()) return {nullptr, 0};
    const ChestRewardSO& reward = *rewards[static_cast<size_t>(SharedRandom().NextInt(0, static_cast<int>(rewards.size())))];
    const int most = std::max(reward.minNumberOfRewards, reward.maxNumberOfRewards);
    const int quantity = SharedRandom().NextInt(reward.minNumberOfRewards, most + 1);
    GiveReward(reward, quantity);
    return {&reward, quantity};
}

}  // namespace game
