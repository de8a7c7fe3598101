/*
 * Brings players on different machines into one game. To invite, it starts the game's local
 * server, signals it to open and asks it by HTTP for the line that friends type; to join, it calls
 * the servers that such a line may mean and remembers the one it chose in `joined`. From then on
 * FindServer gives the friend's address in place of the local server's, until Leave. The routines
 * wait across frames, so `invitations` can change under them, and they look their entry up again
 * after waiting.
 */
#include "engine/net/Friends.h"

#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/RunPart.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/Http.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"
#include "engine/net/Endpoints.h"
#include "engine/net/Network.h"
#include "engine/net/connections/Line.h"

#include <arpa/inet.h>
#include <fmt/core.h>
#include <netdb.h>

#include <list>
#include <map>

namespace engine {

namespace {

// Made at the first call, so that entries can register themselves before main, in whatever order
// their files are initialized.
std::vector<SharedGame>& Games() {
    static std::vector<SharedGame> games;
    return games;
}

struct Joined {
    std::string Command;
    ServerAddress Server;
};
// Empty unless the player has joined a friend. It holds one server, for the one command it belongs
// to.
PerPeer<std::optional<Joined>> joined;

struct Invitation {
    int Port = 0;      // by which the local server is known
    std::string Line;  // empty until it is open
};
// An entry means that the player wants to invite; erasing it is how StopInviting tells a waiting
// OpenToFriends to give up. The transparent comparison allows a search by string_view.
PerPeer<std::map<std::string, Invitation, std::less<>>> invitations;  // by the server's command
PerPeer<std::string> ownName;                                         // that takes the place of this machine's address there

// Kept after it was told, so that a server that opens later, or is started anew, can hear it as
// well.
PerPeer<std::string> playedScene;
PerPeer<std::list<HttpCall>> tellings;  // of that scene, on their way

// Nobody waits for the answer. A call has to live until it is done, so each stays in the list and
// the finished ones are cleared away at the next telling.
void TellPlayedScene(int port) {
    std::erase_if(*tellings, [](const HttpCall& each) { return each.IsDone(); });
    tellings->emplace_back(HttpRequest{.Method = "PUT",
                                       .Url = fmt::format("http://127.0.0.1:{}/scene", port),
                                       .Body = *playedScene,
                                       .ContentType = "text/plain"});
}

// Where the local server answers by HTTP, once it runs. A peer that keeps nothing shares its server with nobody, so that takes
// a free port.
std::string StartOwnServer(const std::string& command, int usualPort) {
    const int port = Peer::Current().DataFolder().empty() ? 0 : usualPort;
    return LocalServers::Ensure(command, fmt::format("http://127.0.0.1:{}", port), LocalServers::Hears::Datagrams);
}

// Nothing means that the question failed, while an empty text is an answer; OpenToFriends relies
// on the difference. The caller's `answer` has to outlive the routine, which holds where it is
// awaited.
Routine Ask(std::string url, std::optional<std::string>& answer) {
    HttpRequest question;
    question.Url = std::move(url);
    const HttpCall call(std::move(question));
    co_await Until([&] { return call.IsDone(); });
    answer = call.Response().Failed() ? std::nullopt : std::optional(call.Response().Body);
}

// A server opens in its next frames, and then has a line to tell. It hears of it by a signal, which an opposite one that waits
// beside it can overrule, so that is repeated. An older program's has no line to tell, and would end of the signal.
Routine OpenToFriends(std::string command, std::string url) {
    constexpr double Patience = 5;
    // A new entry starts with port 0, so 0 means that no server was known before. If the server
    // has moved, the one at the former port is told to stop inviting.
    const int port = Url::Parse(url).value_or(Url()).Port, former = std::exchange((*invitations)[command].Port, port);
    if (former != 0 && former != port) LocalServers::Invite(former, /*doesInvite=*/false);
    std::optional<std::string> told;
    co_await Ask(url + "/line", told);
    // Goes on while the server answers with an empty line. It ends with a real line, a failed
    // question, a withdrawn invitation or after 5 s.
    for (const double end = Uptime() + Patience; told && told->empty() && invitations->contains(command) && Uptime() < end;) {
        LocalServers::Invite(port, /*doesInvite=*/true);
        co_await NextFrame();
        co_await Ask(url + "/line", told);
    }
    std::string line = told.value_or("");
    // Replaces what stands before the first colon or space: with the name "newhost",
    // "oldhost:7000" becomes "newhost:7000". The port and all that follows stay.
    if (!line.empty() && !ownName->empty()) line.replace(0, line.find_first_of(": "), *ownName);
    // Searched only now, since the entry may have been erased during the waits above.
    const auto invitation = invitations->find(command);
    if (line.empty() || invitation == invitations->end()) co_return;
    // Told even if the line is the same, because the server behind it may be a new process that
    // knows no scene.
    TellPlayedScene(port);
    // KeepInviting may come here again and again; the player reads the line once, until it
    // changes.
    if (invitation->second.Line == line) co_return;
    invitation->second.Line = line;
    Log::Information("Friends choose \"Join a friend\" in the start menu, and type {}", line);
}

// Empty when there is no such machine.
std::string NumberOf(const std::string& host) {
    // Takes the first IPv4 address that the system finds. inet_ntoa writes to a buffer that its
    // next call reuses, so the text is copied at once.
    addrinfo* found = nullptr;
    const addrinfo wish{.ai_family = AF_INET};
    if (::getaddrinfo(host.c_str(), nullptr, &wish, &found) != 0) return "";
    const std::string number = ::inet_ntoa(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr);
    ::freeaddrinfo(found);
    return number;
}

// One of the servers that a friend's machine may run.
struct Call {
    SharedGame Game;
    ServerAddress Server;
    MessageClient Line;
    bool HasOpened = false;
    std::string WhyClosed;
    std::optional<std::string> PlayedScene;

