#pragma once

#include "engine/scene/Event.h"
#include "engine/ui/Controls.h"
#include "game/Game.h"

namespace game {

struct PulledAccountData;

// What the scene "MainMenu" shows of the account.
struct AccountPage : Component {
    Ref<SceneObject> page;  // other rooms add to it what one can do there
    Event<> OnLeave;        // for the start menu
    Ref<ui::Label> greeting, level, wins, kills, deaths, money;
    Ref<SceneObject> figures;
    Ref<ui::Button> menu, quit, logIn, logOut;

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void LeaveToMenu() const;
    void LogOut() const;  // this machine forgets the account, and somebody else can log in
    void Show(const PulledAccountData& account);
};

}  // namespace game
