/*
 * Keeps a player's statistics and rank, and shows them on labels that may come from elsewhere. The
 * results of a match are left in the preferences by LeaveDeeds, where they outlast this component.
 * When UIDataSaver has loaded the record, it is copied here and the waiting deeds are added.
 * UIDataSaver then saves the sum, and the receipt removes the deeds once that is stored.
 */
#include "game/profile/PlayerInfoController.h"

#include "engine/scene/Describe.h"
#include "engine/storage/Preferences.h"
#include "game/accounts/JsonRecord.h"
#include "game/accounts/Labels.h"
#include "game/profile/Holders.h"
#include "game/profile/UIDataSaver.h"
#include "game/screens/Money.h"

#include <fmt/format.h>

namespace game {

COMPONENT(PlayerInfoController) {
    field("MaxRank", &PlayerInfoController::MaxRank)
        .Range(1, INT_MAX)
        .Help("From here on the label shows this number and a plus");
    field("playerExpDict", &PlayerInfoController::playerExpDict).Help("The rivals, with their experience");
    field("killsText", &PlayerInfoController::killsText);
    field("deathsText", &PlayerInfoController::deathsText);
    field("KDRatioText", &PlayerInfoController::KDRatioText);
    field("accuracyText", &PlayerInfoController::accuracyText);
    field("headshotsText", &PlayerInfoController::headshotsText);
    field("totalMoneyEarnedText", &PlayerInfoController::totalMoneyEarnedText);
    field("totalDrugsSoldText", &PlayerInfoController::totalDrugsSoldText);
    field("RankText", &PlayerInfoController::RankText);
}

namespace {

std::string DeedsKey() { return UIDataSaver::KeyInProfile("MatchStatistics"); }

// Missing or unreadable text counts as no deeds, so adding to it starts from the default.
PlayerStatsInfoData WaitingDeeds() {
    std::string why;
    return ReadRecord<PlayerStatsInfoData>(Preferences::GetText(DeedsKey()), why).value_or(PlayerStatsInfoData());
}

void Add(PlayerStats& to, const PlayerStats& deeds) {
    // The sums are made in 64 bits, so two large counters cannot overflow before Counted turns
    // them back into an int.
    for (int PlayerStats::*counter : {&PlayerStats::Kills, &PlayerStats::Deaths, &PlayerStats::Headshots,
                                      &PlayerStats::TotalMoneyEarned, &PlayerStats::TotalDrugsSold, &PlayerStats::Exp})
        to.*counter = Counted(int64_t{to.*counter} + deeds.*counter);
    // Accuracy is that of the latest match and no sum. Zero leaves the former value.
    if (deeds.Accuracy > 0) to.Accuracy = deeds.Accuracy;
}

}  // namespace

void PlayerInfoController::OnCreate() {
    if (BecomeInstance(*this)) UIDataSaver::OnPlayerStatsLoaded->Add(this, [this] { DataSaver_OnPlayerStatsLoaded(); });
}

void PlayerInfoController::OnStart() {
    // Once a record has come, its handler has already set the rank and the labels.
    if (!hasRecord_) SetPlayerExpRank();
}

void PlayerInfoController::DataSaver_OnPlayerStatsLoaded() {
    const std::optional<PlayerStatsInfoData>& record = *UIDataSaver::currentPlayerStatsInfoData;
    if (!record) return;
    static_cast<PlayerStats&>(*this) = *record;
    hasRecord_ = true;
    ShowAll();
    if (Exp == 0) SetPlayerExpRank();  // a new player's record names the first place, and his first game would cost it
    // This must follow the copy above, which would wipe the sums out. Deeds whose write failed are
    // still in the preferences and are added anew to the next record loaded.
    AddDeeds();
}

void PlayerInfoController::LeaveDeeds(const PlayerStats& deeds) {
    PlayerStatsInfoData all = WaitingDeeds();
    Add(all, deeds);
    Preferences::SetText(DeedsKey(), WriteRecord(all));
}

void PlayerInfoController::AddDeeds() {
    hasUnsavedDeeds_ = Preferences::Has(DeedsKey());
    if (!hasUnsavedDeeds_) return;
    Add(*this, WaitingDeeds());
    // Rounded to two places: 7 kills and 3 deaths give 233 / 100 = 2.33. No death counts as one,
    // so 5 kills give 5.
    KD_ratio = std::round(100 * static_cast<float>(Kills) / static_cast<float>(std::max(Deaths, 1))) / 100;
    SetPlayerExpRank();
}

std::function<void()> PlayerInfoController::DeedsReceipt() {
    if (!hasUnsavedDeeds_) return [] {};
    // The key is made now, since another user's profile may be open when the write ends.
    return [self = Ref(*this), key = DeedsKey()] {
        Preferences::Remove(key);
        if (self) self->hasUnsavedDeeds_ = false;
    };
}

void PlayerInfoController::Increase(int& counter, int value) {
    counter = Counted(int64_t{counter} + value);
    ShowAll();
}

void PlayerInfoController::Increase(float& ratio, int value) {
    ratio = std::clamp(ratio + static_cast<float>(value), 0.0f, static_cast<float>(INT_MAX));
    ShowAll();
}

void PlayerInfoController::SetPlayerExp(int value) {
    Exp = Counted(value);
    SetPlayerExpRank();
}

void PlayerInfoController::IncreasePlayerExp(int value) { SetPlayerExp(Counted(int64_t{Exp} + value)); }

void PlayerInfoController::SetPlayerExpRank() {
    const float own = playerExpDict[Name()] = static_cast<float>(Exp);
    // His own entry is in the list too but is not greater than itself. Equals share a place: with
    // rivals at 500 and 300, an own 300 gives rank 2.
    Rank = 1 + static_cast<int>(std::ranges::count_if(playerExpDict, [&](const auto& rival) { return rival.second > own; }));
    ShowAll();
}

void PlayerInfoController::ShowAll() {
    ShowText(killsText, fmt::to_string(Kills));
    ShowText(deathsText, fmt::to_string(Deaths));
    ShowText(KDRatioText, fmt::to_string(KD_ratio));
    ShowText(accuracyText, fmt::to_string(Accuracy));
    ShowText(headshotsText, fmt::to_string(Headshots));
    ShowText(totalMoneyEarnedText, MoneyText(TotalMoneyEarned));
    ShowText(totalDrugsSoldText, fmt::to_string(TotalDrugsSold));
    // With a MaxRank of 100, rank 99 shows as "99" and rank 100 as "100+".
    ShowText(RankText, Rank < MaxRank ? fmt::to_string(Rank) : fmt::format("{}+", MaxRank));
}

}  // namespace game