    // The handlers keep `this`, so a Call must never be moved or copied. That is why they are
    // built in place in a std::list.
    Call(const SharedGame& game, ServerAddress server) : Game(game), Server(std::move(server)) {
        Line.OnOpened.Add([this](NetworkConnection& server) {
            // Stays true after the line has closed. So a server that ends the line at the question
            // still counts as one that can be joined.
            HasOpened = true;
            server.Send(net::AskForPlayerMessage{});
        });
        NetworkClient::IgnoreObjects(Line);  // a server of objects tells its scene first
        Line.Handle<net::PlayerIsInMessage>(nullptr, [this](const auto& told) { PlayedScene = told.Scene; });
        // WhyClosed also marks the call as over, so a close without a reason gets a text of its
        // own.
        Line.OnClosed.Add([this](const NetworkConnection& end) { WhyClosed = end.CloseReason().value_or("it has ended"); });
        if (!Line.Connect({.Address = Server.Host, .Port = Server.Port, .Key = Server.Key})) WhyClosed = "it has no address";
    }
    // An older program's server closes the line at the question.
    bool IsOver() const { return PlayedScene || !WhyClosed.empty(); }
};

// A port in the line belongs to one game.
std::list<Call> CallServers(const SharedGame& wanted, const std::string& line) {
    std::list<Call> calls;
    // The line must have passed WhatIsWrong, as the result is used unchecked. The -1 stands in
    // where the line names no port.
    const int port = ServerAddress::Parse(line, -1)->Port;
    const auto isOf = [port](const SharedGame& game) { return LocalServers::IsPortOf(game.UsualPort, port); };
    for (const SharedGame& game : Games()) {
        const bool isWanted = game.Command == wanted.Command;
        // Without a port, each game is called at its usual one. With a port, the games it belongs
        // to are called, even if the player wanted another; a port that no game claims, say 9999,
        // is tried for the wanted game.
        const bool isCalled = port == -1 || isOf(game) || (isWanted && std::ranges::none_of(Games(), isOf));
        if (isCalled) calls.emplace_back(game, *ServerAddress::Parse(line, game.UsualPort));
    }
    return calls;
}

std::string WhyNobodyCame(const SharedGame& wanted, const std::list<Call>& calls) {
    const auto call = std::ranges::find(calls, wanted.Command, [](const Call& each) { return each.Game.Command; });
    // Needs at least one call. The wanted game was not called when the port belongs to another,
    // and then the first call has to explain the failure.
    const Call& asked = call == calls.end() ? calls.front() : *call;
    const std::string& host = asked.Server.Host;
    if (asked.WhyClosed == MessageClient::HasAnotherKey) {
        return fmt::format("Another machine answers at {} than the one that made this line. Ask your friend for the line anew.",
                           host);
    }
    if (!asked.WhyClosed.empty()) return fmt::format("{} lets nobody in now: {}.", host, asked.WhyClosed);
    return fmt::format(
        "Nobody answers at {}. Does the game still run there, with \"Invite friends\" chosen, and does a firewall let UDP port {} "
        "through?",
        host, asked.Server.Port);
}

class FriendsPart : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan&) override { *ownName = options.Text("--address", ""); }
};

