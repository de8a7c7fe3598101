/*
 * Plays the login scene from the forms to the menu and checks the screen, the stored preferences,
 * the log and the requests sent. The first test talks to a ServicesServer; ScriptedApi takes its
 * place where a test needs a certain answer or must see what was sent. Runs that are given the
 * fixture's folder act as later starts on the same machine, so what one run stores decides how the
 * next one begins.
 */
#include "engine/scene/Scenes.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/Preferences.h"
#include "game/accounts/AuthenticationManager.h"
#include "tests/game/accounts/FrontEnd.h"

namespace game {
namespace {

// The name has blanks and a slash on purpose: the test against ServicesServer expects it back
// unchanged in the menu.
constexpr std::string_view SignUp = R"(
    type "Name" "Ann / B"
    type "Mail" "ann@example.org"
    type "Password" "correct horse"
    click "Sign up")";

struct Login : FrontEnd {
    bool IsInMenu() const { return Scenes::FindOpen("MainMenu"); }
    // Counts polls by their log lines. The log belongs to the fixture, so the count runs on across
    // sign-ups until it is cleared.
    int Polls() const {
        return static_cast<int>(
            std::ranges::count_if(Log.Lines(), [](auto& line) { return line.Text.find("Polling URL") != std::string::npos; }));
    }
};

// A server that confirms at once, but for the one path with another answer.
struct ScriptedApi {
    ScriptedApi(std::string path = "nothing", HttpResponse odd = {}) : Path(std::move(path)), Odd(std::move(odd)) {}

    HttpResponse Answer(const HttpRequest& request) {
        Requests.push_back(request);
        const auto asks = [&](std::string_view part) { return request.Url.find(part) != std::string::npos; };
        // Asked first, so the odd answer replaces the usual one for its path.
        if (asks(Path)) return Odd;
        if (asks("CheckAuthentication")) return {200, R"({"id":7,"username":"Ann"})"};
        // Blanks, capitals and a line end must not keep the word from counting as a confirmation.
        if (asks("IsEmailConfirmed")) return {200, " TRUE\n"};
        if (asks("GetAccountId")) return {200, "7"};
        if (asks("/PlayerData/7/GetPlayerData")) return {200, R"({"kills":3,"kd":1.5,"unknown":[]})"};
        return {201};
    }

