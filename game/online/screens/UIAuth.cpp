/*
 * Signs a player up or in at the master server, with two forms and a waiting page, of which Follow
 * shows one or none according to the state of MSClient. Register and LogIn check the input, and
 * SignIn copies it into the client and connects. The outcome arrives later as events: state
 * changes go to Follow, and answers to a handler that clears passwords, keeps the mail address and
 * explains refusals. Where a sign-in is kept on the machine, the client's Return is tried without
 * a password.
 */
#include "engine/base/Version.h"
#include "engine/net/Friends.h"
#include "engine/net/Network.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/FieldsInTurn.h"
#include "game/online/AccountRules.h"
#include "game/online/KeptSignIns.h"
#include "game/online/MSClient.h"
#include "game/screens/Dialogs.h"
#include "game/screens/PlayerText.h"

namespace game {

namespace {

constexpr const char* MailKey = "openWorldMail";  // of who was signed in last

// Register uses the first three for its own checks and Explain for the server's answers, so both
// read alike. The limits are only written out here; IsName and AccountRules do the checking, and a
// change there has to be repeated in these sentences.
constexpr const char *BadName = "The name takes 1 to 32 letters, and no blank at either end.",
                     *BadEmail = "The mail address is not valid.",
                     *BadPassword = "The password takes 6 to 24 letters, digits or signs, but no blanks or accents.",
                     *NoPassword = "Enter your password.",
                     *OthersWorlds =
                         "Another game on this machine was here first, and has accounts and worlds of its own.\n"
                         "Yours are back once it has ended.";

// The master server knows no others in addresses, and phones begin with a large one.
std::string InSmallLetters(std::string text) {
    // The parameter is unsigned because std::tolower is undefined for negative values, which a
    // plain char can have for bytes above 127.
    std::ranges::transform(text, text.begin(), [](unsigned char letter) { return std::tolower(letter); });
    return text;
}

// Gives null for a code without a sentence of its own, and the caller then says nothing.
const char* Explain(uint8_t code) {
    using Answer = AuthResponsePacket;
    switch (code) {
        case Answer::OldVersion:
            return "Outdated version.";
        case Answer::WrongCredentials:
            return "Wrong credentials.\n(If you are new here, choose New account.)";
        case Answer::InUse:
            return "This account is already in use.";
        case Answer::Taken:
            return "Account email or name is already in use.";
        case Answer::BadEmail:
            return BadEmail;
        case Answer::BadPassword:
            return BadPassword;
        case Answer::BadUsername:
            return BadName;
        default:
            return nullptr;
    }
}

}  // namespace

// Signing up and logging in. It shows while nobody is signed in, and leads back to the start menu.
struct UIAuth : Component {
    static constexpr const char* SigningIn = "Signing in";

    // The first three are pages; lastContent points at whichever form is to come back when the
    // client is idle. While it is null, Follow takes the login form.
    Ref<ui::Panel> registrationContent, loginContent, loadingContent, lastContent;
    Ref<ui::TextField> rUsername, rEmail, rPassword, lEmail, lPassword;
    Ref<ui::Button> rContinue, toLogin, lContinue, toRegistration, rMenu, lMenu, cancel;
    Ref<ui::Toggle> rStays, lStays;
    Ref<ui::Label> loadingText;

    void OnCreate() override {
        for (const Ref<ui::Button>& menu : {rMenu, lMenu}) menu->Clicked.Add(this, LeaveToMenu);
        // What was typed moves along to the other form, so that a player who picked the wrong one
        // need not start again.
        toLogin->Clicked.Add(this, [this] {
            lEmail->SetText(rEmail->Text());
            lPassword->SetText(rPassword->Text());
            ChangeContent(lastContent = loginContent);
        });
        toRegistration->Clicked.Add(this, [this] {
            rEmail->SetText(lEmail->Text());
            rPassword->SetText(lPassword->Text());
            ChangeContent(lastContent = registrationContent);
        });
        // Both toggles are kept equal, which is why SignIn can read lStays alone for either form.
        for (const Ref<ui::Toggle>& toggle : {rStays, lStays}) {
            toggle->SetOn(true);
            toggle->Changed.Add(this, [this](bool isOn) {
                rStays->SetOn(isOn);
                lStays->SetOn(isOn);
            });
        }
        // No page is changed here. The form comes back through Follow once the client reports that
        // it is idle.
        cancel->Clicked.Add(this, [this] { Client().Disconnect(); });
        rContinue->Clicked.Add(this, [this] { Register(); });
        ui::FillInTurn({rUsername, rEmail, rPassword}, *this, [this] { Register(); });
        lContinue->Clicked.Add(this, [this] { LogIn(); });
        ui::FillInTurn({lEmail, lPassword}, *this, [this] { LogIn(); });
    }

