/*
 * Keeps the player's counters within their bounds, derives the bounds of a level from the curve,
 * and carries the reward of a match into the profile. A loaded record first overwrites the
 * counters; then a passport may come back, and the reward that waits in the preferences is added.
 * It stays there until the receipt runs, so a save that fails does not lose it. Whatever changes
 * the level must call UpdateLevel, as the check for the next one relies on NextLevelExp.
 */
#include "game/profile/PlayerCurrencyController.h"

#include "engine/base/Log.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/services/Services.h"
#include "engine/storage/Preferences.h"
#include "game/accounts/Labels.h"
#include "game/accounts/StartOrder.h"
#include "game/profile/Holders.h"
#include "game/profile/UIDataSaver.h"

namespace game {

COMPONENT(PlayerCurrencyController) {
    field.Order(StartOrder::PlayerCurrencyController);
    field("playerMaxPassport", &PlayerCurrencyController::playerMaxPassport).Range(0, 9999);
    field("experienceCurve", &PlayerCurrencyController::experienceCurve)
        .Help("From a level to the experience at which it begins. The last key is the highest of both");
    field("coinTextList", &PlayerCurrencyController::coinTextList);
    field("passportText", &PlayerCurrencyController::passportText);
}

namespace {

constexpr int StartPassports = 3;
constexpr std::string_view PassportKey = "PassportOfSkirmish";

// The fraction is cut off. A curve may hold more than an int does.
int Truncated(float experience) { return experience > 0 ? Counted(static_cast<int64_t>(std::min(experience, 1e10f))) : 0; }

}  // namespace

void PlayerCurrencyController::OnCreate() {
    // A newcomer that finds another instance is about to be destroyed, so it must not listen.
    if (BecomeInstance(*this)) UIDataSaver::OnPlayerCurrencyLoaded->Add(this, [this] { DataSaver_OnPlayerDataLoaded(); });
}

void PlayerCurrencyController::OnStart() {
    if (!hasRecord_ && HostedAuth::CurrentUser()) {
        // For a signed-in player whose record has not come; one that came before OnStart is kept.
        // Where playerMaxPassport is 2, the 3 becomes 2.
        PlayerPassportCount = Counted(StartPassports, playerMaxPassport);
        PlayerCoinCount = PlayerExperienceCount = PlayerCurrentLevel = 0;
        ClaimedRewards.clear();
    }
    // NextLevelExp is 0 until this runs. Left so, the first frame would take 0 experience as
    // enough for a level.
    UpdateLevel();
    RefreshCurrencyUI();
}

void PlayerCurrencyController::OnFrame() {
#ifndef NDEBUG
    if (Input::Current().WasPressed(Key::E)) IncreaseExperienceCount(55);  // for trying things out
#endif
    // One gain may be worth several levels.
    const int level = PlayerCurrentLevel;
    CheckForLevelUp();
    // IncreaseExperienceCount tells of the gain itself; this tells of a level that is reached in a
    // later frame.
    if (PlayerCurrentLevel != level) OnExpChanged();
}

// The record

void PlayerCurrencyController::DataSaver_OnPlayerDataLoaded() {
    const std::optional<PlayerCurrencyInfoData>& record = *UIDataSaver::currentPlayerCurrencyInfoData;
    if (!record) return;
    Log::Detail("Saving currency stats");
    SetPlayerPassportCount(record->PlayerPassportCount);
    SetPlayerCoinCount(record->PlayerCoinCount);
    PlayerCurrentLevel = Counted(record->PlayerCurrentLevel);
    ClaimedRewards = record->ClaimedRewards;
    // The bounds follow from the level set above, and must be right before SetExperienceCount
    // calls the listeners.
    UpdateLevel();
    SetExperienceCount(record->PlayerExperienceCount);  // last, so that its listeners see all of the record
    Log::Detail("saved currency stats");
    hasRecord_ = true;
    // The mark is still there if no EndSkirmish followed BeginSkirmish. The passport is added only
    // now because setting the count from the record would overwrite it, and at the maximum it adds
    // nothing.
    if (Waiting(PassportKey) > 0) {
        IncreasePassportCount(1);
        EndSkirmish();
    }
    AddMatchReward();
}

void PlayerCurrencyController::LeaveMatchReward(int coins, int experience) {
    const auto add = [](std::string_view key, int amount) {
        // Adds to what still waits: matches that leave 30 and 50 coins before the next menu make
        // 80. The sum is taken in 64 bits, so it cannot wrap before Counted limits it.
        Preferences::SetInt(UIDataSaver::KeyInProfile(key), Counted(int64_t{Waiting(key)} + amount));
    };
    add(MatchRewardKey, coins);
    add(MatchExperienceKey, experience);
    EndSkirmish();
}

int PlayerCurrencyController::Waiting(std::string_view key) { return Preferences::GetInt(UIDataSaver::KeyInProfile(key)); }
int PlayerCurrencyController::WaitingCoins() { return Waiting(MatchRewardKey); }

void PlayerCurrencyController::BeginSkirmish() {
    DecreasePassportCount(1);
    Preferences::SetInt(UIDataSaver::KeyInProfile(PassportKey), 1);
}

void PlayerCurrencyController::EndSkirmish() { Preferences::Remove(UIDataSaver::KeyInProfile(PassportKey)); }

// A second record may come before the first was stored. It lacks the reward too, but brings no second advertisement.
void PlayerCurrencyController::AddMatchReward() {
    const int coins = WaitingCoins(), experience = Waiting(MatchExperienceKey);
    // The exchange stores the new state and yields the former one. The first record with 50 coins
    // waiting gets false and may show the advertisement, a second gets true. The coins are added
    // both times, as the record has just reset the count.
    const bool wasAddedBefore = std::exchange(hasUnsavedReward_, coins > 0 || experience > 0);
    if (!hasUnsavedReward_) return;
    IncreasePlayerCoinCount(coins);
    IncreaseExperienceCount(experience);
    if (auto* ads = GetStage().FindFirst<IInterstitialAds>(); ads && !wasAddedBefore) ads->ShowInterstitialAd();
}

std::function<void()> PlayerCurrencyController::RewardReceipt() {
    if (!hasUnsavedReward_) return [] {};
    std::vector<std::string> keys;
    // The names are built now, not when the store answers: by then another user may be signed in,
    // and KeyInProfile would name the wrong profile's reward.
    for (const std::string_view key : {MatchRewardKey, MatchExperienceKey}) keys.push_back(UIDataSaver::KeyInProfile(key));
    return [self = Ref(*this), keys] {
        for (const std::string& key : keys) Preferences::Remove(key);
        if (self) self->hasUnsavedReward_ = false;
    };
}

// Coins and passports

void PlayerCurrencyController::IncreasePlayerCoinCount(int value) {
    SetPlayerCoinCount(Counted(int64_t{PlayerCoinCount} + value));
}
void PlayerCurrencyController::DecreasePlayerCoinCount(int value) {
    SetPlayerCoinCount(Counted(int64_t{PlayerCoinCount} - value));
}

void PlayerCurrencyController::SetPlayerCoinCount(int value) {
    PlayerCoinCount = Counted(value);
    UpdateCoinText(PlayerCoinCount);
}

void PlayerCurrencyController::IncreasePassportCount(int amount) {
    // With 2 passports, a maximum of 3 and an amount of 5, the count becomes 3.
    PlayerPassportCount = Counted(int64_t{PlayerPassportCount} + amount, playerMaxPassport);
    RefreshCurrencyUI();
}

void PlayerCurrencyController::DecreasePassportCount(int amount) {
    SetPlayerPassportCount(Counted(int64_t{PlayerPassportCount} - amount));
}

void PlayerCurrencyController::SetPlayerPassportCount(int value) {
    PlayerPassportCount = Counted(value, playerMaxPassport);
    UpdatePassportText(PlayerPassportCount);
}

void PlayerCurrencyController::UpdateCoinText(int coins) {
    for (const Ref<ui::Label>& label : coinTextList) ShowText(label, std::to_string(coins));
}

void PlayerCurrencyController::UpdatePassportText(int passports) { ShowText(passportText, fmt::format("{}/3", passports)); }

void PlayerCurrencyController::RefreshCurrencyUI() {
    UpdateCoinText(PlayerCoinCount);
    UpdatePassportText(PlayerPassportCount);
}

// Experience

// A scene that lacks the curve must not cost a player the stored experience.
int PlayerCurrencyController::ExperienceCap() const {
    return experienceCurve.Keys().empty() ? INT_MAX : Truncated(experienceCurve.Keys().back().Value);
}

void PlayerCurrencyController::IncreaseExperienceCount(int amount) {
    PlayerExperienceCount = Counted(int64_t{PlayerExperienceCount} + amount, ExperienceCap());
    // Takes the first level at once, before the listeners are called; OnFrame takes the others.
    CheckForLevelUp();
    OnExpChanged();
}

void PlayerCurrencyController::SetExperienceCount(int amount) {
    PlayerExperienceCount = Counted(amount, ExperienceCap());
    OnExpChanged();
}

void PlayerCurrencyController::CheckForLevelUp() {
    const std::vector<CurveKey>& keys = experienceCurve.Keys();
    // The Time of the last key is the highest level. With keys 0 to 0, 1 to 100 and 2 to 250, a
    // new player who gains 300 is capped at 250. He reaches level 1 here, level 2 in the next
    // frame as 250 meets NextLevelExp, and then stops, since 2 is not above 2.
    const bool hasNextLevel = !keys.empty() && keys.back().Time > static_cast<float>(PlayerCurrentLevel);
    if (!hasNextLevel || PlayerExperienceCount < NextLevelExp) return;
    ++PlayerCurrentLevel;
    UpdateLevel();
}

void PlayerCurrencyController::UpdateLevel() {
    const auto level = static_cast<float>(PlayerCurrentLevel);
    // Both ends are cut to whole numbers in the same way as the cap, so the last level can be
    // reached with exactly the capped experience.
    PreviousLevelExp = Truncated(experienceCurve.Evaluate(level));
    NextLevelExp = Truncated(experienceCurve.Evaluate(level + 1));
}

}  // namespace game
