#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace game {

struct MPTeam {
    std::string Name = "new team";
    int Grouping = -1;           // of the spawn points at which it appears; -1: any
    int ObjectiveGrouping = -1;  // of what it has to capture or to defend
    engine::Color Color{0, 0, 1, 1};
    Ref<SceneObject> CharacterTemplate;  // none: that of the spawner
    int ModelIndex = -1;                 // -1: each player has the one that he chose

    // In scored modes.
    int32_t Score = 0;       // of the team and its players
    int32_t ExtraScore = 0;  // for what the team did as a whole
};

// The teams of a match, by their numbers. Number 0 is "NoTeam", for whoever has none. A scene without teams has no manager,
// and the questions then have a neutral answer.
class MPTeamManager : public Component {
public:
    std::vector<MPTeam> Teams;  // in a scene without "NoTeam", which comes when the manager is created
    int firstTeam = 0;          // of the first player; 0: by lot
    int loneTeam = 0;           // the same of a player who plays without the service

    static MPTeamManager* Instance();
    static bool Exists() { return Instance() != nullptr; }
    static int TeamCount();  // with "NoTeam"
    static const MPTeam* Find(int teamNumber);
    // A map has a side for each team, which begins there and guards what lies there. Where teams change sides, this one is
    // now on that side; and the other way round, since they change in pairs.
    static int TeamOnSide(int side);
    static int GetTeamGrouping(int teamNumber);            // on its side; -1: any
    static int GetObjectiveGrouping(int teamNumber);       // -1: any
    static int GetTeamModelIndex(int teamNumber);          // -1: as the player likes
    static SceneObject* GetTeamCharacter(int teamNumber);  // a template
    static std::string GetTeamName(int teamNumber);
    static std::string GetTeamNameInCapitals(int teamNumber);
    static Color GetTeamColor(int teamNumber);

    static int GetTeamSize(int teamNumber);
    int GetSmallestTeam() const;  // for a new player: the last of equal ones, and the first team while nobody is there
    void BeginRound();            // deals the players anew where a team has nobody left; each begins on his team's side

    static void Refresh();  // whenever what the players have achieved may have changed

    void OnCreate() override;

protected:
    virtual void RefreshTeams() {}
};

// Of a scored mode: a team has its own points and those of its players.
class MPDMTeamManager final : public MPTeamManager {
public:
    void AddExtraScore(int teamNumber, int32_t score);

    void OnCreate() override;

private:
    void RefreshTeams() override;
};

}  // namespace game
