#pragma once

#include "engine/net/NetworkComponent.h"
#include "engine/ui/Elements.h"
#include "game/Game.h"

namespace game {

// A player's card in the lobby. The host alone changes it.
class LobbyPlayerController final : public NetworkComponent {
public:
    SyncVar<std::string> playerName;
    SyncVar<bool> isReady;
    Ref<ui::Image> readyImage, notReadyImage;  // one of them shows. The lobby's screen sets them

    // On the server only; elsewhere they do nothing.
    void SetupPlayerInfo(const std::string& name);
    void ToggleReady();

    void ShowReady() const;
};

}  // namespace game
