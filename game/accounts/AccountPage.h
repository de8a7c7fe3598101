#pragma once

#include "engine/ui/Controls.h"
#include "game/Game.h"

namespace game {

struct PulledAccountData;

// What the scene "MainMenu" shows of the account.
struct AccountPage : Component {
    Ref<SceneObject> page;  // other rooms add to it what one can do there
    Ref<ui::Label> greeting, level, wins, kills, deaths, money;
    Ref<SceneObject> figures;
    Ref<ui::Button> quit, logIn;

    void OnCreate() override;
    void Show(const PulledAccountData& account);
};

}  // namespace game
