#pragma once

#include "engine/base/Dictionary.h"
#include "engine/base/Peer.h"
#include "engine/ui/Elements.h"
#include "game/profile/ProfileRecords.h"

namespace game {

// Holds the player's statistics while the menu is open, and shows each on its label. None goes below 0.
class PlayerInfoController : public Component, public PlayerStats {
public:
    static inline PerPeer<Ref<PlayerInfoController>> Instance;

    int MaxRank = 9999;
    // What somebody did in a game, for the next start of the menu. It waits in the preferences until a record that has it is
    // stored. An accuracy of 0 leaves the former one.
    static void LeaveDeeds(const PlayerStats& deeds);

    // The experience of the rivals. The player joins them under the name of this object.
    Dictionary<std::string, float> playerExpDict{{"Milo", 30}, {"Dasha", 40}, {"Ruben", 50}, {"Imani", 60}};
    // Each may be missing.
    Ref<ui::Label> killsText, deathsText, KDRatioText, accuracyText, headshotsText;
    Ref<ui::Label> totalMoneyEarnedText, totalDrugsSoldText, RankText;

    void SetPlayerKills(int value) { Set(Kills, value); }
    void SetPlayerDeaths(int value) { Set(Deaths, value); }
    void SetPlayerKD_ratio(int value) { Set(KD_ratio, value); }
    void SetPlayerAccuracy(int value) { Set(Accuracy, value); }
    void SetPlayerHeadshots(int value) { Set(Headshots, value); }
    void SetPlayerTotalMoneyEarned(int value) { Set(TotalMoneyEarned, value); }
    void SetPlayerTotalDrugsSold(int value) { Set(TotalDrugsSold, value); }
    void SetPlayerExp(int value);

    void IncreasePlayerKills(int value) { Increase(Kills, value); }
    void IncreasePlayerDeaths(int value) { Increase(Deaths, value); }
    void IncreasePlayerKD_ratio(int value) { Increase(KD_ratio, value); }
    void IncreasePlayerAccuracy(int value) { Increase(Accuracy, value); }
    void IncreasePlayerHeadshots(int value) { Increase(Headshots, value); }
    void IncreasePlayerTotalMoneyEarned(int value) { Increase(TotalMoneyEarned, value); }
    void IncreasePlayerTotalDrugsSold(int value) { Increase(TotalDrugsSold, value); }
    void IncreasePlayerExp(int value);

    void SetPlayerExpRank();               // a tie takes the better place
    void DataSaver_OnPlayerStatsLoaded();  // takes the rank as it was stored
    bool HasRecord() const { return hasRecord_; }
    bool HasUnsavedDeeds() const { return hasUnsavedDeeds_; }
    // Whoever saves the statistics as they are now calls the result once they are stored.
    std::function<void()> DeedsReceipt();

    void OnCreate() override;
    void OnStart() override;

private:
    template <typename Number>
    void Set(Number& statistic, int value) {
        statistic = 0;
        Increase(statistic, value);
    }
    void Increase(int& counter, int value);
    void Increase(float& ratio, int value);
    void AddDeeds();
    void ShowAll();

    bool hasRecord_ = false, hasUnsavedDeeds_ = false;
};

}  // namespace game
