#pragma once

#include "engine/ui/Elements.h"
#include "game/Game.h"

namespace game {

// The picture on the button with which a player gets ready. Both are names of icons.
class LobbyButtonUIController final : public Component {
public:
    std::string _notReady = "radio_button_unchecked", _ready = "check_circle";
    Ref<ui::Image> _currentImage;

    void ToggleReadyImage() { _currentImage->icon = _currentImage->icon == _notReady ? _ready : _notReady; }
};

}  // namespace game
