/*
 * Turns the option --rooms into the room service that RoomClient uses. Without the option
 * RoomClient is left as it is. The typed address is parsed first, and one that can't be parsed
 * ends in a UsageError, so UseService only gets an address that was understood.
 */
#include "engine/base/Commands.h"
#include "engine/base/RunPart.h"
#include "engine/net/ServerAddress.h"
#include "engine/relay/RoomClient.h"
#include "engine/relay/RoomServiceSettings.h"

namespace engine {

namespace {

class RoomsPart : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan&) override {
        if (!options.Has("--rooms")) return;
        const std::string typed = options.Text("--rooms", "");
        const std::optional<ServerAddress> service = ServerAddress::Parse(typed, RoomServiceSettings::UsualPort);
        if (!service)
            throw UsageError("--rooms takes what ./run rooms says when it starts. " + ServerAddress::WhatIsWrong(typed));
        RoomClient::UseService(*service);
    }
};

}  // namespace

// After the match, which refuses it to a player who is alone.
RUN_PART(RoomsPart, 75,
         "  --rooms ADDRESS     the room service for matches and the dealing street; without it this machine runs one\n");

}  // namespace engine
