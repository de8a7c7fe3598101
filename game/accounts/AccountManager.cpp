#include "game/accounts/AccountManager.h"

#include "engine/base/Log.h"
#include "engine/hosting/Http.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/services/Services.h"
#include "game/accounts/AuthenticationManager.h"
#include "game/accounts/JsonRecord.h"

#include <algorithm>

namespace game {

COMPONENT(AccountManager) {
    field("apiUrl", &AccountManager::apiUrl).Help("Such as https://example.org:5226/api. Empty: /api of the services");
    field("allowsPlainHttp", &AccountManager::allowsPlainHttp).Help("A password may go to another machine without https");
}

namespace {

constexpr int Ok = 200, BadRequest = 400, Unauthorized = 401, Forbidden = 403, Conflict = 409, TooManyRequests = 429;
constexpr const char* Unreadable = "The server's answer makes no sense. Try again later.";

Routine Send(std::string method, std::string url, std::string body, HttpResponse& response) {
    const HttpCall call({.Method = std::move(method), .Url = std::move(url), .Body = std::move(body)});
    co_await Until([&] { return call.IsDone(); });
    response = call.Response();
}

Routine Get(std::string url, HttpResponse& response) { return Send("GET", std::move(url), {}, response); }

// The log gets the record without the member that holds the password.
template <typename Record>
Routine Post(std::string url, const Record& record, std::string_view secret, HttpResponse& response) {
    const Json body = json::From(record);
    Json shown = Json::Object();
    for (const auto& [name, value] : body.Members()) {
        if (name != secret) shown.Set(name, value);
    }
    Log::Detail("Sending JSON: {}", shown.Write());
    return Send("POST", std::move(url), body.Write(), response);
}

std::string_view Trimmed(std::string_view text) {
    constexpr std::string_view Blanks = " \t\r\n";
    text.remove_prefix(std::min(text.find_first_not_of(Blanks), text.size()));
    return text.substr(0, text.find_last_not_of(Blanks) + 1);
}

bool ReadsAsTrue(std::string_view body) {
    return std::ranges::equal(Trimmed(body), std::string_view("true"), {},
                              [](unsigned char sign) { return std::tolower(sign); });
}

std::string SentenceFor(const HttpResponse& response) {
    constexpr size_t LongestReason = 200;
    if (response.Status == 0) return "The server does not answer. Try again later.";
    if (response.Status == Unauthorized) return "The name or the password is wrong.";
    if (response.Status == Forbidden) return "Confirm your account first: follow the link in your mail.";
    if (response.Status == Conflict) return "That name is taken. Choose another one.";
    if (response.Status == TooManyRequests) return "Too many tries. Wait a while.";
    if (response.Status == BadRequest && !response.Body.empty() && response.Body.size() <= LongestReason) return response.Body;
    return fmt::format("The server has a problem ({}). Try again later.", response.Status);
}

}  // namespace

// The login scene may be opened again. Its panels refer to the newcomer, so the one that was kept goes.
void AccountManager::OnCreate() {
    for (AccountManager* other : GetStage().FindAll<AccountManager>()) {
        if (other != this) Destroy(&other->Owner());
    }
    GetStage().Keep(Owner());
}

void AccountManager::OnStart() { _authenticationManager = GetStage().FindFirst<AuthenticationManager>(); }

void AccountManager::AttemptLogin(std::string username, std::string password) {
    if (MaySendPassword(WayIn::Login)) StartRoutine(LogIn({std::move(username), std::move(password)}));
}

void AccountManager::CreateAccount(std::string email, std::string password, std::string username) {
    if (!MaySendPassword(WayIn::SignUp)) return;
    StartRoutine(
        SignUp({.Username = std::move(username), .TempEmailHold = std::move(email), .TempPasswordHold = std::move(password)}));
}

// It asks anew for each request: the local server may have ended with another front end that had started it.
std::string AccountManager::Api() const {
    return apiUrl.empty() ? HostedServices::Url() + "/api" : LocalServers::Ensure("services", apiUrl);
}

bool AccountManager::MaySendPassword(WayIn way) {
    if (allowsPlainHttp || HostedServices::AllowsPlainHttp() || IsSafeForSecrets(Api())) return true;
    Log::Error("The password is not sent to {}. Use https, or set allowsPlainHttp of the AccountManager.", Api());
    OnFailed(way, "The connection to the server is not safe for a password.");
    return false;
}

Routine AccountManager::LogIn(AuthenticateRequest credentials) {
    HttpResponse response;
    co_await Post(Api() + "/Login/CheckAuthentication", credentials, "Password", response);
    if (response.Status != Ok) {
        if (response.Failed()) Log::Error("{}", response.Error);
        else Log::Error("Login failed with status code of: {}. Response: {}", response.Status, response.Body);
        co_return OnFailed(WayIn::Login, SentenceFor(response));
    }
    Log::Detail("Login successful! Response: {}", response.Body);
    std::string why;
    const std::optional<LoginResponse> answer = ReadRecord<LoginResponse>(response.Body, why);
    if (!answer) {
        Log::Error("The answer to the login cannot be read: {}", why);
        co_return OnFailed(WayIn::Login, Unreadable);
    }
    Log::Detail("Userid : {}, Username {}", answer->id, answer->username);
    setupAccountData.id = answer->id;
    setupAccountData.username = answer->username;
    if (_authenticationManager) {
        _authenticationManager->RememberMe(answer->username, credentials.Password);
        _authenticationManager->RememberID(answer->id);
    }
    co_await FetchPlayerData(answer->id, WayIn::Login);
}

Routine AccountManager::SignUp(TempAccountData account) {
    HttpResponse response;
    co_await Post(Api() + "/EmailConfirmation/InitialAccountCreation", account, "TempPasswordHold", response);
    if (response.Failed()) {
        Log::Error("An error occurred: {} - Response: {}", response.Error, response.Body);
        if (response.Status == Conflict) Log::Error("Username already taken.");
        co_return OnFailed(WayIn::SignUp, SentenceFor(response));
    }
    Log::Information("Account created successfully. Check your email to confirm your account.");
    if (_authenticationManager) _authenticationManager->RememberMe(account.Username, account.TempPasswordHold);
    co_await PollConfirmation(account.Username);
}

Routine AccountManager::PollConfirmation(std::string username) {
    const std::string url = Api() + "/EmailConfirmation/IsEmailConfirmed/" + UrlEscaped(username);
    for (int polls = 0; polls < MostPolls; ++polls) {
        Log::Detail("Polling URL: {}", url);
        HttpResponse response;
        co_await Get(url, response);
        if (response.Failed()) {
            Log::Error("Error checking email confirmation: {}", response.Error);
            co_return OnFailed(WayIn::SignUp, "The server does not answer. Follow the link in your mail, then log in.");
        }
        if (response.Status == Ok) Log::Detail("Server Response: {}", response.Body);
        else Log::Error("Unexpected response code {}: {}", response.Status, response.Body);
        if (response.Status == Ok && ReadsAsTrue(response.Body)) {
            Log::Information("Email has been confirmed!");
            co_await FetchAccountId(username);
            co_return;
        }
        if (polls == 0 && _authenticationManager) _authenticationManager->ShowEmailVerificationArea();
        co_await Seconds(SecondsBetweenPolls);
    }
    Log::Warning("Max retries reached. Stopping email confirmation polling.");
    OnFailed(WayIn::SignUp, "Your account is not confirmed yet. Follow the link in your mail, then log in.");
}

Routine AccountManager::FetchAccountId(std::string username) {
    HttpResponse response;
    co_await Get(Api() + "/AccountData/GetAccountIdFromUsername/" + UrlEscaped(username), response);
    if (response.Failed()) Log::Error("Error fetching account ID : {}", response.Error);
    if (response.Status != Ok) {
        Log::Error("Unexpected response code {} : {}", response.Status, response.Body);
        co_return OnFailed(WayIn::SignUp, SentenceFor(response));
    }
    const std::optional<int> id = ParseDecimal(Trimmed(response.Body));
    if (!id) {
        Log::Error("The account ID is no number: {}", response.Body);
        co_return OnFailed(WayIn::SignUp, Unreadable);
    }
    Log::Detail("Fetched account ID : {}", *id);
    setupAccountData.id = *id;
    setupAccountData.username = username;
    if (_authenticationManager) _authenticationManager->RememberID(*id);
    co_await FetchPlayerData(*id, WayIn::SignUp);
}

Routine AccountManager::FetchPlayerData(int accountId, WayIn way) {
    const std::string url = fmt::format("{}/PlayerData/{}/GetPlayerData", Api(), accountId);
    Log::Detail("Fetching player data from URL: {}", url);
    HttpResponse response;
    co_await Get(url, response);
    if (response.Status != Ok) {
        if (response.Failed()) Log::Error("Error fetching PlayerData: {}. Response: {}", response.Error, response.Body);
        else Log::Error("Unexpected response code {}: {}", response.Status, response.Body);
        co_return OnFailed(way, SentenceFor(response));
    }
    Log::Detail("Successfully fetched player data: {}", response.Body);
    std::string why;
    const std::optional<PulledPlayerData> data = ReadRecord<PulledPlayerData>(response.Body, why);
    if (!data) {
        Log::Error("The player data cannot be read: {}", why);
        co_return OnFailed(way, Unreadable);
    }
    setupAccountData.playerData = *data;
    Scenes::Load("MainMenu");
    Log::Detail("All is complete, displaying front end.");
    StopRoutines();  // a poll that still runs would change the account and the scene in the middle of a game
}

}  // namespace game
