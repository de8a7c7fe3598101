#pragma once

#include "engine/net/ServerAddress.h"
#include "engine/scene/Assets.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace game {

// content/World/MasterServer.asset: what players and their master server must have alike. None of it is a secret.
struct MasterServerSettings : SettingsAsset {
    static constexpr int UsualPort = 25500;

    std::string connectionKey;               // without it the master server doesn't listen
    std::string passwordSalt;                // of what travels instead of a password
    std::vector<std::string> mailProviders;  // "gmail."; other addresses can't sign up. None: all can

    static const MasterServerSettings& Current();
};

}  // namespace game