    std::string Path;
    HttpResponse Odd;
    std::vector<HttpRequest> Requests;
    // Declared last, so it is destroyed first, while the list and the strings its answers use
    // still exist. It captures this, so the object must not be moved or copied.
    HttpStandIn StandIn{[this](const HttpRequest& request) { return Answer(request); }};
};

TEST_F(Login, ASignUpConfirmedAtTheThirdPollOpensTheMenuAfterTenSeconds) {
    ServicesServer server({.PasswordCost = 4});
    GameRun game;
    game.Use(server);
    game.Stage.LoadScene("Scenes/Login");
    ASSERT_TRUE(game.Play(SignUp));
    const auto secondsWhen = [&](const auto& happened) {
        // The bound ends a wait that would never finish; 1000 frames are about 16.7 seconds of
        // game time.
        for (int frame = 0; frame < 1000 && !happened(); ++frame) game.Frames();
        return game.Stage.Time.Now().Elapsed;
    };
    const double first = secondsWhen([&] { return Polls() == 1; });
    secondsWhen([&] { return Polls() == 2; });
    // Lets the second poll get its answer while the account is still unconfirmed, so that the
    // third is the first to succeed.
    game.Frames(2);
    server.ConfirmAccount("Ann / B");
    // Three polls have two waits of about five seconds between them; the remaining tenth allows
    // for the frames that the calls take.
    EXPECT_NEAR(secondsWhen([&] { return IsInMenu(); }) - first, 10.1, 0.1);
    EXPECT_EQ(Polls(), 3);
    EXPECT_TRUE(game.Play(R"(see "Signed in as Ann / B")"));
    // With this manager gone, the menu cannot take the name from it and has to establish anew who
    // is signed in.
    DestroyNow(&game.The<AccountManager>().Owner());  // the next start
    game.Stage.LoadScene("Scenes/MainMenu");
    EXPECT_TRUE(game.Play(R"(see "Signed in as Ann / B")"));
    EXPECT_EQ(Log.Count(LogLevel::Error), 0);
}

TEST_F(Login, RemembersOnlyWhoAsksForIt) {
    for (const bool asks : {false, true}) {
        GameRun game(Folder);
        const ScriptedApi api;
        game.Stage.LoadScene("Scenes/Login");
        const std::string toTheForm = asks ? "" : "click \"I have an account\"\n";  // only the first time
        ASSERT_TRUE(game.Play(toTheForm + "type \"Name\" \"ann\"\ntype \"Password\" \"correct horse\""));
        // "Remember me" is on from the start, so the run that does not want it has to click it.
        ASSERT_TRUE(game.Play(asks ? "click \"Log in\"" : "click \"Remember me\"\nclick \"Log in\""));
        ASSERT_TRUE(game.Play(R"(see "Signed in as Ann")"));
        for (const char* key : {"PlayerUsername", "PlayerPassword", "PlayerId"}) EXPECT_EQ(Preferences::Has(key), asks);
    }
    GameRun game(Folder);
    const ScriptedApi api;
    game.Stage.LoadScene("Scenes/Login");
    EXPECT_TRUE(game.Play(R"(see "Signed in as Ann")"));
    // The form was given "ann", but the name that is kept and sent is "Ann", as the server's
    // answer spells it.
    EXPECT_EQ(api.Requests.at(0).Body, R"({"Username":"Ann","Password":"correct horse"})");
    EXPECT_EQ(Preferences::GetInt("PlayerId"), 7);
    const PulledPlayerData& data = game.The<AccountManager>().setupAccountData.playerData;
    // The answer has no accuracy, so that field stays at 1, and its unknown key is passed over.
    EXPECT_EQ(std::tuple(data.kills, data.kd, data.accuracy), std::tuple(3, 1.5f, 1.0f));
    // The request above carried the whole password, so it can be recovered from the preferences
    // although the file does not show it as plain text.
    EXPECT_EQ(DataFiles::Read("preferences")->find("horse"), std::string::npos);
    EXPECT_FALSE(Log.Contains("horse"));
}

TEST_F(Login, AnEmptyPasswordStandsForTheRememberedOne) {
    {
        GameRun game(Folder);
        const ScriptedApi api;
        game.Stage.LoadScene("Scenes/Login");
        ASSERT_TRUE(game.Play(SignUp));
        ASSERT_TRUE(game.Play(R"(see "Signed in as Ann")"));
    }
    GameRun game(Folder);
    {
        // Status 0 stands for no answer. The automatic login fails on it and leaves the form open
        // for the steps below.
        const ScriptedApi away("CheckAuthentication", {0});
        game.Stage.LoadScene("Scenes/Login");
        ASSERT_TRUE(game.Play(R"(see "does not answer")"));
    }
    const ScriptedApi api;
    // The remembered password goes only with the remembered name, so bob gets a message and
    // nothing is sent.
    EXPECT_TRUE(game.Play("type \"Name\" \"bob\"\nclick \"Log in\"\nsee \"Enter your password.\""));
    EXPECT_TRUE(api.Requests.empty());
    EXPECT_TRUE(game.Play("type \"Name\" \"Ann / B\"\nclick \"Log in\"\nsee \"Signed in as Ann\""));
}

TEST_F(Login, WhoLogsOutLeavesTheMachineToSomebodyElse) {
    GameRun game;
    const ScriptedApi api;
    game.Stage.LoadScene("Scenes/Login");
    // "Remember me" is left on here, so the login stores the three entries that the logout then
    // has to remove.
    ASSERT_TRUE(game.Play(R"(
        click "I have an account"
        type "Name" "ann"
        type "Password" "correct horse"
        click "Log in"
        see "Signed in as Ann"
        see "Kills"
        click "Log out"
        see "Welcome back")"));
    for (const char* key : {"PlayerUsername", "PlayerPassword", "PlayerId"}) EXPECT_FALSE(Preferences::Has(key));
}

TEST_F(Login, TheMenuLeadsThereWhileNobodyIsSignedIn) {
    GameRun game;
    game.Stage.LoadScene("Scenes/MainMenu");
    EXPECT_TRUE(game.Play("click \"New account\"\nsee \"Create an account\""));
}

TEST_F(Login, SendsNothingWithoutAPasswordThatOpens) {
    for (const bool hasPassword : {false, true}) {
        GameRun game;
        const ScriptedApi api;
        // Stored before the scene loads, because the scene chooses its first panel by them: a name
        // alone leads to the sign-up, a password that cannot be opened to the question for it.
        Preferences::SetText("PlayerUsername", "Ann");
        if (hasPassword) Preferences::SetText("PlayerPassword", "from another machine");
        game.Stage.LoadScene("Scenes/Login");
        EXPECT_TRUE(game.Play(hasPassword ? "see \"Enter your password again\"" : "see \"Create an account\""));
        EXPECT_TRUE(api.Requests.empty());
    }
}

TEST_F(Login, AFailureIsLoggedAndShownAndOpensNothing) {
    // Each case spoils one answer on the way to the menu. A 204 fails the login although it is a
    // success code, "7x" is refused for the letter after the number, and a text for kills makes
    // the player data unreadable.
    const struct {
        const char* Path;
        HttpResponse Answer;
        const char *Logged, *Shown;
    } cases[] = {
        {"CheckAuthentication", {401, "", "Unauthorized"}, "", "The name or the password is wrong"},
        {"CheckAuthentication", {204}, "Login failed with status code of: 204. Response: ", "(204)"},
        {"CheckAuthentication", {200, "[]"}, "cannot be read", "makes no sense"},
        {"InitialAccountCreation", {409}, "Username already taken.", "That name is taken"},
        {"IsEmailConfirmed", {0}, "Error checking email confirmation: ", "does not answer"},
        {"GetAccountId", {200, "7x"}, "no number", "makes no sense"},
        {"GetPlayerData", {500}, "Error fetching PlayerData: ", "(500)"},
        {"GetPlayerData", {200, R"({"kills":"many"})"}, "cannot be read", "makes no sense"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.Shown);
        // The log outlives the runs, so an error from the case before would otherwise satisfy the
        // check below.
        Log.Clear();
        GameRun game;
        const ScriptedApi api(one.Path, one.Answer);
        game.Stage.LoadScene("Scenes/Login");
        game.Frames();
        AuthenticationManager& panels = game.The<AuthenticationManager>();
        // The other paths are reached by signing up. The login needs some password, since an empty
        // one with nothing remembered ends in a message before any request.
        if (api.Path == "CheckAuthentication")
            panels.ShowLoginPanel(), panels.lPasswordField->SetText("x"), panels.OnLoginButton();
        else panels.OnSignUpButton();
        game.Frames(10);
        EXPECT_TRUE(game.Play(fmt::format("see \"{}\"", one.Shown)));
        EXPECT_TRUE(Log.Contains(one.Logged) && Log.Count(LogLevel::Error) > 0);
        EXPECT_TRUE(panels.LoginForm.Send->interactable && panels.SignUpForm.Send->interactable);
        EXPECT_FALSE(IsInMenu());
    }
}

TEST_F(Login, ThePollEndsAfterSixtyTriesOrWithALogin) {
    GameRun game;
    const ScriptedApi api("IsEmailConfirmed", {200, "1"});
    game.Stage.LoadScene("Scenes/Login");
    AccountManager& accounts = game.The<AccountManager>();
    accounts.CreateAccount("a@b", "secret", "Ann");
    // 1400 frames of 0.25 seconds are 350 seconds, more than the 300 or so that sixty polls at
    // five seconds take. The answer "1" never counts as a confirmation.
    game.Frames(1400, 0.25f);
    EXPECT_EQ(api.Requests[0].Body, R"({"id":0,"Username":"Ann","TempEmailHold":"a@b","TempPasswordHold":"secret"})");
    EXPECT_EQ(Polls(), 60);
    EXPECT_EQ(Log.Count(LogLevel::Warning), 1);

    accounts.CreateAccount("a@b", "secret", "Bob");
    accounts.AttemptLogin("Ann", "secret");
    // These 25 seconds have room for about five polls. The count only goes from 60 to 61, because
    // the login ends the polling for Bob.
    game.Frames(100, 0.25f);
    EXPECT_TRUE(IsInMenu());
    EXPECT_EQ(Polls(), 61);
}

TEST_F(Login, APasswordLeavesTheMachineOnlyOverHttpsUnlessAllowed) {
    for (const auto& [url, allows, isSent] : {std::tuple("http://example.org/api", false, false),
                                              {"http://example.org/api", true, true},
                                              {"https://example.org/api", false, true}}) {
        GameRun game;
        const ScriptedApi api;
        game.Stage.LoadScene("Scenes/Login");
        AccountManager& accounts = game.The<AccountManager>();
        accounts.apiUrl = url;
        accounts.allowsPlainHttp = allows;
        accounts.AttemptLogin("Ann", "secret");
        // Both calls carry the password, so an empty request list shows that neither was sent.
        accounts.CreateAccount("a@b", "secret", "Ann");
        game.Frames();
        EXPECT_EQ(!api.Requests.empty(), isSent) << url;
    }
}

}  // namespace
}  // namespace game
