#pragma once

#include "engine/scene/Assets.h"

#include <vector>

namespace engine {

// Which room service to use, and as which game. The scenes of a game name one asset.
struct RoomServiceSettings : SettingsAsset {
    static constexpr int UsualPort = 5240;

    std::string address = "127.0.0.1";
    int port = UsualPort;
    std::string key;            // that the service proves itself by; one on this machine needs none
    std::string applicationId;  // only players of the same game meet, and only in the same version
    std::string chatId;         // the same for the chat
    std::string version = "1";
    std::vector<Ref<SceneObject>> templates;  // that players can create for the whole room
};

}  // namespace engine
