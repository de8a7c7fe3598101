#pragma once

#include "game/accounts/JsonRecord.h"
#include "game/accounts/LoginManager.h"
#include "game/menu/loadout/LoadoutEquipmentOverlay.h"
#include "game/profile/PassportTimer.h"
#include "game/profile/PlayerInfoController.h"
#include "game/profile/UIDataSaver.h"
#include "tests/game/accounts/FrontEnd.h"

namespace game {

inline const Date Today = *ParseDate("2031-05-06T07:08:09.25+02:00");
inline constexpr std::string_view CurrencyFile = "Saves/player-data.json";

// A run in the scene "MainMenuScene". With a server the profile lies in its database; without one it lies in files, and the
// test signs in by hand.
struct Menu : GameRun {
    explicit Menu(const std::string& folder = {}, const ServicesServer* server = nullptr) : GameRun(folder), IsInCloud(server) {
        if (server) Use(*server);
        else HostedServices::SetFault(ServiceCall::LoadAd, ServiceFault{TaskState::Cancelled});
        Stage.Time.SetDate(Today);
        Open();
    }

    void Open() {
        Stage.LoadScene("Scenes/MainMenuScene");
        The<LoginManager>().SetEnabled(IsInCloud);
        The<UIDataSaver>().useCloudSave = IsInCloud;
    }
    void Leave() {
        Stage.UnloadAllScenesNow();
        Frames(5);
    }
    void SignIn(std::string user = "ann") {
        The<LoginManager>().userID = std::move(user);
        The<LoginManager>().OnSkyvaultAuthSuccess();
    }
    PlayerCurrencyController& Currency() const { return The<PlayerCurrencyController>(); }

    bool IsInCloud;
};

template <typename Record>
Record Parsed(const std::optional<std::string>& text) {
    std::string why;
    return ReadRecord<Record>(text.value(), why).value();
}

}  // namespace game
