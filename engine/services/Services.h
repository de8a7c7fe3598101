#pragma once

#include "engine/services/Task.h"

#include <optional>
#include <string>
#include <variant>

// The client side of the command `services`. All state belongs to the current peer and outlives its scenes.
namespace engine {

struct ServicesSettings {
    std::string Url = "http://127.0.0.1:5226";  // the account API lies below it, at "/api"
    bool AllowsPlainHttp = false;               // passwords, keys and tokens may go to another machine without https
};

namespace HostedServices {

void Configure(ServicesSettings settings);
// Where the services answer. It starts the local server if they lie on this machine and do not answer.
const std::string& Url();
bool AllowsPlainHttp();

}  // namespace HostedServices

struct GamesPlayer {
    std::string Id, DisplayName;
    std::optional<std::string> AvatarUrl;  // a PNG of 96 x 96
};

// The games sign-in: it knows a machine by a random key in the peer's data folder.
namespace GamesSignIn {

void Activate(bool logsDebugLines = false);
Task<GamesPlayer> SignIn();          // silently
Task<GamesPlayer> SignInManually();  // on the player's wish
bool IsSignedIn();
const std::optional<GamesPlayer>& Player();
Task<std::string> RequestAccessCode();  // always a fresh one; it works once, within 60 s

}  // namespace GamesSignIn

struct HostedUser {
    std::string Id, DisplayName;
    std::string Email;  // empty: neither way of signing in knows one
};

// The hosted sign-in, whose user owns a profile.
namespace HostedAuth {

Task<HostedUser> SignInWithCode(const std::string& accessCode);
Task<HostedUser> SignInAnonymously();  // the same user again on the same machine
// From now on the code's games identity signs in as the current user. It fails without a current user, and when the
// identity belongs to another one.
Task<HostedUser> LinkWithCode(const std::string& accessCode);
const std::optional<HostedUser>& CurrentUser();

}  // namespace HostedAuth

// The profile database. A location is "users/<user id>/<record>", and only the current user's open. A record is JSON of
// at most 8 KB and comes back to the byte. A peer's reads and writes of one location take effect in the order made.
namespace ProfileDatabase {

Task<std::optional<std::string>> Read(const std::string& location);  // none: nothing is stored there
Task<std::monostate> Write(const std::string& location, std::string json);
// Blocks until all writes have ended, or for so many real seconds. The end of a run of the game calls it, after the last
// destruction hook. False, after a warning, when some are still open.
bool WaitForWrites(double seconds = 2);

}  // namespace ProfileDatabase

// An advertisement of the house: words and an icon, and nothing that could be run or opened.
struct HouseAd {
    std::string Icon, Text;
    float Seconds = 0;  // for which it is to be seen
    std::string RewardType;
    double RewardAmount = 0;
};

namespace HouseAds {

// One of the unit's, if there is one with that keyword.
Task<HouseAd> Load(const std::string& unitId, const std::string& keyword = "any");

}  // namespace HouseAds

enum class ServiceCall { GamesSignIn, AccessCode, SignInWithCode, SignInAnonymously, Link, Read, Write, LoadAd };

// What a test wants of a kind of call. One that is to be cancelled or to fail never reaches the server.
struct ServiceFault {
    TaskState Outcome = TaskState::Completed;  // completed: as the server answers
    std::string Error = "The service does not answer";
    int DelayFrames = 0;  // before it is sent, or ends
};

namespace HostedServices {

void SetFault(ServiceCall call, std::optional<ServiceFault> fault);  // for all later calls of this peer; none ends it

}  // namespace HostedServices

}  // namespace engine
