#include "game/match/MPTeamManager.h"

#include "engine/base/Random.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/Gameplay.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerSpawner.h"
#include "game/match/MPPlayerStats.h"

namespace game {

RECORD(MPTeam) {
    field("Name", &MPTeam::Name);
    field("Grouping", &MPTeam::Grouping).Help("Of the spawn points at which it appears; -1: any");
    field("ObjectiveGrouping", &MPTeam::ObjectiveGrouping).Help("Of what it has to capture or to defend; -1: any");
    field("Color", &MPTeam::Color);
    field("CharacterTemplate", &MPTeam::CharacterTemplate).Help("None: that of the spawner");
    field("ModelIndex", &MPTeam::ModelIndex).Help("-1: each player has the one that he chose");
}
COMPONENT(MPTeamManager) {
    field("Teams", &MPTeamManager::Teams).Help("From number 1 on");
    field("firstTeam", &MPTeamManager::firstTeam).Range(0, 100).Help("Of the first player; 0: by lot");
}
COMPONENT(MPDMTeamManager) { field.Base<MPTeamManager>(); }

MPTeamManager* MPTeamManager::Instance() { return Stage::Current().FindFirst<MPTeamManager>(); }

int MPTeamManager::TeamCount() {
    const MPTeamManager* manager = Instance();
    return manager ? static_cast<int>(manager->Teams.size()) : 0;
}

const MPTeam* MPTeamManager::Find(int teamNumber) {
    return teamNumber >= 0 && teamNumber < TeamCount() ? &Instance()->Teams[teamNumber] : nullptr;
}

int MPTeamManager::TeamOnSide(int side) { return side > 0 && MPMaster::AreSidesChanged() ? TeamCount() - side : side; }

int MPTeamManager::GetTeamGrouping(int teamNumber) {
    const MPTeam* team = Find(TeamOnSide(teamNumber));
    return team ? team->Grouping : -1;
}

int MPTeamManager::GetObjectiveGrouping(int teamNumber) {
    const MPTeam* team = Find(teamNumber);
    return team ? team->ObjectiveGrouping : -1;
}

int MPTeamManager::GetTeamModelIndex(int teamNumber) {
    const MPTeam* team = teamNumber < 1 ? nullptr : Find(teamNumber);
    return team ? team->ModelIndex : 0;
}

SceneObject* MPTeamManager::GetTeamCharacter(int teamNumber) {
    const MPTeam* team = Find(teamNumber);
    if (team && team->CharacterTemplate) return team->CharacterTemplate.Get();
    const MPPlayerSpawner* spawner = MPPlayerSpawner::Instance();
    return spawner ? spawner->defaultCharacter.Get() : nullptr;
}

std::string MPTeamManager::GetTeamName(int teamNumber) {
    const MPTeam* team = Find(teamNumber);
    return team ? team->Name : "";
}

std::string MPTeamManager::GetTeamNameInCapitals(int teamNumber) {
    std::string name = GetTeamName(teamNumber);
    for (char& letter : name) letter = static_cast<char>(std::toupper(static_cast<unsigned char>(letter)));
    return name;
}

Color MPTeamManager::GetTeamColor(int teamNumber) {
    const MPTeam* team = Find(teamNumber);
    return team ? team->Color : Color{1, 1, 1, 1};
}

int MPTeamManager::GetTeamSize(int teamNumber) {
    return static_cast<int>(
        std::ranges::count_if(MPPlayer::Players(), [&](const MPPlayer* each) { return each->TeamNumber() == teamNumber; }));
}

int MPTeamManager::GetSmallestTeam() const {
    const int count = static_cast<int>(Teams.size());
    if (count < 2) return 0;
    if (MPPlayer::Players().empty()) {
        const int first = firstTeam == 0 && !RoomClient::IsConnected() ? loneTeam : firstTeam;
        return first > 0 && first < count ? first : SharedRandom().NextInt(1, count);
    }
    int smallest = 1;
    for (int team = 2; team < count; ++team) {
        if (GetTeamSize(team) <= GetTeamSize(smallest)) smallest = team;
    }
    return smallest;
}

// Each peer begins a round by its own clock, so all of them deal in the same way.
void MPTeamManager::BeginRound() {
    std::vector<MPPlayer*> players = MPPlayer::Players();
    std::ranges::sort(players, {}, &MPPlayer::ID);
    const int count = static_cast<int>(Teams.size());
    bool deals = false;
    for (int team = 1; team < count && players.size() > 1; ++team) deals |= GetTeamSize(team) == 0;
    int next = 0;
    for (MPPlayer* player : players) {
        if (deals) player->SetTeamNumber(next = next % (count - 1) + 1);
        player->SetGrouping(GetTeamGrouping(player->TeamNumber()));
    }
    const MPLocalPlayer* self = MPLocalPlayer::Instance();
    if (deals && self) MPDebug::Log("The teams are dealt anew. Your team is: " + GetTeamNameInCapitals(self->TeamNumber()));
}

void MPTeamManager::Refresh() {
    if (MPTeamManager* teams = Instance()) teams->RefreshTeams();
}

void MPTeamManager::OnCreate() {
    Teams.insert(Teams.begin(), {.Name = "NoTeam", .Grouping = 0, .ObjectiveGrouping = 0, .Color = {1, 1, 1, 1}});
}

void MPDMTeamManager::OnCreate() {
    MPTeamManager::OnCreate();
    const auto reset = [this] {  // the players begin at 0 again, too
        for (MPTeam& team : Teams) team.ExtraScore = 0;
        RefreshTeams();
    };
    EventBus::Listen(*this, "OnResetGame", reset);
    EventBus::Listen(*this, "OnPlayerLeftRoom", [this](RoomPlayer*, SceneObject* character) {
        const MPPlayer* player = MPPlayer::Get(character);
        const auto* stats = player ? dynamic_cast<const MPDMPlayerStats*>(player->Stats()) : nullptr;
        if (stats) AddExtraScore(player->TeamNumber(), stats->Score());  // they stay with the team
    });
    GetStage().OnSceneLoaded.Add(this, [reset](const Scene&) { reset(); });  // it may have come with the mode, and live on
}

void MPDMTeamManager::AddExtraScore(int teamNumber, int32_t score) {
    if (Find(teamNumber)) Teams[teamNumber].ExtraScore += score;
}

void MPDMTeamManager::RefreshTeams() {
    for (MPTeam& team : Teams) team.Score = team.ExtraScore;
    for (const MPPlayer* player : MPPlayer::Players()) {
        const auto* stats = dynamic_cast<const MPDMPlayerStats*>(player->Stats());
        if (stats && Find(player->TeamNumber())) Teams[player->TeamNumber()].Score += stats->Score();
    }
}

}  // namespace game
