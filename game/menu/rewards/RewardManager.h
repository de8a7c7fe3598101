#pragma once

#include "engine/scene/Component.h"
#include "game/profile/Catalogues.h"

namespace game {

class LoadoutEquipmentOverlay;
class PlayerCurrencyController;

// Pays rewards into the profile: coins, or experience for a piece of equipment.
class RewardManager : public Component {
public:
    Ref<ChestRewardListSO> chestRewardListSO;
    Ref<PlayerCurrencyController> playerCurrencyController;
    Ref<LoadoutEquipmentOverlay> loadoutEquipmentOverlay;

    void GiveReward(const ChestRewardSO& reward, int quantity);
    // One of the list, each as likely as the others, and already paid. Null when the list is empty.
    std::pair<const ChestRewardSO*, int> GetReward();
};

}  // namespace game
