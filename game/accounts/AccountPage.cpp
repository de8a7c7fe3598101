#include "game/accounts/AccountPage.h"

#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/accounts/AccountManager.h"
#include "game/accounts/AuthenticationManager.h"

#include <fmt/core.h>

namespace game {

void AccountPage::OnCreate() {
    menu->Clicked.Add(this, [this] { LeaveToMenu(); });
    quit->Clicked.Add(this, [] { Application::Current().AskToQuit(); });
    logIn->Clicked.Add(this, [] { Scenes::Load("Login"); });
    logOut->Clicked.Add(this, [this] { LogOut(); });

    const AccountManager* accounts = GetStage().FindFirst<AccountManager>();
    figures->SetActive(false);
    logIn->Owner().SetActive(accounts == nullptr);
    logOut->Owner().SetActive(accounts != nullptr);
    if (accounts) Show(accounts->setupAccountData);
}

// Whoever is remembered is logged in there, and comes back.
void AccountPage::OnStart() {
    if (!GetStage().FindFirst<AccountManager>() && AuthenticationManager::Remembers()) Scenes::Load("Login");
}

void AccountPage::OnFrame() {
    if (Input::Current().WasPressed(Key::Escape) && !ui::Control::TookEscape()) LeaveToMenu();
}

void AccountPage::LeaveToMenu() const {
    OnLeave.Raise();
    Scenes::Load(Scenes::StartMenu);
}

void AccountPage::LogOut() const {
    OnLeave.Raise();
    AuthenticationManager::Forget();
    if (AccountManager* accounts = GetStage().FindFirst<AccountManager>()) Destroy(&accounts->Owner());
    Scenes::Load("Login");
}

// An API that hears of no matches has only zeros to tell, and those say nothing about the player.
void AccountPage::Show(const PulledAccountData& account) {
    greeting->text = fmt::format("Signed in as {}", account.username);
    const PulledPlayerData& data = account.playerData;
    bool hasAny = false;
    for (const auto& [label, value] : {std::pair(level, data.level),
                                       {wins, data.wins},
                                       {kills, data.kills},
                                       {deaths, data.deaths},
                                       {money, data.moneyEarned}}) {
        label->text = std::to_string(value);
        hasAny |= value != 0;
    }
    figures->SetActive(hasAny);
}

COMPONENT(AccountPage) {}

SCREEN(AccountPage) {
    const ui::Box page = screen.Page("Game with friends");
    self.page = page;
    self.greeting = page.Heading("Nobody is signed in");
    const ui::Box card = page.Card();
    self.figures = card;
    self.level = card.Figure("Level");
    self.wins = card.Figure("Matches won");
    self.kills = card.Figure("Kills");
    self.deaths = card.Figure("Deaths");
    self.money = card.Figure("Money earned");
    self.menu = page.BackButton("Menu");
    self.quit = page.FooterButton("Quit");
    self.quit->leadsOut = true;
    self.logOut = page.FooterButton("Log out");
    self.logOut->leadsOut = true;
    self.logIn = page.MainButton(AuthenticationManager::KnowsAnybody() ? "Log in" : "New account");
}

}  // namespace game
