#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"
#include "game/profile/ProfileRecords.h"

namespace game {

class ILoadout;
class LoginManager;
class PassportTimer;
class PlayerCurrencyController;
class PlayerInfoController;

// Below the data folder.
namespace PathEnum {
constexpr std::string_view playerCurrencyDataPath = "/Saves/player-data.json";
constexpr std::string_view playerStatsDataPath = "/Saves/player-stats-data.json";
constexpr std::string_view playerEquipmentDataPath = "/Saves/player-equipment-data.json";
}  // namespace PathEnum

// Loads the profile after each hosted sign-in, and saves what has changed within a second, and at the latest when the menu is
// left. A record is saved only after this component has loaded it, or found none, for the user who is signed in: until then the
// holders have only their start values.
class UIDataSaver : public Component {
public:
    // The records as they were last loaded, each with the event that follows. They outlive the scene. That of the equipment is
    // also brought up to date when it is saved.
    static inline PerPeer<std::optional<PlayerCurrencyInfoData>> currentPlayerCurrencyInfoData;
    static inline PerPeer<std::optional<PlayerStatsInfoData>> currentPlayerStatsInfoData;
    static inline PerPeer<std::optional<PlayerEquipmentInfoData>> currentPlayerEquipmentInfoData;
    static inline PerPeer<Event<>> OnPlayerCurrencyLoaded, OnPlayerStatsLoaded, OnPlayerEquipmentLoaded;
    static inline PerPeer<Event<>> OnSaved;  // after each look for changes: whoever keeps things elsewhere saves them now

    // A preference that belongs to the profile whose records these are. Profiles in the database share the machine's
    // preferences; what was left there while nobody was signed in goes to the next who is.
    static std::string KeyInProfile(std::string_view key);

    bool useCloudSave = false;
    Ref<PlayerCurrencyController> playerCurrencyController;
    Ref<PassportTimer> passportTimer;
    Ref<PlayerInfoController> playerStatsController;
    Ref<ILoadout> loadoutOverlay;
    Ref<LoginManager> loginManager;

    void LoadPlayerCurrencyData();
    void LoadPlayerStatsData();
    void LoadPlayerEquipmentData();
    void SavePlayerCurrencyData();
    void SavePlayerStatsData();
    void SavePlayerEquipmentData();

    void OnCreate() override;
    void OnStart() override { StartRoutine(SaveChanges()); }
    void OnDestroy() override { SaveAll(); }

private:
    // Where one record lies, what the log says of it, and how far it has come.
    struct Shelf {
        std::string_view Path, Child;
        std::string_view Loaded, NotLoaded, Saved, NotSaved;
        std::string LoadedFor;  // a user's id
        std::string Kept;       // the gist of the record as it was last loaded or stored
        std::string Tried;      // the gist that was last handed to the store, which may have failed
        RoutineHandle Reading;
    };
    template <typename Record>
    using Publish = std::function<void(Record)>;

    template <typename Record>
    void Load(Shelf& shelf, Record fresh, Publish<Record> publish);
    template <typename Record>
    Routine LoadDataEnum(Shelf& shelf, Record fresh, Publish<Record> publish);
    template <typename Record>
    void Save(
        Shelf& shelf, const Record& record, std::function<void()> onStored = [] {});
    bool MaySave(const Shelf& shelf) const;
    // What a record says besides when it was written.
    std::string GistOf(PlayerCurrencyInfoData record) const;
    std::string GistOf(PlayerStatsInfoData record) const;
    std::string GistOf(const PlayerEquipmentInfoData& record) const;
    Routine SaveChanges();
    void SaveRecords();
    void SaveAll();

    Shelf currency_{.Path = PathEnum::playerCurrencyDataPath,
                    .Child = "Currency",
                    .Loaded = "Player currency info loaded",
                    .NotLoaded = "Could not load Player currency file!",
                    .Saved = "Player info saved",
                    .NotSaved = "Could not save Player currency info file!"};
    Shelf stats_{.Path = PathEnum::playerStatsDataPath,
                 .Child = "Stats",
                 .Loaded = "PlayerStats info loaded",
                 .NotLoaded = "Could not load PlayerStats file!",
                 .Saved = "PlayerStats info saved",
                 .NotSaved = "Could not save PlayerStats file!"};
    Shelf equipment_{.Path = PathEnum::playerEquipmentDataPath,
                     .Child = "Equipment",
                     .Loaded = "Player equipment info loaded",
                     .NotLoaded = "Could not load Player equipment file!",
                     .Saved = "Player equipment info saved",
                     .NotSaved = "Could not save Player equipment info file!"};
};

}  // namespace game
