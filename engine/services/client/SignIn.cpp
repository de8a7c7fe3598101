/*
 * Signs in the machine's player and the hosted user, and keeps both in `signIn`. Each sign-in is a
 * job whose reader, BecomePlayer or BecomeUser, stores the result when the answer comes. JobOfUser
 * lends the session stored there to later jobs, so a user has to be signed in before those are
 * made.
 */
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/services/client/Jobs.h"

namespace engine {

namespace {

struct SignInState {
    bool LogsDebugLines = false;
    std::optional<GamesPlayer> Player;
    std::optional<HostedUser> User;
    // A new sign-in puts another session here and leaves the old one unchanged, so open jobs keep
    // the user they were made for.
    std::shared_ptr<Session> OfUser;
};
PerPeer<SignInState> signIn;

// Throws std::bad_optional_access if the body is no JSON or lacks the member, which StartTask
// reports as a failed task.
std::string TextIn(const HttpResponse& response, std::string_view member) {
    return Json::Parse(response.Body).value()[member].AsText().value();
}

GamesPlayer BecomePlayer(const HttpResponse& response) {
    const GamesPlayer player{TextIn(response, "id"), TextIn(response, "name"),
                             HostedServices::Url() + TextIn(response, "avatar")};
    if (signIn->LogsDebugLines) Log::Detail("The games sign-in knows this machine as {}", player.DisplayName);
    return signIn->Player.emplace(player);
}

HostedUser BecomeUser(const HttpResponse& response) {
    const HostedUser user{.Id = TextIn(response, "user"), .DisplayName = TextIn(response, "name")};
    // All members are read before anything is stored. An answer without a token throws here and
    // leaves the former session and user together.
    signIn->OfUser = std::make_shared<Session>(user.Id, TextIn(response, "token"));
    return signIn->User.emplace(user);
}

std::string CodeIn(const HttpResponse& response) { return TextIn(response, "code"); }

ServiceJob JobWithCode(ServiceCall kind, std::string path, const std::string& code) {
    return {.Kind = kind, .Path = std::move(path), .Body = Json::Object({{"code", code}}).Write()};
}

}  // namespace

ServiceJob JobOfUser(ServiceJob job) {
    job.As = signIn->OfUser;
    // The caller still gets a task, which fails with this text without a request.
    if (!job.As) job.Refusal = "Nobody is signed in";
    return job;
}

void GamesSignIn::Activate(bool logsDebugLines) { signIn->LogsDebugLines = logsDebugLines; }

Task<GamesPlayer> GamesSignIn::SignIn() {
    return StartTask(JobWithKey(ServiceCall::GamesSignIn, "/games/sign-in"), BecomePlayer);
}

// The key is all that the service asks for, so there is nothing to ask the player.
Task<GamesPlayer> GamesSignIn::SignInManually() { return SignIn(); }

bool GamesSignIn::IsSignedIn() { return signIn->Player.has_value(); }

const std::optional<GamesPlayer>& GamesSignIn::Player() { return signIn->Player; }

Task<std::string> GamesSignIn::RequestAccessCode() {
    ServiceJob job = JobWithKey(ServiceCall::AccessCode, "/games/code");
    if (!IsSignedIn()) job.Refusal = "The player is not signed in to the games service";
    return StartTask(std::move(job), CodeIn);
}

Task<HostedUser> HostedAuth::SignInWithCode(const std::string& accessCode) {
    return StartTask(JobWithCode(ServiceCall::SignInWithCode, "/auth/code", accessCode), BecomeUser);
}

Task<HostedUser> HostedAuth::SignInAnonymously() {
    return StartTask(JobWithKey(ServiceCall::SignInAnonymously, "/auth/anonymous"), BecomeUser);
}

Task<HostedUser> HostedAuth::LinkWithCode(const std::string& accessCode) {
    // The job carries the present user's token, but its answer goes through BecomeUser and
    // replaces both the session and the user.
    return StartTask(JobOfUser(JobWithCode(ServiceCall::Link, "/auth/link", accessCode)), BecomeUser);
}

const std::optional<HostedUser>& HostedAuth::CurrentUser() { return signIn->User; }

}  // namespace engine
