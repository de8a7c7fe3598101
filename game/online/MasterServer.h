#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// Where a server is reached, and the public key that it proves itself by: "203.0.113.5:5230/1f0c..."
struct ServerAddress {
    std::string Host;
    int Port = 0;
    std::string Key;

    static std::optional<ServerAddress> Parse(std::string_view text);
    std::string Text() const;
};

// content/World/MasterServer.asset: what players and their master server must have alike. None of it is a secret.
struct MasterServerSettings : SettingsAsset {
    static constexpr int UsualPort = 25500;

    std::string connectionKey;               // without it the master server doesn't listen
    std::string passwordSalt;                // of what travels instead of a password
    std::vector<std::string> mailProviders;  // "gmail."; other addresses can't sign up

    static const MasterServerSettings& Current();
};

}  // namespace game
