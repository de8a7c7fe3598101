#pragma once

#include "engine/ui/Controls.h"
#include "game/accounts/AccountManager.h"

namespace game {

// The panels of the login scene, and the login without a key pressed for a player who wanted to be remembered.
class AuthenticationManager : public Component {
public:
    Ref<AccountManager> playerAccountManager;
    bool rememberMe = false;

    Ref<SceneObject> loginPanel, signUpPanel, mainMenuPanel;
    Ref<SceneObject> invalidUserPass;
    Ref<ui::Button> rememberMeButton, sRememberMeButton;  // of the login, and of the sign-up
    Ref<ui::TextField> sEmailField, sPasswordField, sUsernameField;
    Ref<ui::TextField> lUsernameField, lPasswordField;

    // The end of a panel, which sends it and tells how that goes.
    struct Form {
        Ref<ui::Label> Waiting, Failure;
        Ref<ui::Button> Menu, OtherWay, Send;
    };
    Form LoginForm, SignUpForm;

    void OnLoginButton();
    void OnSignUpButton();
    void OnRetryLogin();
    void OnRememberMe();
    void ShowSignUpPanel() { ShowOnly(signUpPanel); }
    void ShowLoginPanel() { ShowOnly(loginPanel); }
    void ShowMainMenuPanel() { ShowOnly(mainMenuPanel); }
    void ShowEmailVerificationArea();

    // Unless `rememberMe` is on, they keep no more than that somebody has an account.
    void RememberMe(const std::string& username, const std::string& password) const;
    void RememberID(int id) const;
    static void Forget();        // whoever was remembered
    static bool KnowsAnybody();  // else the scene begins with a new account
    static bool Remembers();     // somebody, whom the scene logs in by itself

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;

private:
    void LeaveToMenu();
    void LogIn(const std::string& username, const std::string& password);
    void ShowTick() const;
    void ShowFailure(WayIn way, const std::string& sentence);
    void ShowOnly(const Ref<SceneObject>& panel);
};

}  // namespace game
