#include "game/accounts/AuthenticationManager.h"

#include "engine/base/Log.h"
#include "engine/hosting/Secrets.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/FieldsInTurn.h"

namespace game {

namespace {

constexpr std::string_view UsernameKey = "PlayerUsername", PasswordKey = "PlayerPassword", IdKey = "PlayerId";
constexpr std::string_view HasAccountKey = "PlayerHasAccount";  // somebody has signed in on this machine
constexpr std::string_view DeviceKeyFile = "keys/device";
constexpr const char *Ticked = "check_box", *Unticked = "check_box_outline_blank";

std::optional<std::string> RememberedPassword() {
    const std::optional<std::string> key = Secrets::KeyFile(DeviceKeyFile);
    return key ? Secrets::Unseal(*key, Preferences::GetText(PasswordKey)) : std::nullopt;
}

ui::Button& AddRememberMe(const ui::Box& page) {
    const ui::Box row = page.FormRow("Next time");
    ui::Button& button = row.Button("Remember me", Unticked);
    row.Note("Logs you in by itself.");
    return button;
}

AuthenticationManager::Form AddForm(const ui::Box& page, std::string send, std::string otherWay) {
    return {.Waiting = page.Waiting(),
            .Failure = page.Error(),
            .Menu = page.BackButton("Menu"),
            .OtherWay = page.FooterButton(std::move(otherWay)),
            .Send = page.MainButton(std::move(send))};
}

// A form that waits for something cannot be sent again.
void ShowState(const AuthenticationManager::Form& form, std::string waiting, std::string failure) {
    form.Send->interactable = waiting.empty();
    form.Waiting->text = std::move(waiting);
    form.Failure->text = std::move(failure);
}

}  // namespace

COMPONENT(AuthenticationManager) {
    field("playerAccountManager", &AuthenticationManager::playerAccountManager);
    field("rememberMe", &AuthenticationManager::rememberMe).Help("Is ticked at the start");
}

SCREEN(AuthenticationManager) {
    const ui::Box login = screen.Page("Welcome back");
    login.Note("Enter the name and the password that you signed up with.");
    self.lUsernameField = login.FormRow("Name").Field("Your player name");
    self.lPasswordField = login.FormRow("Password").Password("Your password");
    self.rememberMeButton = AddRememberMe(login);
    self.LoginForm = AddForm(login, "Log in", "New account");
    self.invalidUserPass = self.LoginForm.Failure->Owner().Parent();
    self.loginPanel = login.Panel().Owner();

    const ui::Box signUp = screen.Page("Create an account");
    signUp.Note("Others see your name.");
    self.sUsernameField = signUp.FormRow("Name").Field("What other players call you");
    self.sEmailField = signUp.FormRow("Mail").Field("you@example.org");
    self.sPasswordField = signUp.FormRow("Password").Password("One that you use nowhere else");
    self.sRememberMeButton = AddRememberMe(signUp);
    self.SignUpForm = AddForm(signUp, "Sign up", "I have an account");
    self.signUpPanel = signUp.Panel().Owner();

    const ui::Box signedIn = screen.Page("Signed in");
    signedIn.Waiting("Opening the menu");
    self.mainMenuPanel = signedIn.Panel().Owner();
}

void AuthenticationManager::OnCreate() {
    ShowOnly(nullptr);  // the start hook chooses
    playerAccountManager->OnFailed.Add(this, [this](WayIn way, const std::string& sentence) { ShowFailure(way, sentence); });
    for (const Form& form : {LoginForm, SignUpForm}) form.Menu->Clicked.Add(this, [this] { LeaveToMenu(); });
    LoginForm.Send->Clicked.Add(this, [this] { OnLoginButton(); });
    LoginForm.OtherWay->Clicked.Add(this, [this] {
        sUsernameField->SetText(lUsernameField->Text());
        sPasswordField->SetText(lPasswordField->Text());
        ShowSignUpPanel();
    });
    SignUpForm.Send->Clicked.Add(this, [this] { OnSignUpButton(); });
    SignUpForm.OtherWay->Clicked.Add(this, [this] {
        lUsernameField->SetText(sUsernameField->Text());
        lPasswordField->SetText(sPasswordField->Text());
        ShowLoginPanel();
    });
    for (const Ref<ui::Button>& button : {rememberMeButton, sRememberMeButton})
        button->Clicked.Add(this, [this] { OnRememberMe(); });
    ShowTick();
    lUsernameField->Changed.Add(this, [this](const std::string&) { OnRetryLogin(); });
    lPasswordField->Changed.Add(this, [this](const std::string&) { OnRetryLogin(); });
    ui::FillInTurn({lUsernameField, lPasswordField}, *this, [this] { OnLoginButton(); });
    ui::FillInTurn({sUsernameField, sEmailField, sPasswordField}, *this, [this] { OnSignUpButton(); });
}

bool AuthenticationManager::Remembers() { return Preferences::Has(UsernameKey) && Preferences::Has(PasswordKey); }

bool AuthenticationManager::KnowsAnybody() { return Preferences::Has(HasAccountKey) || Remembers(); }

void AuthenticationManager::OnStart() {
    if (!KnowsAnybody()) return ShowSignUpPanel();
    ShowLoginPanel();
    if (!Remembers()) return;
    const std::string username = Preferences::GetText(UsernameKey);
    lUsernameField->SetText(username);
    if (const std::optional<std::string> password = RememberedPassword()) return LogIn(username, *password);
    Log::Warning("The remembered password does not open with this machine's key");
    ShowFailure(WayIn::Login, "Enter your password again.");
}

void AuthenticationManager::OnFrame() {
    if (Input::Current().WasPressed(Key::Escape) && !ui::Control::TookEscape()) LeaveToMenu();
}

// The account manager goes too: a sign-up that still waits would call the player out of another game.
void AuthenticationManager::LeaveToMenu() {
    Destroy(&playerAccountManager->Owner());
    Scenes::Load(Scenes::StartMenu);
}

void AuthenticationManager::OnLoginButton() {
    if (!LoginForm.Send->interactable) return;
    const std::string &username = lUsernameField->Text(), &typed = lPasswordField->Text();
    if (!typed.empty()) return LogIn(username, typed);
    // The server may have been away when the page opened.
    const bool isRemembered = Remembers() && username == Preferences::GetText(UsernameKey);
    if (const std::optional<std::string> kept = isRemembered ? RememberedPassword() : std::nullopt)
        return LogIn(username, *kept);
    ShowFailure(WayIn::Login, "Enter your password.");
}

void AuthenticationManager::LogIn(const std::string& username, const std::string& password) {
    ShowState(LoginForm, "Logging in", {});
    playerAccountManager->AttemptLogin(username, password);
}

void AuthenticationManager::OnSignUpButton() {
    if (!SignUpForm.Send->interactable) return;
    ShowState(SignUpForm, "Creating your account", {});
    playerAccountManager->CreateAccount(sEmailField->Text(), sPasswordField->Text(), sUsernameField->Text());
}

void AuthenticationManager::ShowFailure(WayIn way, const std::string& sentence) {
    ShowState(way == WayIn::Login ? LoginForm : SignUpForm, {}, sentence);
    if (way == WayIn::Login) invalidUserPass->SetActive(true);
}

void AuthenticationManager::OnRetryLogin() { invalidUserPass->SetActive(false); }

void AuthenticationManager::OnRememberMe() {
    rememberMe = !rememberMe;
    ShowTick();
}

void AuthenticationManager::ShowTick() const {
    for (const Ref<ui::Button>& button : {rememberMeButton, sRememberMeButton}) {
        ui::Image& tick = *button->Owner().FindChild("Icon")->Get<ui::Image>();
        tick.icon = rememberMe ? Ticked : Unticked;
        tick.color = rememberMe ? Color{0, 1, 0, 1} : Color{1, 1, 1, 1};
    }
}

void AuthenticationManager::ShowOnly(const Ref<SceneObject>& panel) {
    for (const Ref<SceneObject>& one : {loginPanel, signUpPanel, mainMenuPanel}) one->SetActive(one == panel);
}

void AuthenticationManager::ShowEmailVerificationArea() {
    Log::Detail("Show the area for please confirm email");
    ShowState(SignUpForm, "Follow the link in your mail. The game goes on by itself.", {});
}

void AuthenticationManager::RememberMe(const std::string& username, const std::string& password) const {
    const std::optional<std::string> key = rememberMe ? Secrets::KeyFile(DeviceKeyFile) : std::nullopt;
    if (!key) return;
    Preferences::SetText(UsernameKey, username);
    Preferences::SetText(PasswordKey, Secrets::Seal(*key, password));
}

void AuthenticationManager::RememberID(int id) const {
    Preferences::SetInt(HasAccountKey, 1);
    if (rememberMe) Preferences::SetInt(IdKey, id);
}

void AuthenticationManager::Forget() {
    for (const std::string_view key : {UsernameKey, PasswordKey, IdKey}) Preferences::Remove(key);
}

}  // namespace game
