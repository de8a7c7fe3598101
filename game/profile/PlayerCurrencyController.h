#pragma once

#include "engine/base/Curve.h"
#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "engine/ui/Elements.h"
#include "game/Game.h"

#include <map>

namespace game {

// A component that shows an advertisement after a match derives from this.
class IInterstitialAds {
public:
    virtual void ShowInterstitialAd() = 0;

protected:
    ~IInterstitialAds() = default;
};

// Holds the player's passports, coins, experience and level while the menu is open. They come with the currency record.
class PlayerCurrencyController : public Component {
public:
    static inline PerPeer<Ref<PlayerCurrencyController>> Instance;
    // The preferences of the profile in which a match leaves what the next start of the menu adds. They stay until a record
    // that has it is stored.
    static constexpr std::string_view MatchRewardKey = "PlayerExpToIncrease", MatchExperienceKey = "MatchExperience";
    static void LeaveMatchReward(int coins, int experience);  // it ends a skirmish, too
    static int WaitingCoins();

    void BeginSkirmish();  // takes a passport, which is back in the next menu if the game was killed or lost its connection
    static void EndSkirmish();  // with a result, or because the player wants to leave

    int playerMaxPassport = 3;
    Curve experienceCurve;  // from a level to the experience at which it begins; the last key caps both
    std::vector<Ref<ui::Label>> coinTextList;
    Ref<ui::Label> passportText;

    int PlayerPassportCount = 0, PlayerCoinCount = 0, PlayerExperienceCount = 0, PlayerCurrentLevel = 0;
    int PreviousLevelExp = 0, NextLevelExp = 0;  // where this level begins, and the next
    std::map<int, bool> ClaimedRewards;
    Event<> OnExpChanged;

    void IncreasePlayerCoinCount(int value);
    void DecreasePlayerCoinCount(int value);
    void SetPlayerCoinCount(int value);
    void IncreasePassportCount(int amount);
    void DecreasePassportCount(int amount);
    void SetPlayerPassportCount(int value);
    void IncreaseExperienceCount(int amount);  // raises the level by one at most; each frame after it by another one
    void SetExperienceCount(int amount);       // leaves the level as it is
    void UpdateLevel();
    void CheckForLevelUp();
    const Curve& ExperienceCurve() const { return experienceCurve; }

    void UpdateCoinText(int coins);
    void UpdatePassportText(int passports);
    void RefreshCurrencyUI();

    void DataSaver_OnPlayerDataLoaded();
    bool HasRecord() const { return hasRecord_; }
    bool HasUnsavedReward() const { return hasUnsavedReward_; }
    // Whoever saves the coins as they are now calls the result once they are stored, also when the holder has gone by then.
    std::function<void()> RewardReceipt();

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;

private:
    static int Waiting(std::string_view key);
    int ExperienceCap() const;
    void AddMatchReward();

    bool hasRecord_ = false, hasUnsavedReward_ = false;
};

}  // namespace game
