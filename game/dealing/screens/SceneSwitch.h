#pragma once

#include "game/screens/Dialogs.h"

#include <string>

namespace game {

// The way out of the street: Escape asks whether to go on or to leave.
class SceneSwitch final : public UIPause {
public:
    std::string scene = "MainMenuScene";  // to which it leads from outside a room; in one, the RoomManager knows
    Ref<ui::Button> btn;
    Ref<ui::Panel> waiting;  // until he is in the street

    void Click();  // leaves

    void OnCreate() override;
    void OnFrame() override;
};

}  // namespace game
