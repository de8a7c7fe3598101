#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/accounts/LoginManager.h"
#include "game/menu/MainMenuManager.h"

namespace game {

// The first overlay. It waits for the sign-in, and when that fails says what follows and lets the player try again.
struct LoginOverlay : MenuOverlay {
    Ref<LoginManager> loginManager;
    Ref<SceneObject> loadingObject;
    Ref<ui::Label> trouble;
    Ref<ui::Button> loginButton, guestButton;

    void OnCreate() override {
        const auto enter = [this] {
            mainMenuManager->AlreadyLoggedIn();
            if (Owner().IsActive()) mainMenuManager->ToggleStartMenuOverlay();  // else the player signs in on another page
        };
        const auto fail = [this] {
            mainMenuManager->AlreadyLoggedIn();  // nothing in the menu needs a user
            ShowBusy(false);
        };
        loginManager->OnVaskelAuthSuccess.Add(this, enter);
        loginManager->OnAnonymousAuthSuccess.Add(this, enter);
        loginManager->OnVaskelAuthFailure.Add(this, fail);
        loginManager->OnAnonymousAuthFailure.Add(this, fail);
        loginButton->Clicked.Add(this, [this] {
            ShowBusy(true);
            loginManager->VaskelSignIn();
        });
        guestButton->Clicked.Add(this, [this] {
            ShowBusy(true);
            loginManager->SkyvaultLoginAnonymously();
        });
        ShowBusy(true);
    }

    void ShowBusy(bool isBusy) {
        loadingObject->SetActive(isBusy);
        loginButton->Owner().SetActive(!isBusy);
        guestButton->Owner().SetActive(!isBusy);
        trouble->text = isBusy ? "" : "The services do not answer. You can look around, but nothing that you earn is kept.";
    }
};
COMPONENT(LoginOverlay) {
    field.Base<MenuOverlay>();
    field("loginManager", &LoginOverlay::loginManager);
}

SCREEN(LoginOverlay) {
    const ui::Box page = screen.Page("Welcome to the city", {.ShowsScene = true, .IsBelowBar = true});
    const ui::Box loading = page.Column();
    loading.Waiting("Signing you in");
    self.loadingObject = loading;
    self.trouble = page.Error();
    self.guestButton = page.FooterButton("Play as a guest");
    self.loginButton = page.MainButton("Try again");
}

void MainMenuManager::ToggleLoginOverlay() { ShowOverlay<LoginOverlay>(); }

}  // namespace game