    // Whoever serves, or has come with a join file, has no use for it.
    void OnStart() override {
        // Without the handlers below Follow does not run, so the panels stay inactive, as SCREEN
        // left them, and no attention is taken.
        if (NetworkServer::IsActive() || NetworkClient::IsActive()) return;
        MSClient::OnStateChanged->Add(this, [this] { Follow(); });
        MSClient::OnAuthResponse->Add(this, [this](uint8_t code, const std::string&) {
            // Taken back with each answer, so that a press of the button counts for one answer
            // only.
            const bool isAskedFor = std::exchange(hasPressedLogIn_, false);
            // Other refusals, such as a name that is taken, leave the password in place for the
            // next try.
            if (AuthResponsePacket::IsSuccess(code) || code == AuthResponsePacket::WrongCredentials)
                for (const Ref<ui::TextField>& password : {rPassword, lPassword}) password->SetText({});
            if (AuthResponsePacket::IsSuccess(code)) {
                // SignIn is what puts the typed address into localEmail. After a return nothing
                // was typed for this sign-in, so the address kept before stays.
                if (!IsReturning()) Preferences::SetText(MailKey, Client().localEmail);
                lEmail->SetText(Preferences::GetText(MailKey));
                // Shown at the next idle state, for example after signing out.
                lastContent = loginContent;  // the account that was just made is there to log in with
            }
            // This has to come before the test for a return, which would end the handler without
            // naming the other game.
            if (code == AuthResponsePacket::WrongCredentials && Client().IsGuestOfAnotherGame())
                return UIPopup::Say(OthersWorlds);
            // Nothing is kept here for this server, or it has run out. The player has typed nothing wrong.
            if (IsReturning() && code == AuthResponsePacket::WrongCredentials) {
                // The attempt that OnStart makes by itself fails silently and just leaves the
                // form; only a player who pressed the button is told to type a password.
                if (isAskedFor) UIPopup::Say(NoPassword);
                return;
            }
            if (const char* sentence = Explain(code)) UIPopup::Say(sentence);
        });
        MSClient::OnAccountInUse->Add(this, [this] {
            // Only the text of the waiting page changes. SignIn and LogIn set it back at the next
            // attempt.
            loadingText->text = "Your account is still in a game. If that was closed, it is free in a moment";
        });
        MSClient::OnConnectionFailed->Add(this, [](const std::string& why) {
            // Asked at the time of the failure. An empty name means that the master server is not
            // on a friend's machine, and decides which explanation fits.
            const std::string friendsMachine = Friends::HostOf("worldmaster");
            UIPopup::Say(
                friendsMachine.empty()
                    ? fmt::format("Failed to connect to the master server.\n({})", why)
                    : fmt::format("Your friend's game can't be reached. It ends when your friend leaves it.\n({})", why));
        });
        lEmail->SetText(Preferences::GetText(MailKey));
        // On his own server, or a friend's, he has no account yet.
        if (!*MSClient::Master && lEmail->Text().empty()) lastContent = registrationContent;
        // With a kept sign-in, the first page is left to the state changes that call Follow.
        // Otherwise Follow is called directly, as no attempt is made that could change the state.
        if (KeptSignIns::HasAny()) Client().Return();
        else Follow();
    }

    void OnFrame() override {
        // While waiting, Escape does the same as "Cancel"; on a form it does the same as "Menu".
        if (attention_.WasPressed(Key::Escape)) loadingContent->IsShown() ? Client().Disconnect() : LeaveToMenu();
    }

    static void LeaveToMenu() { Scenes::Load(Scenes::StartMenu); }
    MSClient& Client() const { return *Ref(GetStage().FindFirst<MSClient>()); }
    // Tells the kind of the latest request, not whether one is still under way. Register and LogIn
    // overwrite it before they connect.
    bool IsReturning() const { return Client().localAuthRequestType == AuthRequestType::Return; }