// After the open world's server, which has such an option of its own.
RUN_PART(FriendsPart, 76,
         "  --address NAME      under which friends on other machines reach this one; else it finds out by itself\n");

}  // namespace

SharedGameEntry::SharedGameEntry(const SharedGame& game) { Games().push_back(game); }

std::span<const SharedGame> SharedGame::All() { return Games(); }

// Null when no game has the scene. The pointer leads into the list, so it holds until another game
// is registered.
const SharedGame* SharedGame::Find(std::string_view scene) {
    const auto found = std::ranges::find(Games(), scene, &SharedGame::Scene);
    return found == Games().end() ? nullptr : &*found;
}

namespace Friends {

Routine FindServer(std::string command, int usualPort, std::string& address) {
    // A friend's server takes precedence, and then no local one is started.
    if (const std::optional<ServerAddress> server = ServerOfFriend(command)) {
        address = server->Text();
        co_return;
    }
    co_await NextFrame();
    co_await NextFrame();
    const std::string url = StartOwnServer(command, usualPort);
    std::optional<std::string> answer;
    if (!LineOf(command).empty()) co_await OpenToFriends(command, url);  // it may have crashed, and the next one be elsewhere
    co_await Ask(url, answer);
    // Empty when the server did not answer, which is all the caller learns of a failure.
    address = answer.value_or("");
}

// Works through FindServer's side effects: it ensures that the server runs and opens it again if
// need be. The address is not used. Without a line, or while the player is in a friend's game of
// this command, nothing happens.
Routine KeepInviting(std::string command, int usualPort) {
    std::string address;
    if (!LineOf(command).empty()) co_await FindServer(command, usualPort, address);
}

Routine Invite(SharedGame game, Answer& answer) {
    const std::string command(game.Command);
    // Filled in at once, so whoever shows the answer knows the game before IsDone.
    answer.Game = game;
    co_await NextFrame();
    co_await NextFrame();
    (*invitations)[command].Line.clear();
    if (ownName->empty() && OwnAddress() == "127.0.0.1") answer.Trouble = "This machine is in no network.";
    else co_await OpenToFriends(command, StartOwnServer(command, game.UsualPort));
    // OpenToFriends returns no result; a line in the invitation is the sign that it worked.
    if (answer.Trouble.empty() && LineOf(command).empty())
        answer.Trouble = "The game's server on this machine can't be opened to others.";
    answer.IsDone = true;
    // A failed attempt leaves no invitation behind, or TellWhatIsPlayed and FindGuests would go on
    // asking its port.
    if (!answer.Trouble.empty()) StopInviting(game);
}

void StopInviting(const SharedGame& game) {
    const auto invitation = invitations->find(game.Command);
    if (invitation == invitations->end()) return;
    LocalServers::Invite(invitation->second.Port, /*doesInvite=*/false);
    invitations->erase(invitation);
}

// Asks all invited servers at once and waits at most 1 s. Without invitations it is done
// immediately, and `found` is false.
Routine FindGuests(bool& found) {
    constexpr double Patience = 1;
    std::list<HttpCall> calls;
    for (const auto& [command, invitation] : *invitations)
        calls.emplace_back(HttpRequest{.Url = fmt::format("http://127.0.0.1:{}/guests", invitation.Port)});
    const double end = Uptime() + Patience;
    co_await Until([&] { return Uptime() > end || std::ranges::all_of(calls, &HttpCall::IsDone); });
    // IsDone comes first, since the time may have run out with calls still under way. Those and
    // the failed ones count as having no guests, as does the answer "0".
    found = std::ranges::any_of(
        calls, [](const HttpCall& call) { return call.IsDone() && !call.Response().Failed() && call.Response().Body != "0"; });
}

// Empty without an invitation, and also while its server has not opened yet.
std::string LineOf(std::string_view command) {
    const auto invitation = invitations->find(command);
    return invitation == invitations->end() ? "" : invitation->second.Line;
}

void TellWhatIsPlayed(std::string scene) {
    *playedScene = std::move(scene);
    for (const auto& [command, invitation] : *invitations) TellPlayedScene(invitation.Port);
}

Routine Join(SharedGame game, std::string line, Answer& answer) {
    // Both count from the start of the calls. If a line opens after 0.5 s, the others have until 2
    // s; if none opens, the wait lasts 5 s.
    constexpr double Patience = 5, PatienceOnceHeard = 2;
    // Comes before any check, so a failed attempt also leaves the former friend's game.
    Leave();
    answer.Trouble = ServerAddress::WhatIsWrong(line);
    const std::string host = answer.Trouble.empty() ? ServerAddress::Parse(line, game.UsualPort)->Host : "";
    const std::string number = NumberOf(host);
    if (answer.Trouble.empty() && number.empty()) answer.Trouble = fmt::format("There is no machine called {}.", host);
    answer.IsDone = !answer.Trouble.empty();
    if (answer.IsDone) co_return;

    std::list<Call> calls = CallServers(game, line);
    const auto isOpen = [&](std::string_view scene) {
        return std::ranges::find_if(calls, [&](const Call& call) { return call.HasOpened && call.Game.Scene == scene; });
    };
    const auto patience = [&] { return std::ranges::any_of(calls, &Call::HasOpened) ? PatienceOnceHeard : Patience; };
    for (const double start = Uptime(); Uptime() < start + patience();) {
        co_await NextFrame();
        // These clients get no frame of their own; without these calls no line would open and no
        // answer arrive.
        for (Call& call : calls) call.Line.Receive(), call.Line.Flush();
        const auto wanted = isOpen(game.Scene);
        // No need to wait longer once the wanted server has opened and then answered or closed, or
        // when all calls are over.
        if ((wanted != calls.end() && wanted->IsOver()) || std::ranges::all_of(calls, &Call::IsOver)) break;
    }
    for (const Call& call : calls) {
        // The friend's scene counts if the server of its game has opened too. Otherwise there
        // would be nothing there to join.
        if (call.PlayedScene && isOpen(*call.PlayedScene) != calls.end()) answer.PlayedScene = *call.PlayedScene;
    }
    // The game that the player chose goes first, then the one the friend is playing, then any that
    // opened. So answer.Game may differ from the game that was asked for.
    auto found = isOpen(game.Scene);
    if (found == calls.end()) found = isOpen(answer.PlayedScene);
    if (found == calls.end()) found = std::ranges::find_if(calls, &Call::HasOpened);
    answer.IsDone = true;
    if (found == calls.end()) {
        answer.Trouble = WhyNobodyCame(game, calls);
        co_return;
    }
    answer.Game = found->Game;
    // Where both play on one machine, the friend's end doesn't end this game.
    if (number.starts_with("127.") || number == OwnAddress(number)) LocalServers::Keep(found->Server.Port);
    *joined = {std::string(found->Game.Command), found->Server};
}

// Forgets the server and touches no connection; the next FindServer then goes to the local one.
void Leave() { joined->reset(); }

// Other commands get nothing, so a game that was not joined keeps to its local server.
std::optional<ServerAddress> ServerOfFriend(std::string_view command) {
    return *joined && (*joined)->Command == command ? std::optional((*joined)->Server) : std::nullopt;
}

std::string HostOf(std::string_view command) {
    const std::optional<ServerAddress> server = ServerOfFriend(command);
    return server ? server->Host : "";
}

}  // namespace Friends

}  // namespace engine
