#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"
#include "game/screens/Attention.h"

#include <string>

namespace engine::ui {
class Button;
class Panel;
}  // namespace engine::ui

namespace game {

// The way out of the street: Escape asks whether to go on or to leave.
class SceneSwitch final : public Component {
public:
    std::string scene = "MainMenuScene";  // to which it leads from outside a room; in one, the RoomManager knows

    Ref<ui::Panel> panel;
    Ref<ui::Button> resume, btn;

    void Click();  // leaves

    void OnCreate() override;
    void OnFrame() override;

private:
    void Show(bool isShown);

    Attention attention_;
};

}  // namespace game