    // Gathers all complaints before it speaks, so that a bad name and a bad password show together
    // as two lines. Each ends with a line break, and the last break is cut off. Nothing reaches
    // the client until all three fields pass.
    void Register() {
        std::string wrong;
        if (!IsName(rUsername->Text())) wrong += fmt::format("{}\n", BadName);
        if (!AccountRules::IsValidEmail(InSmallLetters(rEmail->Text()), {})) wrong += fmt::format("{}\n", BadEmail);
        if (!AccountRules::IsValidPassword(rPassword->Text())) wrong += fmt::format("{}\n", BadPassword);
        if (!wrong.empty()) return UIPopup::Say(wrong.substr(0, wrong.size() - 1));
        Client().localAuthRequestType = AuthRequestType::AccountCreation;
        Client().localUsername = rUsername->Text();
        SignIn(*rEmail, *rPassword);
    }
    // The server may have been away when the page opened, so an empty password stands for what this machine has kept.
    void LogIn() {
        if (lPassword->Text().empty()) {
            // The kept address was saved in small letters by way of SignIn, so the typed one is
            // converted before comparing, and capitals make no difference. Any other address needs
            // its password.
            const bool isKnown = KeptSignIns::HasAny() && InSmallLetters(lEmail->Text()) == Preferences::GetText(MailKey);
            // With "Remember me" off, the kept sign-in is not used either.
            if (!isKnown || !lStays->IsOn()) return UIPopup::Say(NoPassword);
            hasPressedLogIn_ = true;
            loadingText->text = SigningIn;
            return Client().Return();
        }
        Client().localAuthRequestType = AuthRequestType::Authorization;
        SignIn(*lEmail, *lPassword);
    }
    // The request type, and for a new account the name, must be set by the caller beforehand.
    // Connect comes last, when all that the client needs is in its fields.
    void SignIn(const ui::TextField& email, const ui::TextField& password) {
        Client().localEmail = InSmallLetters(email.Text());
        Client().localPassword = password.Text();
        Client().localStays = lStays->IsOn();
        loadingText->text = SigningIn;
        Client().Connect();
    }

    // The one place where the client's state becomes a page. In the lobby and in a world, null
    // hides all three.
    void Follow() {
        switch (MSClient::State()) {
            case MSClient::NetworkState::Idle:
                return ChangeContent(lastContent ? lastContent : loginContent);
            case MSClient::NetworkState::Pending:
                return ChangeContent(loadingContent);
            case MSClient::NetworkState::Lobby:
            case MSClient::NetworkState::InGame:
                return ChangeContent(nullptr);
        }
    }
    // Null matches none of the panels, so it hides them and gives the attention back. Attention is
    // taken only if it is not held yet, so moving between the forms and the waiting page keeps the
    // same one.
    void ChangeContent(const Ref<ui::Panel>& content) {
        for (const Ref<ui::Panel>& each : {registrationContent, loginContent, loadingContent}) each->SetShown(each == content);
        if (!content) attention_.GiveBack();
        else if (!attention_) attention_ = Attention::Take();
    }

private:
    Attention attention_;
    bool hasPressedLogIn_ = false;  // with an empty password
};
COMPONENT(UIAuth) {}

SCREEN(UIAuth) {
    const std::string build = fmt::format("Tessaly (v{})", ProgramVersion);
    const ui::Box login = screen.Page("Open world");
    login.Header().Text(build, ui::Tone::Note);
    // Read once, when the page is built; the note does not follow later changes of the host.
    const std::string host = Friends::HostOf("worldmaster");
    login.Note(host.empty()
                   ? "Log in, and choose a world to play in. The first time, make a new account."
                   : fmt::format("Your friend's machine, {}, keeps the accounts of those who play there. The first time, "
                                 "make a new one.",
                                 host));
    self.lEmail = login.FormRow("Mail").Field("you@example.org");
    self.lPassword = login.FormRow("Password").Password("Your password");
    self.lStays = login.FormRow("Next time").Toggle("Remember me");
    self.lMenu = login.BackButton("Menu");
    self.toRegistration = login.FooterButton("New account");
    self.lContinue = login.MainButton("Log in");
    self.loginContent = login.Panel();

    const ui::Box registration = screen.Page("New account");
    registration.Header().Text(build, ui::Tone::Note);
    registration.Note("It keeps what you own. Others see your name. You get no mail.");
    self.rUsername = registration.FormRow("Name").Field("What other players call you");
    self.rEmail = registration.FormRow("Mail").Field("you@example.org");
    self.rPassword = registration.FormRow("Password").Password("6 to 24 letters, digits or signs");
    self.rStays = registration.FormRow("Next time").Toggle("Remember me");
    self.rMenu = registration.BackButton("Menu");
    self.toLogin = registration.FooterButton("I have an account");
    self.rContinue = registration.MainButton("Sign up");
    self.registrationContent = registration.Panel();

    const ui::Box loading = screen.Page("Open world");
    self.loadingText = loading.Waiting(UIAuth::SigningIn);
    self.cancel = loading.BackButton("Cancel");
    self.loadingContent = loading.Panel();
    // All start hidden, so that nothing shows before Follow has chosen a page.
    for (const Ref<ui::Panel>& panel : {self.loginContent, self.registrationContent, self.loadingContent})
        panel->Owner().SetActive(false);
}

}  // namespace game
