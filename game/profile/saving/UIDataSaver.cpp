/*
 * Carries three records, currency, statistics and equipment, between the game and either local
 * files or the services' database. A login loads each into a shared current record and raises its
 * event, whose listeners take the values over. Saving gathers the values again and compares their
 * gist, the record as text without what changes by mere passing of time, with the one last stored,
 * so that frequent calls write only real changes. A record must have been loaded for the present
 * user before it may be saved.
 */
#include "game/profile/UIDataSaver.h"

#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/storage/Preferences.h"
#include "engine/storage/SavedFiles.h"
#include "game/accounts/LoginManager.h"
#include "game/profile/ILoadout.h"
#include "game/profile/PassportTimer.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/profile/PlayerInfoController.h"
#include "game/profile/saving/JsonDataService.h"

namespace game {

COMPONENT(UIDataSaver) {
    field("useCloudSave", &UIDataSaver::useCloudSave).Help("The profile lies in the services' database, not in files");
    field("playerCurrencyController", &UIDataSaver::playerCurrencyController);
    field("passportTimer", &UIDataSaver::passportTimer);
    field("playerStatsController", &UIDataSaver::playerStatsController);
    field("loadoutOverlay", &UIDataSaver::loadoutOverlay);
    field("loginManager", &UIDataSaver::loginManager);
}

namespace {

// Set by each Load, so keys asked for before the first one are plain.
PerPeer<std::string> userOfProfile;  // empty for the one that lies in files

std::string LocationOf(std::string_view user, std::string_view child) { return fmt::format("users/{}/{}", user, child); }

}  // namespace

// For a user "u1" the key "MatchStatistics" becomes "MatchStatistics of u1". Asking has a side
// effect: if that user has no value of his own yet, one under the plain key moves to him, and
// later users don't find it.
std::string UIDataSaver::KeyInProfile(std::string_view key) {
    if (userOfProfile->empty()) return std::string(key);
    std::string own = fmt::format("{} of {}", key, *userOfProfile);
    if (!Preferences::Has(own)) Preferences::Rename(key, own);
    return own;
}

void UIDataSaver::OnCreate() {
    loginManager->OnSkyvaultAuthSuccess.Add(this, [this] {
        LoadPlayerEquipmentData();
        LoadPlayerCurrencyData();
        LoadPlayerStatsData();
    });
    Application::Current().OnQuit.Add(this, [this] { SaveAll(); });
    Application::Current().OnPause.Add(this, [this](bool isPaused) {
        if (isPaused) SaveAll();
    });
}

// Loading

// `fresh` is the record of a player who has none yet.
template <typename Record>
void UIDataSaver::Load(Shelf& shelf, Record fresh, Publish<Record> publish) {
    // A read that still runs for an earlier login must not publish its answer over the record that
    // is asked for now.
    shelf.Reading.Stop();
    *userOfProfile = useCloudSave ? loginManager->userID : "";
    if (useCloudSave) {
        // Without a user nothing is read or published, and LoadedFor keeps its old value, which
        // MaySave then refuses.
        if (!loginManager->userID.empty())
            shelf.Reading = StartRoutine(LoadDataEnum(shelf, std::move(fresh), std::move(publish)));
        return;
    }
    // This has to be asked before LoadData, which moves a senseless file aside. Afterwards a
    // damaged record would look like a new player's and give no warning.
    const bool isNew = !JsonDataService::Exists(shelf.Path);
    const std::optional<Record> record = JsonDataService::LoadData<Record>(shelf.Path);
    if (record) Log::Detail("{}", shelf.Loaded);
    else if (isNew) Log::Detail("{}", shelf.NotLoaded);
    else Log::Warning("{}", shelf.NotLoaded);
    shelf.LoadedFor = loginManager->userID;
    // An empty gist matches no record, so a fresh one is written at the first save that is
    // allowed.
    shelf.Kept = record ? GistOf(*record) : "";
    publish(record.value_or(std::move(fresh)));
}

template <typename Record>
Routine UIDataSaver::LoadDataEnum(Shelf& shelf, Record fresh, Publish<Record> publish) {
    SavedFiles::Claim();  // two games of one folder are one user
    // The user is copied because the login may change during the wait. LoadedFor must name the one
    // whose record was read.
    const std::string user = loginManager->userID;
    const Task<std::optional<std::string>> read = ProfileDatabase::Read(LocationOf(user, shelf.Child));
    co_await Until([&] { return read.IsDone(); });

    std::string why = read.IsCancelled() ? "the read was cancelled" : read.Error();
    std::optional<Record> record;
    if (read.IsCompleted()) {
        Log::Detail("Load data process complete");
        Log::Detail("{}", read.Result() ? "server data found" : "server data not found");
        // No data on the server means a new player, who gets the fresh record. Data that cannot be
        // parsed leaves the record empty, so the code below neither publishes nor marks the shelf
        // as loaded, and defaults don't overwrite what is stored.
        record = read.Result() ? ReadRecord<Record>(*read.Result(), why) : fresh;
    }
    if (!record) co_return Log::Error("The record {} cannot be loaded, and stays as it is stored: {}", shelf.Child, why);
    shelf.LoadedFor = user;
    shelf.Kept = GistOf(*record);
    publish(std::move(*record));
}

void UIDataSaver::LoadPlayerCurrencyData() {
    const PlayerCurrencyInfoData fresh{.PlayerPassportCount = playerCurrencyController->playerMaxPassport,
                                       .passportSaveTime = GetStage().Time.DateNow(),
                                       .lastRecordedTimer = passportTimer->Period()};
    Load<PlayerCurrencyInfoData>(currency_, fresh, [this](PlayerCurrencyInfoData record) {
        *currentPlayerCurrencyInfoData = std::move(record);
        // Listeners take the record over first. Only then can the controller tell whether it holds
        // a reward that the stored record lacks, and the save below gather the right numbers.
        OnPlayerCurrencyLoaded->Raise();
        if (playerCurrencyController->HasUnsavedReward()) SavePlayerCurrencyData();
    });
}

void UIDataSaver::LoadPlayerStatsData() {
    Load<PlayerStatsInfoData>(stats_, {{.Rank = 1}, GetStage().Time.DateNow()}, [this](PlayerStatsInfoData record) {
        *currentPlayerStatsInfoData = record;
        // PlayerInfoController adds the deeds that wait in the preferences during this event, so
        // the question below must come after it.
        OnPlayerStatsLoaded->Raise();
        if (playerStatsController->HasUnsavedDeeds()) SavePlayerStatsData();
    });
}

void UIDataSaver::LoadPlayerEquipmentData() {
    const std::vector<EquipmentSaveInfo> nothing;
    const PlayerEquipmentInfoData fresh{std::vector<std::string>(), nothing, nothing, nothing};
    Load<PlayerEquipmentInfoData>(equipment_, fresh, [](PlayerEquipmentInfoData record) {
        *currentPlayerEquipmentInfoData = std::move(record);
        OnPlayerEquipmentLoaded->Raise();
    });
}

// Saving

bool UIDataSaver::MaySave(const Shelf& shelf) const {
    // Guards against writing one user's values over another's, or defaults over a record that was
    // never loaded.
    return !shelf.LoadedFor.empty() && shelf.LoadedFor == loginManager->userID;
}

// The timer runs on while the game is closed, so it says when the next passport is due. A full hand waits for none.
std::string UIDataSaver::GistOf(PlayerCurrencyInfoData record) const {
    const bool isFull = record.PlayerPassportCount >= playerCurrencyController->playerMaxPassport;
    const TimeSpan due = (record.passportSaveTime + record.lastRecordedTimer).Since1970;
    // Saved at 12:00:10 with 5:00 left, or at 12:01:10 with 4:00 left, the passport is due at
    // 12:05:10. Both give 12:05, so a timer that merely runs causes no write. Cutting off the
    // seconds also hides small differences between clock and timer.
    record.passportSaveTime = {isFull ? TimeSpan() : std::chrono::floor<std::chrono::minutes>(due)};
    record.lastRecordedTimer = {};
    return WriteRecord(record);
}

std::string UIDataSaver::GistOf(PlayerStatsInfoData record) const {
    // The time of saving differs at each call and would make every record look changed.
    record.SaveTime = {};
    return WriteRecord(record);
}

std::string UIDataSaver::GistOf(const PlayerEquipmentInfoData& record) const { return WriteRecord(record); }

// `onStored` may be called when this component has gone.
template <typename Record>
void UIDataSaver::Save(Shelf& shelf, const Record& record, std::function<void()> onStored) {
    const std::string gist = GistOf(record);
    // Kept is what storage holds, Tried what was last attempted. The exchange notes the attempt
    // before its outcome is known, so the calls of the following seconds neither repeat a failed
    // write nor start a second one while the first is under way. SaveAll clears Tried to allow
    // another.
    if (gist == shelf.Kept || gist == std::exchange(shelf.Tried, gist)) return;
    if (useCloudSave) {
        if (SavedFiles::IsGuest()) return;
        const std::string text = WriteRecord(record, Json::Layout::Indented);
        // The answer may come after this component is gone. So the name is copied for the warning,
        // and the shelf is touched only while the component lives.
        ProfileDatabase::Write(LocationOf(shelf.LoadedFor, shelf.Child), text)
            .Then([self = Ref(*this), &shelf, gist, onStored, child = shelf.Child](const auto& write) {
                if (!write.IsCompleted()) return Log::Warning("The record {} was not saved. {}", child, write.Error());
                if (self) shelf.Kept = gist;
                onStored();
            });
    } else if (JsonDataService::SaveData(shelf.Path, record)) {
        Log::Detail("{}", shelf.Saved);
        shelf.Kept = gist;
        onStored();
    } else {
        Log::Warning("{}", shelf.NotSaved);
    }
}

void UIDataSaver::SavePlayerCurrencyData() {
    if (!MaySave(currency_) || !playerCurrencyController->HasRecord()) return;
    PlayerCurrencyController& holder = *playerCurrencyController;
    const PlayerCurrencyInfoData record{.PlayerPassportCount = holder.PlayerPassportCount,
                                        .PlayerCoinCount = holder.PlayerCoinCount,
                                        .PlayerExperienceCount = holder.PlayerExperienceCount,
                                        .PlayerCurrentLevel = holder.PlayerCurrentLevel,
                                        .ClaimedRewards = holder.ClaimedRewards,
                                        .passportSaveTime = GetStage().Time.DateNow(),
                                        .lastRecordedTimer = passportTimer->PassportCountTimer};
    // The receipt runs only once the record is stored, so a failed write does not confirm the
    // reward.
    Save(currency_, record, holder.RewardReceipt());
}

void UIDataSaver::SavePlayerStatsData() {
    if (!MaySave(stats_) || !playerStatsController->HasRecord()) return;
    Save(stats_, PlayerStatsInfoData{*playerStatsController, GetStage().Time.DateNow()}, playerStatsController->DeedsReceipt());
}

void UIDataSaver::SavePlayerEquipmentData() {
    if (!loadoutOverlay) return;
    const ILoadout& loadout = *loadoutOverlay;
    const PlayerEquipmentInfoData record{loadout.EquipmentsToSave(), loadout.PrimaryWeaponSaveInfo(),
                                         loadout.SecondaryWeaponSaveInfo(), loadout.ItemSaveInfo()};
    *currentPlayerEquipmentInfoData = record;  // the street asks who walks there, also when nothing can be stored
    // Until a record has been loaded for this user, the loadout is published but not stored.
    if (MaySave(equipment_)) Save(equipment_, record);
}

// A game that is killed saves nothing more.
Routine UIDataSaver::SaveChanges() {
    constexpr int SecondsToNextTry = 10;
    for (int second = 1;; ++second) {
        co_await Seconds(1);
        // Seconds 1 to 9 write only new changes, and second 10 also repeats what failed.
        second % SecondsToNextTry == 0 ? SaveAll() : SaveRecords();
    }
}

// Also what could not be stored before.
void UIDataSaver::SaveAll() {
    for (Shelf* shelf : {&currency_, &stats_, &equipment_}) shelf->Tried.clear();
    SaveRecords();
}

void UIDataSaver::SaveRecords() {
    SavePlayerCurrencyData();
    SavePlayerStatsData();
    SavePlayerEquipmentData();
    // Raised after each round, even if nothing was written or a cloud write is still under way.
    OnSaved->Raise();
}

}  // namespace game
