#pragma once

#include "engine/ui/Controls.h"
#include "game/menu/MainMenuManager.h"
#include "game/profile/Catalogues.h"

#include <map>

namespace game {

class PlayerCurrencyController;
class RewardManager;

// A step of the season's track. Step k opens at level k.
struct SeasonPassReward {
    int rewardQuantity = 0;
    Ref<ChestRewardSO> rewardSO;
    int rewardId = 0;  // its place on the track, from 0
    bool isClaimed = false, isUnlocked = false;
};

// A card of the track.
struct RewardTypeButtonComponent : Component {
    int place = 0;
};

// Rewards that open with the player's level, and are claimed one after the other. What was claimed lies in the record of the
// currency, beside the coins that it gave.
class SeasonPassOverlay : public MenuOverlay {
public:
    Ref<RewardManager> rewardManager;
    Ref<PlayerCurrencyController> currency;
    std::vector<SeasonPassReward> rewardTestsList;

    Ref<SceneObject> rewardContainer, rewardTemplate;
    Ref<ui::ScrollView> content;
    Ref<ui::Label> experienceText, levelText;
    Ref<ui::Image> fill;
    int currentRewardIndex = 0;  // the next step to claim

    void InitializeRewards();  // draws the track as the profile has it
    void UpdateExperienceBar();
    void CheckNextRewardAvailable();
    void ClaimReward(const RewardTypeButtonComponent& card);

    void OnCreate() override;
    void OnStart() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    SceneObject* CardAt(int place) const;
    void ShowNextStep() const;
};

}  // namespace game
