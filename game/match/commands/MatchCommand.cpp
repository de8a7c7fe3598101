// ./run match: into a room of the chosen map and mode, past the menu.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/RunPart.h"
#include "engine/net/Friends.h"
#include "engine/play/Play.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/scene/Application.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/GameModes.h"
#include "game/match/MPConnection.h"
#include "game/match/MPSinglePlayerTest.h"
#include "game/match/MPTeamManager.h"
#include "game/match/SettingsManager.h"
#include "game/screens/PlayerText.h"

namespace game {

namespace {

PerPeer<bool> isMatch;  // this run was started by the command

int PlayMatch(std::span<const std::string> typed) {
    Options options(typed);
    options.Refuse({"--scene"}, "to match");
    std::vector<std::string> arguments{"--scene", "MatchMenu", "--real-time"};
    if (options.Flag("--alone") && !options.Has("--mode")) arguments = {"--scene", options.Text("--map", "Dock")};
    arguments.insert(arguments.end(), typed.begin(), typed.end());
    *isMatch = true;
    return Play(arguments);
}

class MatchSession : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan& plan) override {
        if (!*isMatch) return;
        endsWithMatch_ = !plan.HasWindow && !plan.IsScripted;
        isAlone_ = options.Flag("--alone");
        if (isAlone_) options.Refuse({"--name", "--rooms"}, "to a player who is alone");
        hasMode_ = options.Has("--mode");
        map_ = options.Text("--map", endsWithMatch_ || isAlone_ ? "Dock" : "");
        mode_ = options.Text("--mode", "Duel");
        team_ = options.Text("--team", "");
        if (!team_.empty() && !(isAlone_ && hasMode_)) throw UsageError("--team goes with --alone and --mode");
        name_ = options.Text("--name", "");
        model_ = options.Number("--look", 0, 0, 99);
        if (!map_.empty() && !Scenes::IndexOf(map_)) throw UsageError(fmt::format("--map: there is no map \"{}\"", map_));
        if (!name_.empty() && !IsName(name_)) throw UsageError("--name takes 1 to 32 printable characters");
    }

    void AfterLoad() override {
        if (!*isMatch) return;
        if (isAlone_ && !hasMode_) return TryMap();
        connection_ = MPConnection::Instance();
        if (!Ref(GameModes::Instance())->Has(mode_)) throw UsageError(fmt::format("--mode: there is no mode \"{}\"", mode_));
        if (!name_.empty()) {
            SettingsManager::PlayerName.Set(name_);
            EventBus::Raise("OnSetPlayerName", name_);
        }
        EventBus::Listen(*connection_, "OnMatchEnd", [this] { End(LogLevel::Information, "The match is over"); });
        if (map_.empty()) return;  // the menu asks
        EventBus::Raise("OnSelectCharacter", model_);
        EventBus::Raise("OnSelectMap", map_, map_);
        EventBus::Raise("OnSelectGameMode", mode_);
        if (!isAlone_) return connection_->TryJoinRoom();
        if (!team_.empty()) ChooseTeam();
        connection_->PlayAlone();
    }

    void AfterFrame() override {
        if (!connection_ || connection_->Trouble == trouble_) return;
        trouble_ = connection_->Trouble;
        if (trouble_.empty()) return;
        if (connection_->IsLookingForRoom()) Log::Warning("{}", trouble_);  // it tries again by itself
        else End(LogLevel::Error, trouble_);
    }

private:
    void ChooseTeam() const {
        for (int team = 1; team < MPTeamManager::TeamCount(); ++team) {
            if (MPTeamManager::GetTeamName(team) == team_) return void(MPTeamManager::Instance()->firstTeam = team);
        }
        throw UsageError(fmt::format("--team: \"{}\" has no team \"{}\"", mode_, team_));
    }

    // With all weapons, and without rounds.
    void TryMap() const {
        auto& test = Stage::Current().Create("Alone").Add<MPSinglePlayerTest>();
        test.character = Assets::LoadTemplate("Match/Character");
        test.spawnMode = MPSinglePlayerTest::SpawnMode::Template;
        test.modelIndex = model_;
        test.addAllItemsToCharacter = true;
        EventBus::Listen(test, "OnPlayerEnteredRoom", [](RoomPlayer*, SceneObject* own) {
            Stage::Current().Copy(*Ref(Assets::LoadTemplate("Match/OwnMark")), own).SetLocalPosition(Zero);
        });
    }

    // In a window the player decides what comes next.
    void End(LogLevel level, std::string_view why) {
        Log::Write(level, why);
        if (endsWithMatch_) Application::Current().Quit();
    }

    bool isAlone_ = false, hasMode_ = false;
    std::string map_, mode_, team_, name_;
    int model_ = 0;
    bool endsWithMatch_ = false;
    Ref<MPConnection> connection_;
    std::string trouble_;  // that was told
};

}  // namespace

RUN_PART(MatchSession, 70, "");

SHARED_GAME("MatchMenu", "rooms", RoomServiceSettings::UsualPort);

COMMAND(
    "match",
    "[--map Dock] [--mode Duel] [--name NAME] [--look 0] [--rooms ADDRESS] | --alone [--map Dock] [--look 0] [--mode Duel [--team Red]]",
    "Opens the menu of matches. With --map it goes on at once, to whoever else wants to play that map in that mode; --look chooses one of the characters. Unless --rooms names a room service, this machine runs one. With --alone there is only the map and a character with all weapons, or with --mode the whole match for one player",
    PlayMatch);

}  // namespace game
