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
    SyncVar<bool> isForgotten;                 // of the host's card: the master server sends nobody else to this game
    Ref<ui::Image> readyImage, notReadyImage;  // one of them shows. The lobby's screen sets them

    // On the server only; elsewhere they do nothing.
    void SetupPlayerInfo(const std::string& name);
    void ToggleReady();

    void ShowReady() const;

    void OnFrame() override;
};

}  // namespace game
