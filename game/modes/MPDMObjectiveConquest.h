#pragma once

#include "game/modes/MPDMObjectiveBase.h"

#include <span>

namespace game {

// Who leads in a zone, by the heads of each team.
struct ZoneLead {
    int Team = -1;  // that leads; -1: nobody is there, or none has more than all others
    int Heads = 0;  // more than the strongest other team has
    bool IsTied = false;
};
ZoneLead LeadIn(std::span<const int> headsOfTeams);

// A pole with a flag. Whoever has more players around it than any other team raises the flag, and owns the pole once it is at
// the top. For that its team scores again and again. Others have to lower the flag first.
class MPDMObjectiveConquest final : public MPDMObjectiveBase {
public:
    Ref<SceneObject> targetRaised, targetFallen;  // their heights are the top and the bottom
    float scoreUpdateInterval = 3;                // s, of players who capture and of the team that owns it
    float speedPerPlayer = 1;                     // m/s, for each head by which a team leads
    int teamScoreAmount = 100;

    MPDMObjectiveConquest() { gameType = "Conquest"; }

    enum class State : uint8_t { Captured, Neutral, Falling };
    float FlagHeight() const { return pole_.Height; }  // in the world

    // From the master client.
    void UpdatePlayerScoreRPC(int32_t playerId, int32_t score, const RoomMessage& message);
    void UpdateTeamScoreRPC(int32_t team, const RoomMessage& message);

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnFrame() override;

private:
    struct Pole {
        State Flag = State::Neutral;
        bool IsTied = false;                            // and belongs to nobody
        float Height = 0;                               // of the flag, in the world
        double NextPlayerScore = 0, NextTeamScore = 0;  // by RoomClient::ServerTime()
    };
    void OnSetUp() override;
    void FullReset() override;
    Color ColorNow() const override;

    void Decide(float seconds);
    void Move(const ZoneLead& lead, float seconds);
    void ScorePlayers(int team, int32_t score);
    void ShowFlag(float height);

    Pole pole_;
};

}  // namespace game
