// How a player's game finds the master server of match-making.
#include "engine/base/Commands.h"
#include "engine/base/RunPart.h"
#include "game/matchmaking/NetworkingConnectionManager.h"

namespace game {

namespace {

class MatchOptions : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan&) override {
        NetworkingConnectionManager::Wishes& wanted = *NetworkingConnectionManager::Wanted;
        wanted.GamePort = options.MaybeNumber("--game-port", 1, UINT16_MAX);
        if (!options.Has("--match-master")) return;
        const std::string typed = options.Text("--match-master", "");
        wanted.Master = MatchMaster::Parse(typed);
        if (!wanted.Master) {
            throw UsageError("--match-master takes what ./run master says when it starts. " +
                             ServerAddress::WhatIsWrong(typed));
        }
    }
};

}  // namespace

RUN_PART(MatchOptions, 73,
         "  --match-master ADDRESS  who finds games for players, as ./run master says when it starts; else this machine does\n"
         "  --game-port 16959   of the games that players host, the same for all who meet\n");

}  // namespace game
