/*
 * Signs players in, tells them where worlds are, and keeps for game servers what their players
 * have. A connection first shows a key, by which Greet makes it a Player or a GameServer, and
 * later messages are checked against that. Frame drives everything: it receives messages, runs
 * finished password hashes and repeats what the database refused, all inside one store frame, and
 * sends the answers afterwards. An account passes from signedIn_ and its token to a server's entry
 * in accounts_, while serving_, lostAt_ and leavers_ settle whether an earlier server still has a
 * claim on it.
 */
#include "game/online/master/WorldMaster.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/base/Version.h"
#include "game/online/AccountRules.h"
#include "game/online/MasterServer.h"
#include "game/world/Instance.h"

namespace game {

namespace {

constexpr int MostConnections = 3900;  // ENet ends at 4,095, with those that come and go
// What a player sends is short. A game server has up to 512 players, whose slots may all change.
constexpr TrafficLimits PlayerLimits{.BytesPerSecond = 20'000, .MessagesPerSecond = 50, .LongestMessage = 4'000},
    GameServerLimits{.BytesPerSecond = 20'000'000, .MessagesPerSecond = 20'000, .LongestMessage = 100'000};
// That is 65,536 bytes. Longer slots aren't taken, and the account's other values are saved
// without them.
constexpr size_t LongestSlots = 64 << 10;
constexpr double TimeToReturn = 5;         // seconds in which a lost game server may come back for its players
constexpr double TimeToRestart = 10 * 60;  // and in which the worlds with houses wait for it
// A token holds for ten minutes after its owner was last seen, and that is noted once a minute.
constexpr double TokenLifetime = 11 * 60, TokenRenewal = 60;
constexpr double ReturnLifetime = 90 * 24 * 3600;
constexpr const char* TooManyTries = "too many wrong tries. Try again in a minute";
constexpr const char* CannotKeep = "it can't keep accounts at the moment. Try again in a minute";
// The remainder is left for those who already have an account. With the limit of 1 << 30 bytes set
// below, sign-up ends at about 859 million.
constexpr double RoomForNewAccounts = 0.8;  // the share of the database's size up to which accounts are made

}  // namespace

// What is kept with a connection.
struct WorldMaster::Player {
    int32_t Account = 0;  // 0: not yet signed in
    // Nothing sets it back, so a connection gets one attempt to sign in, and another one needs a
    // new connection.
    bool IsAsking = false;
};
struct WorldMaster::GameServer {
    std::string Key;                             // its public one; empty until it says where it serves
    // It fills until the first report of worlds, which compares it with the accounts that the
    // database has on this server.
    std::set<int32_t> Returned;                  // those of its players that it has asked for on this connection
    std::optional<SaveInventoryPacket> Slots{};  // of the account that follows
};

// An address may always open at least one new world: where MostOfOneAddress is below
// ConnectionsForAWorld, the division gives 0 and max makes it 1.
WorldMaster::WorldMaster(WorldMasterOptions options)
    : options_(std::move(options)),
      store_(options_.DataFolder.empty() ? "" : options_.DataFolder + "/worldmaster.db", int64_t{1} << 30,
             options_.IsLocal ? Store::Damaged::IsSetAside : Store::Damaged::Throws),
      accounts_(store_, Secrets::ToHex(Secrets::Sha256(options_.GameServerKey))),  // older data folders have houses under it
      tokens_(store_, "player", TokenLifetime, /*mostOfOneOwner=*/1),
      returns_(store_, "return", ReturnLifetime),
      worlds_(std::max(1, options_.MostOfOneAddress / Instance::ConnectionsForAWorld)),
      wrongTries_(options_.WrongTries),
      newAccounts_(options_.NewAccounts),
      hashOfNobody_(Secrets::HashOfNoPassword(options_.PasswordCost)),
      startedAt_(Uptime()),
      hashers_(options_.HashingThreads) {
    if (MasterServerSettings::Current().connectionKey.empty())
        throw std::runtime_error("The master server doesn't listen without a connectionKey in World/MasterServer.asset");
    // A local master begins with nobody playing. Any other one keeps the entries, because game
    // servers may have played on and come back for their players.
    if (options_.IsLocal) Try([this] { accounts_.LeaveAll(); });
    RenewTokens();  // of those who have played on while there was no master server
    HandlePlayers();
    HandleGameServers();
    // Both kinds of message are taken from connections that aren't admitted yet, since Greet and
    // the sign-in are what admits them. The handlers are all in place before Listen.
    messages_.Handle<ConnectMessage>(
        nullptr, [this](NetworkConnection& client, const ConnectMessage& message) { Greet(client, message.Key); },
        MessageServer::From::Anybody);
    messages_.Handle<MasterDatagram>(
        nullptr, [this](NetworkConnection& client, const MasterDatagram& datagram) { handlers_.Run(client, datagram); },
        MessageServer::From::Anybody);
    messages_.OnClosed.Add([this](NetworkConnection& client) { Ended(client); });
    if (!messages_.Listen({.Address = options_.Host,
                           .Port = options_.Port,
                           .Key = options_.Key,
                           .MostConnections = MostConnections,
                           .MostOfOneAddress = options_.MostOfOneAddress,
                           .Limits = PlayerLimits}))
        throw std::runtime_error("The master server has not started");
}

// What a frame has answered leaves after all of it is on the disk.
void WorldMaster::Frame() {
    // A StoreError that comes out of the store's frame makes this false, and then Flush is left
    // out: nobody should hear that something is kept when it isn't.
    const bool isKept = Try([this] {
        store_.Frame([this] {
            // The clock jumps when it is set, or when the machine has slept.
            if (std::abs(options_.Now() - renewedAt_) >= TokenRenewal) RenewTokens();
            // Results of hashes write accounts, so they run inside the store's frame like the
            // messages. TryAgain runs in each frame, unless a write has failed within the last
            // second. That is also how waiting requests are looked at again.
            messages_.Receive();
            hashers_.RunResults();
            if (Uptime() >= nextTry_) TryAgain();
            worlds_.ForgetPromises(Uptime());
        });
    });
    if (isKept) messages_.Flush();
}

// Catches failures of the database only, so a BadMessage still gets through to whoever handles it.
// False means that the work isn't done: the caller has to keep it for later or tell the client. If
// writes fail without pause from second 100 on, the log gets a line at 100 and the next at 160,
// while attempts go on about once a second.
bool WorldMaster::Try(const std::function<void()>& work) {
    constexpr double Pause = 1, Quiet = 60;
    try {
        work();
        return true;
    } catch (const StoreError& error) {
        nextTry_ = Uptime() + Pause;
        if (Uptime() < nextComplaint_) return false;
        nextComplaint_ = Uptime() + Quiet;
        Log::Error("{}. Nobody can sign in until that ends. What players have is kept then", error.what());
        return false;
    }
}

void WorldMaster::TryAgain() {
    // Answer gives false for a request that must wait longer, and those stay in the list.
    std::erase_if(waiting_, [this](const Request& request) { return Answer(request); });
    // The map is emptied before the loop, because Leave puts an account back into leavers_ when it
    // fails again.
    for (const auto& [account, server] : std::exchange(leavers_, {})) Leave(account, server);
    NoteHouses();
}

// Of all who are signed in or play.
void WorldMaster::RenewTokens() {
    // The time is noted before the work, so after a failure the next attempt comes with the next
    // renewal, not in the next frame.
    renewedAt_ = options_.Now();
    // Those who play may have no connection here, so they are taken from the database, and the
    // ones who are signed in from signedIn_.
    std::vector<int32_t> seen = accounts_.Players();
    for (const auto& [account, client] : signedIn_) seen.push_back(account);
    Try([&] {
        for (const int32_t account : seen) tokens_.Renew(std::to_string(account), options_.Now());
    });
}

// Connections

void WorldMaster::Greet(NetworkConnection& client, const std::string& key) {
    // Data is set once and says for good what the connection is, which is why a second key is an
    // error.
    if (client.Data.has_value()) throw BadMessage("it shows two keys");
    if (Secrets::AreEqual(key, options_.GameServerKey)) {
        client.Data = GameServer();
        // The key is all that a game server has to show, so it is admitted at once and gets the
        // wide limits. A player keeps the narrow ones and is admitted in Accept.
        messages_.Admit(client);
        return messages_.SetLimits(client, GameServerLimits);
    }
    if (!Secrets::AreEqual(key, MasterServerSettings::Current().connectionKey)) throw BadMessage("its connection key is wrong");
    client.Data = Player();
}

void WorldMaster::Ended(NetworkConnection& client) {
    if (const Player* player = std::any_cast<Player>(&client.Data)) {
        const auto found = signedIn_.find(player->Account);
        // The entry goes only if it still belongs to this connection, so that the end of an old
        // one can't sign out a newer one.
        if (found != signedIn_.end() && found->second == &client) signedIn_.erase(found);
    }
    const GameServer* server = std::any_cast<GameServer>(&client.Data);
    const auto line = server ? gameServers_.find(server->Key) : gameServers_.end();
    if (line == gameServers_.end() || line->second != &client) return;  // it may have come again already
    gameServers_.erase(line);
    Log::Information("The game server {} has gone: {}", server->Key.substr(0, 8), client.CloseReason().value_or(""));
    worlds_.Lose(server->Key);
    serving_.erase(server->Key);
    // From here MayReturn counts the time in which the server can come back, both for its players
    // and for its houses.
    lostAt_[server->Key] = Uptime();
}

// Players

void WorldMaster::HandlePlayers() {
    // The handlers below call this even where they don't need the number, because it throws for
    // whoever isn't signed in.
    const auto accountAt = [](const NetworkConnection& client) {
        const Player* player = std::any_cast<Player>(&client.Data);
        if (!player || player->Account == 0) throw BadMessage("it asks before it is signed in");
        return player->Account;
    };
    handlers_.Add<AuthRequestPacket>([this](NetworkConnection& client, const AuthRequestPacket& request) {
        Player* player = std::any_cast<Player>(&client.Data);
        if (!player || std::exchange(player->IsAsking, true)) throw BadMessage("it can't sign in now");
        // SignIn queries the database directly, and a failure there ends up here. The client is
        // then told to try again, since its one attempt is spent.
        if (!Try([&] { SignIn(client, request); })) client.Close(CannotKeep);
    });
    handlers_.Add<StaySignedInPacket>([=, this](NetworkConnection& client, const StaySignedInPacket& packet) {
        const std::string account = std::to_string(accountAt(client));
        Try([&] {
            // A packet with a token gives that token up and gets no reply. An empty one asks for a
            // new token, which is sent back.
            if (!packet.Token.empty()) returns_.Redeem(packet.Token, options_.Now());
            else client.Send(MasterDatagram::Of(StaySignedInPacket{returns_.Issue(account, options_.Now())}));
        });
    });
    handlers_.Add<GetInstancesPacket>([=, this](NetworkConnection& client, const GetInstancesPacket&) {
        accountAt(client);
        if (!AwaitsOwnServer()) return ShowWorlds(client);
        // A client that asks repeatedly keeps one place in the list, and connections that no
        // longer exist are cleared out on the way.
        std::erase_if(readers_, [&](const Ref<NetworkConnection>& each) { return !each || each == &client; });
        readers_.emplace_back(client);
    });
    handlers_.Add<GetConnectionInfoPacket>([=, this](NetworkConnection& client, const GetConnectionInfoPacket& request) {
        accountAt(client);
        TakeTraveller({client, request.InstanceUniqueName});
    });
    handlers_.Add<QuickJoinPacket>([=, this](NetworkConnection& client, const QuickJoinPacket& request) {
        accountAt(client);
        TakeTraveller({client, request.InstanceUniqueName, /*IsForOthers=*/true});
    });
}

void WorldMaster::TakeTraveller(const Traveller& traveller) {
    if (!AwaitsOwnServer()) return ShowWay(traveller);
    // Only the last wish of a player counts, so he gets one answer when the server is ready, not
    // one for each click.
    std::erase_if(travellers_, [&](const Traveller& each) { return !each.Player || each.Player == traveller.Player; });
    travellers_.push_back(traveller);
}

void WorldMaster::ShowWay(const Traveller& traveller) {
    NetworkConnection& player = *traveller.Player;
    const int32_t account = std::any_cast<Player>(&player.Data)->Account;
    // The world is chosen when the answer is due, not when the question came, so those who waited
    // see what has opened meanwhile. Since it may differ from the wish, its name goes along with
    // the address.
    const std::string world = traveller.IsForOthers ? worlds_.WorldWithOthers(traveller.World, account) : traveller.World;
    const ConnectionInfoPacket way{AddressFor(world, player)};
    player.Send(traveller.IsForOthers ? MasterDatagram::Of(QuickJoinPacket{world}, way) : MasterDatagram::Of(way));
}

// While the server restarts that keeps the houses of a world, another one would open it with empty ground. A server that stays
// away is given up, until it comes again and names its houses.
std::string WorldMaster::AddressFor(const std::string& world, NetworkConnection& player) {
    std::vector<std::string> keepers;
    Try([&] { keepers = accounts_.ServersWithHousesIn(world); });
    const auto isThere = [this](const std::string& server) { return worlds_.HasServer(server); };
    // A world that is open or promised needs no waiting, nor does one of whose keepers at least
    // one is connected: then the list itself can choose.
    if (!keepers.empty() && !worlds_.IsOpen(world) && std::ranges::none_of(keepers, isThere)) {
        // One keeper that may still return is enough to make the player wait. If a keeper was lost
        // at second 1000, the answer is Away until 1600.
        if (std::ranges::any_of(keepers, [this](const std::string& server) { return MayOpenWorlds(server); }))
            return ConnectionInfoPacket::Away;
        // All keepers have been away too long. Their houses are forgotten, so the next question
        // finds no keepers and the world can open anywhere.
        for (const std::string& server : keepers) Try([&] { accounts_.ForgetHouses(server); });
    }
    return worlds_.AddressFor(world, std::any_cast<Player>(&player.Data)->Account, player.Address(), Uptime(), keepers);
}

// Those that are open, and those in which he has built.
void WorldMaster::ShowWorlds(NetworkConnection& player) {
    std::vector<AccountStore::KeptHouse> houses;
    // If the database fails, houses stays empty and the player still gets the open worlds.
    Try([&] { houses = accounts_.HousesOf(std::any_cast<Player>(&player.Data)->Account); });
    // A house is shown only if its server is connected or may still come back, since its world
    // couldn't be opened with it otherwise.
    std::erase_if(houses, [this](const auto& house) { return !MayOpenWorlds(house.Server); });
    // Without houses the answer is the same for everybody, and the text that the list keeps ready
    // will do.
    if (houses.empty()) return player.Send(MasterDatagram::Of(InstancesPacket{worlds_.AllAsJson()}));
    std::vector<InstanceInfo> worlds = worlds_.All();
    for (const AccountStore::KeptHouse& house : houses) {
        const auto listed = std::ranges::find(worlds, house.World, &InstanceInfo::uniqueName);
        // The same world can come up twice, with houses on two servers. Seen at 80 and at 100, it
        // is listed once, with 100.
        if (listed != worlds.end()) listed->houseSeenAt = std::max(listed->houseSeenAt, house.SeenAt);
        else worlds.push_back({.uniqueName = house.World, .houseSeenAt = house.SeenAt});
    }
    player.Send(MasterDatagram::Of(InstancesPacket::Of(worlds)));
}

void WorldMaster::Refuse(NetworkConnection& client, uint8_t code) {
    client.Send(MasterDatagram::Of(AuthResponsePacket{code}));
    client.Close("the sign-in was refused");
}

void WorldMaster::SignIn(NetworkConnection& client, const AuthRequestPacket& request) {
    using Answer = AuthResponsePacket;
    // The version comes first, so that an old program is told to update and doesn't get an answer
    // about its password.
    if (request.ClientVersion < AccountRules::VersionNumber(ProgramVersion)) return Refuse(client, Answer::OldVersion);
    if (request.Type == AuthRequestType::Authorization) return LogIn(client, request);
    if (request.Type == AuthRequestType::Return) return Return(client, request.EncryptedPassword);
    if (request.Type != AuthRequestType::AccountCreation) throw BadMessage("it asks for an unknown kind of sign-in");
    if (!AccountRules::IsValidEmail(request.Email, MasterServerSettings::Current().mailProviders))
        return Refuse(client, Answer::BadEmail);
    if (!AccountRules::IsPasswordHash(request.EncryptedPassword)) return Refuse(client, Answer::BadPassword);
    if (!IsName(request.Username)) return Refuse(client, Answer::BadUsername);
    // A name that reads like Account::Nobody would be confused with it, and is refused as if
    // somebody had it.
    if (AccountRules::ReadsAs(request.Username, Account::Nobody)) return Refuse(client, Answer::Taken);
    SignUp(client, request);
}

// Who may guess addresses learns who has an account, so a wrong guess counts like a wrong password.
void WorldMaster::SignUp(NetworkConnection& client, const AuthRequestPacket& request) {
    // The try is counted before the question is asked and given back when mail and name are free.
    // So only those who hit an existing account use up their tries.
    if (!wrongTries_.Take(client.Address(), Uptime())) return client.Close(TooManyTries);
    if (accounts_.IsTaken(request.Email, request.Username)) return Refuse(client, AuthResponsePacket::Taken);
    wrongTries_.GiveBack(client.Address());
    if (!newAccounts_.Take(client.Address(), Uptime())) return client.Close("too many new accounts. Try again in an hour");
    if (store_.Fullness() > RoomForNewAccounts) return client.Close("there is no room for new accounts");
    // The outer function runs on a hashing thread, so it works on copies and touches neither the
    // store nor the connection. The inner one is run by Frame's thread and may use both.
    hashers_.Add([this, asker = Ref(client), request, cost = options_.PasswordCost]() -> Hashers::Result {
        const std::string hash = Secrets::HashPassword(request.EncryptedPassword, cost);
        return [=, this] {
            // The player may have gone while the hash was made, and then no account is created.
            if (!asker || !asker->IsOpen()) return;
            std::optional<int32_t> account;
            std::string token;
            // Account and token are written in one transaction: if the token fails, there is no
            // account either, and the player can try again with the same name.
            const auto add = [&] {
                account = accounts_.Add(request.Email, request.Username, hash);
                if (account) token = NewToken(*account);
            };
            if (!Try([&] { store_.Transaction(add); })) return asker->Close(CannotKeep);
            // There is no account if somebody else took the mail or name during the hashing, after
            // IsTaken had found them free.
            account ? Accept(*asker, *account, AuthResponsePacket::SignedUp, token) : Refuse(*asker, AuthResponsePacket::Taken);
        };
    });
}

// An unknown address costs a hash too, so that the time doesn't tell what was wrong.
void WorldMaster::LogIn(NetworkConnection& client, const AuthRequestPacket& request) {
    if (!wrongTries_.Take(client.Address(), Uptime())) return client.Close(TooManyTries);
    const auto login = accounts_.FindLogin(request.Email).value_or(AccountStore::Login{0, hashOfNobody_});
    hashers_.Add([this, asker = Ref(client), login, password = request.EncryptedPassword]() -> Hashers::Result {
        // The hash has to be checked first. With the Id in front, && would skip the hash for an
        // unknown address, and the quick answer would give it away.
        const bool isRight = Secrets::IsPassword(password, login.PasswordHash) && login.Id != 0;
        return [=, this] {
            // A right password doesn't count as a try, even if the connection has closed by now.
            if (isRight && asker) wrongTries_.GiveBack(asker->Address());
            if (!asker || !asker->IsOpen()) return;
            if (!isRight) return Refuse(*asker, AuthResponsePacket::WrongCredentials);
            if (!Try([&] { LetIn(*asker, login.Id); })) asker->Close(CannotKeep);
        };
    });
}

void WorldMaster::Return(NetworkConnection& client, const std::string& token) {
    if (!wrongTries_.Take(client.Address(), Uptime())) return client.Close(TooManyTries);
    const std::optional<std::string> account = returns_.OwnerOf(token, options_.Now());
    if (!account) return Refuse(client, AuthResponsePacket::WrongCredentials);
    wrongTries_.GiveBack(client.Address());
    // The 90 days begin again with each use, so a player who comes back within them stays signed
    // in.
    returns_.Renew(*account, options_.Now());
    LetIn(client, std::atoi(account->c_str()));
}

void WorldMaster::LetIn(NetworkConnection& client, int32_t account) {
    // An account on a server that has gone is let in. Whether that server still gets time to
    // return is decided in Answer, when a game server shows the token.
    if (signedIn_.contains(account) || IsServing(ServerOf(account))) return Refuse(client, AuthResponsePacket::InUse);
    Accept(client, account, AuthResponsePacket::SignedIn, NewToken(account));
}

std::string WorldMaster::NewToken(int32_t account) { return tokens_.Issue(std::to_string(account), options_.Now()); }

void WorldMaster::Accept(NetworkConnection& client, int32_t account, uint8_t code, const std::string& token) {
    // This ends the state in which accountAt refuses the connection. Call it only for a connection
    // that Greet has made a Player.
    std::any_cast<Player>(&client.Data)->Account = account;
    signedIn_[account] = client;
    messages_.Admit(client);
    client.Send(MasterDatagram::Of(AuthResponsePacket{code, token}));
}

// Game servers. One that returns says where it serves, asks for each of its players, sends what they have, and then reports
// its worlds: whoever it has not named by then has left.

std::string WorldMaster::ServerOf(int32_t account) { return leavers_.contains(account) ? "" : accounts_.ServerOf(account); }

bool WorldMaster::IsServing(const std::string& server) const { return serving_.contains(server); }

bool WorldMaster::MayReturn(const std::string& server, double patience) const {
    const auto lost = lostAt_.find(server);
    // A server not seen to go since the start is counted from the start, so a restarted master
    // gives each one its time. Started at 100, with a patience of 5, it waits for such a server
    // until 105.
    return Uptime() < (lost == lostAt_.end() ? startedAt_ : lost->second) + patience;
}

bool WorldMaster::MayOpenWorlds(const std::string& server) const {
    return gameServers_.contains(server) || MayReturn(server, TimeToRestart);
}

void WorldMaster::HandleGameServers() {
    const auto serverAt = [](NetworkConnection& client) -> GameServer& {
        GameServer* server = std::any_cast<GameServer>(&client.Data);
        if (!server || server->Key.empty()) throw BadMessage("it is no game server");
        return *server;
    };
    handlers_.Add<ConnectionInfoPacket>([this](NetworkConnection& client, const ConnectionInfoPacket& packet) {
        GameServer* server = std::any_cast<GameServer>(&client.Data);
        const std::optional<ServerAddress> address = ServerAddress::Parse(packet.Address);
        // A connection names its address once. A player, a second address or one that can't be
        // read ends here.
        if (!server || !server->Key.empty() || !address) throw BadMessage("it can't serve there");
        server->Key = address->Key;
        // The new connection is entered before the earlier one is closed. Ended then finds another
        // connection under the key and leaves the server's worlds and players alone.
        const Ref<NetworkConnection> earlier = std::exchange(gameServers_[server->Key], client);
        if (earlier) earlier->Close("it has come again");
        // Until its first report on this connection the server doesn't count as serving, because
        // it has yet to say which players it still has.
        serving_.erase(server->Key);
        worlds_.Add(server->Key, packet.Address);
        client.Send(MasterDatagram::Of(AccountsPacket{accounts_.Name()}));
        Log::Information("The game server {} serves at {}:{}", server->Key.substr(0, 8), address->Host, address->Port);
    });
    handlers_.Add<AccountDataRequestPacket>([=, this](NetworkConnection& client, const AccountDataRequestPacket& packet) {
        serverAt(client);
        // False means that the account's last server may still come back for it. The request then
        // waits, and TryAgain asks again.
        if (const Request request{client, packet.Token}; !Answer(request)) waiting_.push_back(request);
    });
    handlers_.Add<GetInventoryPacket>([=, this](NetworkConnection& client, const GetInventoryPacket& packet) {
        // Slots go only to the server on which the account plays, so the server has to ask for the
        // account first.
        if (accounts_.ServerOf(packet.OwnerId) != serverAt(client).Key) throw BadMessage("it asks for another server's player");
        client.Send(MasterDatagram::Of(InventoryPacket{packet.OwnerId, accounts_.Slots(packet.OwnerId)}));
    });
    handlers_.Add<SaveInventoryPacket>([=, this](NetworkConnection& client, const SaveInventoryPacket& packet) {
        GameServer& server = serverAt(client);
        // The slots are held here and written with the account that comes next.
        if (packet.JSON.size() > LongestSlots) Log::Warning("The slots of account {} are too long to be kept", packet.OwnerId);
        else server.Slots = packet;
    });
    handlers_.Add<AccountDataResponsePacket>([=, this](NetworkConnection& client, const AccountDataResponsePacket& packet) {
        // Save takes the connection for a game server without checking, so this check has to come
        // before it.
        serverAt(client);
        Save(client, packet);
    });
    handlers_.Add<AccountLeftPacket>(
        [=, this](NetworkConnection& client, const AccountLeftPacket& packet) { Leave(packet.OwnerId, serverAt(client).Key); });
    handlers_.Add<InstancesPacket>(
        [=, this](NetworkConnection& client, const InstancesPacket& packet) { TakeReport(serverAt(client), packet); });
}

void WorldMaster::AnswerWaiting() {
    // The lists are emptied before anybody is answered, and whoever has left in the meantime is
    // passed over.
    for (const Ref<NetworkConnection>& each : std::exchange(readers_, {})) {
        if (each && each->IsOpen()) ShowWorlds(*each);
    }
    for (const Traveller& each : std::exchange(travellers_, {})) {
        if (each.Player && each.Player->IsOpen()) ShowWay(each);
    }
}

void WorldMaster::TakeReport(GameServer& server, const InstancesPacket& report) {
    // The worlds are listed before AnswerWaiting, so that those who waited are sent to the worlds
    // just reported.
    worlds_.Report(server.Key, report.Instances());
    // Most reports need no write: only a full list, even an empty one, or single changes are
    // queued.
    if (const HouseNews news = report.News(); news.AreAll || !news.Houses.empty()) {
        houseNews_.emplace_back(server.Key, news);
        NoteHouses();
    }
    // This goes on only for the first report of a connection. From then on the server counts as
    // serving, and its accounts can't be taken over.
    if (!serving_.insert(server.Key).second) return;
    AnswerWaiting();
    for (const int32_t account : accounts_.PlayersOn(server.Key)) {
        // If the database has 1, 2 and 3 on this server and it asked for 1 and 3, account 2 left
        // while the master couldn't hear of it, and is freed now.
        if (!server.Returned.contains(account)) Leave(account, server.Key);
    }
}

// Until it succeeds, in the order in which it came.
void WorldMaster::NoteHouses() {
    // Forgetting and noting are one transaction, so a full list replaces the old one entirely or
    // not at all. News is removed from the queue only after that, and the first failure ends the
    // loop, so nothing overtakes older news.
    const auto write = [this] {
        const auto& [server, news] = houseNews_.front();
        // The one game server of a local master keeps them all, even if it has another key by now.
        if (news.AreAll) options_.IsLocal ? accounts_.ForgetAllHouses() : accounts_.ForgetHouses(server);
        accounts_.NoteHouses(server, news.Houses);
    };
    while (!houseNews_.empty() && Try([&] { store_.Transaction(write); })) houseNews_.pop_front();
}

// What a player carries and what it has paid for that are kept together, or not at all.
void WorldMaster::Save(NetworkConnection& client, const AccountDataResponsePacket& packet) {
    GameServer& server = *std::any_cast<GameServer>(&client.Data);
    // The slots are taken out in any case, so that after a failure they can't be written with a
    // later save.
    const std::optional<SaveInventoryPacket> slots = std::exchange(server.Slots, std::nullopt);
    const auto write = [&] {
        // Slots of another account are dropped here, and the rest is still saved.
        if (slots && slots->OwnerId == packet.Id) accounts_.WriteSlots(packet.Id, slots->JSON, server.Key);
        if (!accounts_.Write(packet.ToAccount({}), server.Key))
            Log::Warning("Account {} is not kept: it plays on another server by now", packet.Id);
    };
    // The answer tells whether the transaction went through. A server that no longer has the
    // account gets a receipt too, and the log has the warning.
    if (Try([&] { store_.Transaction(write); })) client.Send(MasterDatagram::Of(AccountDataResponsePacket{.Id = packet.Id}));
    else client.Send(MasterDatagram::Of(AccountNotKeptPacket{packet.Id}));
}

void WorldMaster::Leave(int32_t account, const std::string& server) {
    // A failed write is remembered and repeated by TryAgain, and ServerOf treats the account as
    // gone until then.
    if (!Try([&] { accounts_.Leave(account, server); })) leavers_[account] = server;
}

bool WorldMaster::Answer(const Request& request) {
    // True here means that nobody is left to answer, so the request leaves the list.
    if (!request.From || !request.From->IsOpen()) return true;
    GameServer& server = *std::any_cast<GameServer>(&request.From->Data);
    // A token that is unknown or too old becomes 0, which is no account's number.
    const int32_t id = std::atoi(tokens_.OwnerOf(request.Token, options_.Now()).value_or("0").c_str());
    const std::string last = id ? ServerOf(id) : "";
    const bool playsElsewhere = !last.empty() && last != server.Key;
    // If B was lost at second 200 and A asks for its player at 203, the request waits. At 205 the
    // time is up, and A may have the account. If B is back and has reported by then, either it has
    // kept the player and A is refused, or he is free.
    if (playsElsewhere && !IsServing(last) && MayReturn(last, TimeToReturn)) return false;
    const bool isFree = id != 0 && !(playsElsewhere && IsServing(last));
    const std::optional<Account> account = isFree ? accounts_.Read(id) : std::nullopt;
    if (account) {
        // The entry must be written before the server hears of the account. Otherwise two servers
        // could have the same player.
        if (last != server.Key && !Try([&] { accounts_.Enter(id, server.Key); })) return false;
        // A leave still waiting must go. If account 7 left A, the write failed and 7 now enters A
        // again, the repeated Leave(7, A) would match and throw it out in the middle of play.
        leavers_.erase(id);
        if (!IsServing(server.Key)) server.Returned.insert(id);
    }
    // A default Account is the refusal. The token goes back with either answer, because requests
    // that had to wait are answered later than others that came after them.
    request.From->Send(MasterDatagram::Of(AccountDataResponsePacket::Of(account.value_or(Account()), request.Token)));
    return true;
}

}  // namespace game
