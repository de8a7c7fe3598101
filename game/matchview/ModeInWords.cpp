#include "game/matchview/ModeInWords.h"

#include "game/match/MPMaster.h"
#include "game/match/MPTeamManager.h"

namespace game {

ModeInWords ModeInWords::Of(const MPMaster* mode) {
    switch (mode ? mode->gameType : GameType::Standard) {
        case GameType::Conquest:
            return {"flag_circle", "Hold the poles longer than the others do."};
        case GameType::Rush:
            return {"crisis_alert", "Blow up the others' tanks, or guard yours."};
        case GameType::CTF:
            return {"flag", "Bring the flag to your own camp."};
        case GameType::Standard:
            break;
    }
    const bool hasTeams = mode && mode->Owner().Get<MPTeamManager>();
    return {"sports_martial_arts",
            hasTeams ? "Win more fights than the other team does." : "Fight each other until the time is up."};
}

}  // namespace game
