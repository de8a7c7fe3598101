/*
 * Decides which connections may enter the instance they name, and carries that decision to both
 * sides. The client sends its token and the name, the server marks the connection, has the account
 * looked up and, once the answer is there, checks for a double login and for room. The code goes
 * back to the client before the connection is accepted or rejected. An accepted one carries an
 * Admission in its Data, which counts as its seat when later ones are judged.
 */
#include "game/world/CustomNetAuthenticator.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/RateLimit.h"
#include "engine/scene/Describe.h"
#include "game/screens/PlayerText.h"
#include "game/world/Instance.h"

#include <set>

namespace game {

COMPONENT(CustomNetAuthenticator) {}

namespace {

using Authenticator = CustomNetAuthenticator;

struct Asking {};  // the mark of a connection whose token is being looked up

PerPeer<std::optional<RateLimit>> openings;  // of worlds, by address: each costs the server a long frame

// Seats are counted by admissions, not by players: a client's player comes a round trip after its answer.
uint8_t CodeFor(const NetworkConnection& client, const Account& account, const std::string& instanceName) {
    // The names of the instances that exist or have somebody admitted to them, and of those to
    // which this address has been admitted. The views borrow from the map's keys and from the
    // admissions, so neither may change while they are in use.
    std::set<std::string_view> instances, ofAddress;
    for (const auto& [name, instance] : *Instance::instances) {
        // A player outlives its connection until the frame ends. One account could else found many instances in a frame.
        if (instance && instance->players.contains(account.Id)) return Authenticator::AlreadyPlaying;
        instances.insert(name);
    }
    int seated = 0, neighbours = 0;
    bool wereFirst = false;  // the neighbours: of those who are there now
    for (NetworkConnection* each : NetworkServer::Messages().Admitted()) {
        const Admission* other = Admission::Of(*each);
        if (!other) continue;
        // This catches an account that is admitted but has no player yet, which the loop above
        // cannot see.
        if (other->Account.Id == account.Id) return Authenticator::AlreadyPlaying;
        instances.insert(other->InstanceName);
        const bool isNeighbour = each->Address() == client.Address(), isThere = other->InstanceName == instanceName;
        if (isNeighbour) ofAddress.insert(other->InstanceName);
        if (isThere && seated++ == 0) wereFirst = isNeighbour;
        neighbours += isThere && isNeighbour;
    }
    // At least one, even if the division gives 0. A maximum of 8 for an address and 2 connections
    // for a world would give 4.
    const int mostOfAddress = std::max(1, NetworkManager::Active()->maxOfOneAddress / Instance::ConnectionsForAWorld);
    const auto mayOpen = [&] {
        if (!*openings) openings->emplace(Rate{.Tries = mostOfAddress, .Seconds = 60});
        // Take comes last because it uses up a try, which a request that fails on the counts
        // should not cost.
        return std::ssize(instances) < Instance::MaxNumOfInstances && std::ssize(ofAddress) < mostOfAddress &&
               (*openings)->Take(client.Address(), Uptime());
    };
    // An address that has its share in the instance gets no more seats there, unless the first
    // connection counted in it was its own. With a share of 2, a third neighbour is refused where
    // a stranger was counted first, but may join where a neighbour was.
    const bool partsFriends = neighbours >= mostOfAddress && !wereFirst;
    const bool hasRoom = IsWorldName(instanceName) && seated < Instance::MaxNumOfPlayersPerInstance && !partsFriends &&
                         (instances.contains(instanceName) || mayOpen());
    return hasRoom ? Authenticator::Admitted : Authenticator::NoRoom;
}

}  // namespace

// The cast gives null while Data is empty or holds only the mark Asking, so a connection has no
// admission before it is accepted.
Admission* Admission::Of(NetworkConnection& client) { return std::any_cast<Admission>(&client.Data); }

std::string CustomNetAuthenticator::Explain(uint8_t code) {
    switch (code) {
        case UnknownToken:
            return "the server does not know this account";
        case NoRoom:
            return "there is no room in that instance, or none for another, or not for more players of one address, or its name "
                   "is not allowed";
        case AlreadyPlaying:
            return "this account is already playing";
        default:
            return fmt::format("the server has refused with the code {}", code);
    }
}

// The server

void CustomNetAuthenticator::OnStartServer() {
    NetworkServer::Messages().Handle<RequestMessage>(
        this, [this](NetworkConnection& client, const RequestMessage& request) { OnRequestMessage(client, request); },
        MessageServer::From::Anybody);
}

void CustomNetAuthenticator::OnStopServer() { NetworkServer::Messages().RemoveHandler<RequestMessage>(); }

void CustomNetAuthenticator::OnRequestMessage(NetworkConnection& client, const RequestMessage& request) {
    if (client.Data.has_value()) throw BadMessage("it asks twice to be let in");
    // Set before the lookup, which may take several frames, so that a second request cannot start
    // another one meanwhile.
    client.Data = Asking();
    if (!Accounts) return Decide(client, std::nullopt, request.instanceName);
    // The connection may have closed or gone by the time of the answer, so it is held by a
    // reference and checked then. The name is copied, as the request does not last that long.
    Accounts->Find(request.token, [asker = Ref(client), name = request.instanceName](const std::optional<Account>& account) {
        if (asker && asker->IsOpen()) Decide(*asker, account, name);
    });
}

void CustomNetAuthenticator::Decide(NetworkConnection& client, const std::optional<Account>& account,
                                    const std::string& instanceName) {
    const uint8_t code = account ? CodeFor(client, *account, instanceName) : UnknownToken;
    client.Send(ResponseMessage{code});
    if (code != Admitted) {
        Log::Information("Connection {} ({}) is refused: {}", client.Id(), client.Address(), Explain(code));
        return ServerReject(client);
    }
    // Must come before the acceptance: the manager reads the admission when it adds the player,
    // and throws without one.
    client.Data = Admission{*account, instanceName};
    ServerAccept(client);
}

// The client

void CustomNetAuthenticator::OnStartClient() { NetworkClient::Messages().Handle<ResponseMessage>(this, OnResponseMessage); }

void CustomNetAuthenticator::OnStopClient() { NetworkClient::Messages().RemoveHandler<ResponseMessage>(); }

void CustomNetAuthenticator::OnClientAuthenticate() {
    NetworkClient::Messages().Send(RequestMessage{*local_token, *local_instanceName});
}

void CustomNetAuthenticator::OnResponseMessage(const ResponseMessage& response) {
    Log::Detail("CustomNetAuthenticator->OnResponseMessage->msg.code: {}", response.code);
    // Raised before the client is accepted or rejected, so that the manager has noted a refusal
    // before the connection ends.
    OnResponseMessageAction->Raise(response);
    response.code == Admitted ? ClientAccept() : ClientReject();
}

}  // namespace game
