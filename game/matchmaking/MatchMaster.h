#pragma once

#include "engine/net/ServerAddress.h"
#include "game/Game.h"

namespace game {

// Where players find the master server of match-making: its address, and perhaps the HTTP port of its side channel, as in
// "203.0.113.5:8888/1f0c.../8088". Without it, hosts report over encrypted connections.
struct MatchMaster {
    static constexpr int UsualPort = 8888, UsualSidePort = 8088;

    ServerAddress Server;
    int SidePort = 0;

    static std::optional<MatchMaster> Parse(std::string_view text);
    std::string Text() const;
};

}  // namespace game
