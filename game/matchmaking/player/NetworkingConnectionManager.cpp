#include "game/matchmaking/NetworkingConnectionManager.h"

#include "engine/base/Date.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/Http.h"
#include "engine/hosting/OwnAddress.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Url.h"
#include "engine/net/Friends.h"
#include "engine/render/Text.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "engine/storage/SavedFiles.h"
#include "game/accounts/AccountManager.h"
#include "game/matchmaking/NewMasterServer.h"
#include "game/matchmaking/lobby/GameInstance.h"
#include "game/matchmaking/lobby/LobbyManager.h"
#include "game/matchmaking/lobby/LobbyPlayerController.h"
#include "game/matchmaking/lobby/PlayerNetworkManager.h"
#include "game/matchmaking/side/MasterServerMessenger.h"
#include "game/screens/PlayerText.h"
#include "game/world/Instance.h"

namespace game {

COMPONENT(IPManager) {}

COMPONENT(NetworkingConnectionManager) {
    using T = NetworkingConnectionManager;
    field.Base<NetworkManager>();
    field("masterServerAddress", &T::masterServerAddress).Help("Empty: this machine's own, which starts with the first search");
    field("masterServerPort", &T::masterServerPort).Range(1, 65535);
    field("masterServerKey", &T::masterServerKey).Help("Its public key, as ./run master says it");
    field("masterServerSidePort", &T::masterServerSidePort)
        .Range(0, 65535)
        .Help("Where hosts report to it, by HTTP. 0: they do it over encrypted connections");
    field("gamePort", &T::gamePort).Range(1, 65535).Help("The same for all players");
}

namespace {

constexpr const char *Menu = "MainMenu", *Lobby = "Lobby";
constexpr size_t LongestCode = 40;  // by which a player is known who comes back

// An account's name can be longer than the master server takes.
std::string Shortened(const std::string& name) {
    std::u32string letters = DecodeUtf8(name);
    while (EncodeUtf8(letters).size() > NewMasterServer::LongestName || letters.ends_with(U' ')) letters.pop_back();
    return EncodeUtf8(letters);
}

// Seconds after which a host asks for other games.
double TalkInterval() { return Friends::HostOf("master").empty() ? 12 : 5; }

LobbyPlayerController* CardOf(const NetworkConnection& client) {
    const SceneObject* player = NetworkServer::PlayerOf(client);
    return player ? player->Get<LobbyPlayerController>() : nullptr;
}

}  // namespace

std::string IPManager::GetLocalIPAddress() const { return engine::OwnAddress(); }

// Life

void NetworkingConnectionManager::OnCreate() {
    if (*Instance) {  // the menu was opened again
        Owner().SetActive(false);
        return Destroy(&Owner());
    }
    *Instance = this;
    GetStage().Keep(Owner());
    if (const std::optional<MatchMaster>& master = Wanted->Master) {
        masterServerAddress = master->Server.Host;
        masterServerPort = master->Server.Port;
        masterServerKey = master->Server.Key;
        masterServerSidePort = master->SidePort;
    }
    gamePort = Wanted->GamePort.value_or(gamePort);
}

void NetworkingConnectionManager::OnStart() {
    Log::Detail("Game Server starting...");
    _ipManager = Owner().Get<IPManager>();
    _masterServerMessenger = GetStage().FindFirst<MasterServerMessenger>();
    hostServerAddress = _ipManager->GetLocalIPAddress();
    Log::Detail("Testing IP Connection Finder {}", hostServerAddress);
    Application::Current().OnQuitAsked.Add(this, [this](QuitRequest& request) { request.HoldBack |= !WantsToQuit(); });
    // However the program ends, the master server hears that this host has gone.
    Application::Current().OnQuit.Add(this, [this] {
        if (!NetworkServer::IsActive()) return;
        Disconnect();
        if (_masterServerMessenger) _masterServerMessenger->Finish();
        WaitForHttpCalls(2);
    });
}

void NetworkingConnectionManager::OnDestroy() {
    isDisconnecting_ = true;
    NetworkManager::OnDestroy();
}

bool NetworkingConnectionManager::IsConnected() const { return Active() == this && NetworkClient::Messages().IsConnected(); }

std::string NetworkingConnectionManager::UserName() const {
    const AccountManager* accounts = GetStage().FindFirst<AccountManager>();
    return accounts ? Shortened(accounts->setupAccountData.username) : "";
}

// The same each time, also after a restart of this program. Other hosts, games and players have others. A second window of the
// same player is somebody else, and has none.
std::string NetworkingConnectionManager::CodeToComeBack() const {
    if (SavedFiles::IsGuest()) return {};
    const std::optional<std::string> key = Secrets::KeyFile("keys/device");
    const std::string salt = fmt::format("{} {} {}", serverKey, cashedServerName, UserName());
    return key ? Secrets::ToHex(Secrets::Pbkdf2Sha1(*key, salt, /*iterations=*/1, LongestCode / 2)) : "";
}

// Whoever finds the master server on this machine alone plays with others on this machine.
std::string NetworkingConnectionManager::OwnAddress() const {
    const std::string& master = master_.Server.Host;
    return Url{.Host = master}.IsOnThisMachine() ? "127.0.0.1" : engine::OwnAddress(master);
}

// Beside the master server, a host is where players have found that, which may not be the address that this machine knows of.
std::string NetworkingConnectionManager::OwnLine() const {
    const std::string own = OwnAddress();
    return ServerAddress{own == master_.Server.Host ? "127.0.0.1" : own, gamePort, PublicKey()}.Line(/*usualPort=*/0);
}

std::string NetworkingConnectionManager::Status() const {
    if (isQuitting_) return "Leaving";
    if (!isBusy_ || hasArrived_) return {};
    if (!_foundHost) return trouble_.empty() ? "Searching for a game" : trouble_ + " Searching for another game";
    return isHost ? "Opening a new game" : "Joining the host";
}

// The search

void NetworkingConnectionManager::StartGameServer() {
    Log::Detail("Starting the Game Server...");
    if (NetworkServer::IsActive()) Log::Warning("Server already started. Skipping StartHost().");
    if (!std::exchange(isBusy_, true)) {
        _foundHost = isHost = hasArrived_ = false;
        failedJoins_ = 0;
        trouble_.clear();
    }
    ServerHostAvailable();
}

void NetworkingConnectionManager::ServerHostAvailable() {
    Log::Detail("Searching for a host");
    if (!search_.Running() && !NetworkClient::IsActive()) search_ = StartRoutine(ReachMaster());
}

Routine NetworkingConnectionManager::ReachMaster() {
    master_ = {{masterServerAddress, masterServerPort, masterServerKey}, masterServerSidePort};
    if (masterServerAddress.empty() || Friends::ServerOfFriend("master")) {
        std::string answer;
        co_await Friends::FindServer("master", MatchMaster::UsualPort, answer);
        const std::optional<MatchMaster> own = MatchMaster::Parse(answer);
        if (!own) co_return GoToMenu("The master server has not started.");
        master_ = *own;
    }
    networkAddress = master_.Server.Host;
    port = master_.Server.Port;
    serverKey = master_.Server.Key;
    takesAnyKey = false;
    const bool reportsByHttp = master_.SidePort != 0;
    _masterServerMessenger->_portAddress =
        reportsByHttp ? Url{.Host = master_.Server.Host, .Port = master_.SidePort}.Origin() : "";
    _masterServerMessenger->Master = master_.Server;
    if (StartClient()) Log::Detail("Client connecting to Master Server...");
    else GoToMenu("The master server can't be reached.");
}

void NetworkingConnectionManager::OnClientConnect() {
    const int connection = NetworkClient::Messages().Connection()->Id();
    Log::Detail("A Client has connected {} at the server ID of {}", connection, networkAddress);
    RegisterHandlers();
    if (!_foundHost) {
        NetworkClient::Messages().Send(GameServerAvailabilityRequestMessage());
        return Log::Detail("Request for available game server sent to the Master Server.");
    }
    Log::Detail("I have already found a server and a host");
    hasArrived_ = true;
    failedJoins_ = 0;
    trouble_.clear();
    // The host makes this player's card, or figure, once it has handled these two.
    NetworkClient::Messages().Send(TellHostYouHaveArrivedMessage{"A player has arrived"});
    NetworkClient::Messages().Send(
        GameServerPlayerJoinedServerRequestMessage{cashedServerName, CodeToComeBack(), 0, UserName(), isHost});
}

void NetworkingConnectionManager::RegisterHandlers() {
    const auto handle = [this]<typename Message>(void (NetworkingConnectionManager::*handler)(const Message&)) {
        NetworkClient::Messages().Handle<Message>(this, [this, handler](const Message& message) { (this->*handler)(message); });
    };
    handle(&NetworkingConnectionManager::OnServerAvailabilityResponse);
    handle(&NetworkingConnectionManager::OnPlayerIsHostResponse);
    handle(&NetworkingConnectionManager::OnPlayerJoinedResponse);
    handle(&NetworkingConnectionManager::OnPlayerReadyResponse);
    handle(&NetworkingConnectionManager::OnPlayersReadyCheckResponse);
    NetworkClient::Messages().Handle<PlayerLeavingResponseMessage>(this, [this](const auto&) { OnPlayerLeavingResponse(); });
    NetworkClient::Messages().Handle<GameServerCommandPushToLobby>(this, [this](const auto&) { OnLobbySceneCommand(); });
}

void NetworkingConnectionManager::OnServerAvailabilityResponse(const GameServerAvailabilityResponseMessage& answer) {
    // Hosts may be there that this player can't reach. He isn't sent round in circles for ever.
    constexpr int MostFailedJoins = 3;
    if (answer.IsHostAvailable && failedJoins_ < MostFailedJoins) {
        Log::Detail("Host is available with open slots at {}:{}", answer.GameServerAddress.value_or(""), answer.GameServerPort);
        return ConnectToAvailableServer(answer);
    }
    Log::Detail("No hosts available. Registering this game server.");
    RegisterWithMasterServerRequest();
}

void NetworkingConnectionManager::RegisterWithMasterServerRequest() {
    Log::Detail("Attempting to register the Game Server with the Master Server at {}:{}", networkAddress, port);
    cashedServerName = GenerateServerName();
    if (!IsConnected()) return Log::Error("Cannot send registration message. Client is not connected to the Master Server.");
    MessageClient& master = NetworkClient::Messages();
    master.Send(GameServerRegistrationMessage{cashedServerName, MaxPlayers, OwnLine()});
    master.Send(GameServerPlayerJoinedServerRequestMessage{cashedServerName, OwnAddress(), 0, UserName(), /*IsHost=*/true});
    Log::Detail("Game Server registration message sent to the Master Server.");
}

void NetworkingConnectionManager::ConnectToAvailableServer(const GameServerAvailabilityResponseMessage& answer) {
    cashedServerName = answer.GameServerAddress.value_or("");
    Log::Detail("Connecting to game server at {}:{}", cashedServerName, answer.GameServerPort);
    NetworkClient::Messages().Send(
        GameServerPlayerJoinedServerRequestMessage{cashedServerName, "", 0, UserName(), /*IsHost=*/false});
}

std::string NetworkingConnectionManager::GenerateServerName() const {
    constexpr int64_t TicksUntil1970 = 621'355'968'000'000'000;  // of 100 ns, from the start of the year 1
    const Date now = GetStage().Time.DateNow();
    const int64_t ticks = TicksUntil1970 + (now.Since1970 + now.Offset).count();
    return fmt::format("GameServer_{}_{}", ticks, SharedRandom().NextInt(1, 9999));
}

void NetworkingConnectionManager::OnPlayerIsHostResponse(const PlayerJoinedIsHostResponseMessage& answer) {
    isHost = answer.IsHost;
    Log::Detail("This player is classified as the host {}", isHost);
}

void NetworkingConnectionManager::OnPlayerJoinedResponse(const PlayerJoinedSuccessfullyResponseMessage& answer) {
    hasJoined_ = answer.PlayerJoinedSuccessful;
    hostServerAddress = answer.ServerAddress.value_or("");
    if (hasJoined_) Log::Detail("Player successfully joined the server at {}", hostServerAddress);
    else Log::Warning("Player failed to join the server.");
}

void NetworkingConnectionManager::OnLobbySceneCommand() {
    if (!hasJoined_) return SearchAnew("The game was gone before this player had joined it.");
    Scenes::Load(Lobby);
    Log::Detail("{}", isHost ? "Connected to master time to start P2P" : "Connecting to P2P Host");
    isHost ? StartP2PHosting() : JoinP2PHost();
}

void NetworkingConnectionManager::StartP2PHosting() {
    Log::Detail("Starting P2P Host");
    _foundHost = true;
    Disconnect();
    search_ = StartRoutine(Host());
}

void NetworkingConnectionManager::JoinP2PHost() {
    _foundHost = true;
    Disconnect();
    search_ = StartRoutine(Join());
}

Routine NetworkingConnectionManager::Host() {
    co_await Seconds(0.1f);
    networkAddress = OwnAddress();
    port = gamePort;
    listenAddress = networkAddress == "127.0.0.1" ? networkAddress : "0.0.0.0";
    if (!StartHost()) co_return SearchAnew("This machine can't host a game now.");
    Log::Detail("Started P2P host");
}

Routine NetworkingConnectionManager::Join() {
    constexpr double Patience = 4, PatienceOnceHeard = 12, LongestFrame = 0.25;
    co_await Seconds(0.1f);
    // An older program tells no more than its address.
    const ServerAddress host =
        ServerAddress::Parse(hostServerAddress).value_or(ServerAddress{.Host = hostServerAddress, .Port = gamePort});
    // The host beside the master server is where that is, as seen from here.
    networkAddress = host.Host == "127.0.0.1" ? master_.Server.Host : host.Host;
    port = host.Port;
    serverKey = host.Key;
    takesAnyKey = host.Key.empty();
    if (StartClient()) Log::Detail("Connected to the P2P host at {}:{}", networkAddress, port);
    // Both sides have just loaded the lobby, which may take them a long frame. Meanwhile a host's transport answers for it.
    const auto patience = [&] { return NetworkClient::Messages().Traffic().Received > 0 ? PatienceOnceHeard : Patience; };
    double waited = 0;
    for (double last = Uptime(); !hasArrived_ && waited < patience();) {
        co_await NextFrame();
        waited += std::min(Uptime() - std::exchange(last, Uptime()), LongestFrame);
    }
    if (!hasArrived_) SearchAnew("The host doesn't answer.");
}

void NetworkingConnectionManager::SearchAnew(const std::string& why) {
    Log::Information("{} The master server is asked again.", why);
    trouble_ = why;
    search_.Stop();
    Disconnect();
    _foundHost = isHost = hasJoined_ = hasArrived_ = false;
    ++failedJoins_;
    search_ = StartRoutine(SearchLater());
}

Routine NetworkingConnectionManager::SearchLater() {
    constexpr int LongestPause = 10;
    co_await Seconds(static_cast<float>(std::min(failedJoins_, LongestPause)));
    co_await ReachMaster();
}

// The host

void NetworkingConnectionManager::OnStartServer() {
    MessageServer& server = NetworkServer::Messages();
    server.Handle<TellHostYouHaveArrivedMessage>(this, [](auto&, const TellHostYouHaveArrivedMessage& message) {
        Log::Detail("{}", message.MessageToHost.value_or("").substr(0, 100));
    });
    server.Handle<GameServerPlayerJoinedServerRequestMessage>(
        this, [this](const NetworkConnection& player, const GameServerPlayerJoinedServerRequestMessage& request) {
            const std::string name = request.PlayerName.value_or("");
            if (!IsName(name)) throw BadMessage("it has no proper name");
            P2PPlayerInfo& info = _connectedClients[player.Id()];
            if (!info.name.empty()) return;
            info.name = name;
            info.code = request.ServerIp.value_or("").substr(0, LongestCode);
            EndEarlierVisit(player);
            Report(name, PlayerActions::PlayerJoined);
        });
    server.Handle<GameServerPlayerReadiedUpMessageRequest>(this, [](NetworkConnection& player, const auto&) {
        LobbyPlayerController* card = CardOf(player);
        if (card) card->ToggleReady();
        player.Send(PlayerReadyResponseMessage{card && card->isReady});
    });
    server.Handle<GameServerPlayerReadyCheckMessageRequest>(
        this, [this](NetworkConnection& player, const auto&) { player.Send(CheckReadiness()); });
    server.Handle<GameServerPlayerLeftServerRequestMessage>(
        this, [](NetworkConnection& player, const auto&) { player.Send(PlayerLeavingResponseMessage()); });
    nextReport_ = 0;
    nextTalk_ = Uptime() + TalkInterval();
}

void NetworkingConnectionManager::OnFrame() {
    constexpr double Interval = 5;  // the master server drops a game that is silent for 15 s
    if (Active() != this || !NetworkServer::IsActive()) return;
    if (!game_) BeginOnceAllAreReady();
    const bool hasForgottenGame = _masterServerMessenger && _masterServerMessenger->HasForgottenGame();
    if (hasForgottenGame || (LooksForOthers() && Uptime() >= nextTalk_)) {
        nextTalk_ = Uptime() + TalkInterval();
        talk_.Stop();
        talk_ = StartRoutine(TalkBesideTheGame(hasForgottenGame));
    }
    if (Uptime() < nextReport_) return;
    nextReport_ = Uptime() + Interval;
    Report(UserName(), PlayerActions::PlayerBeganHosting);
}

void NetworkingConnectionManager::Report(const std::string& player, PlayerActions action) {
    if (!_masterServerMessenger) return;
    const int players = static_cast<int>(_connectedClients.size());
    _masterServerMessenger->NotifyMasterServerOfPlayerAction(player, action, cashedServerName, players);
}

// A host to whom nobody has come: a firewall may keep the others out. And a friend who was invited, until the inviter hosts.
bool NetworkingConnectionManager::LooksForOthers() const {
    return !game_ && (_connectedClients.size() == 1 || !Friends::HostOf("master").empty());
}

// On a connection of its own, since the player's is the game's. A host registers its game once more when the master server has
// started anew, and may hear of another game to join.
Routine NetworkingConnectionManager::TalkBesideTheGame(bool hasForgottenGame) {
    constexpr double Patience = 4;
    MessageClient master;
    bool isDone = false;
    std::string offered;
    NetworkClient::IgnoreObjects(master);
    master.Handle<PlayerJoinedIsHostResponseMessage>(nullptr, [](const auto&) {});
    master.Handle<PlayerJoinedSuccessfullyResponseMessage>(nullptr, [](const auto&) {});
    master.Handle<GameServerCommandPushToLobby>(nullptr, [&](const auto&) { isDone = true; });
    master.Handle<GameServerAvailabilityResponseMessage>(nullptr, [&](const auto& answer) {
        isDone = true;
        offered = answer.GameServerAddress.value_or("");
    });
    master.OnOpened.Add([&, this](NetworkConnection& server) {
        server.Send(GameServerRegistrationMessage{cashedServerName, MaxPlayers, OwnLine()});
        if (!hasForgottenGame) return server.Send(GameServerAvailabilityRequestMessage());
        server.Send(GameServerPlayerJoinedServerRequestMessage{cashedServerName, OwnAddress(), 0, UserName(), /*IsHost=*/true});
    });
    master.OnClosed.Add([&](const auto&) { isDone = true; });
    if (!master.Connect({.Address = master_.Server.Host, .Port = master_.Server.Port, .Key = master_.Server.Key})) co_return;
    for (const double end = Uptime() + Patience; !isDone && Uptime() < end;) {
        co_await NextFrame();
        master.Receive();
        master.Flush();
    }
    if (hasForgottenGame) nextReport_ = 0;
    else if (!offered.empty() && offered != cashedServerName && LooksForOthers()) JoinOthers();
}

void NetworkingConnectionManager::JoinOthers() {
    Log::Information("There is another game to join. The master server is asked again.");
    search_.Stop();
    Disconnect();
    _foundHost = isHost = hasJoined_ = hasArrived_ = false;
    failedJoins_ = 0;
    search_ = StartRoutine(ReachMaster());
}

void NetworkingConnectionManager::OnServerConnect(NetworkConnection& client) {
    _connectedClients[client.Id()] = {.connId = client.Id()};
    Log::Detail("Player Connected {}", client.Id());
}

// A player whose program was killed is back before anybody has noticed.
void NetworkingConnectionManager::EndEarlierVisit(const NetworkConnection& player) const {
    const std::string& code = _connectedClients.at(player.Id()).code;
    for (NetworkConnection* each : NetworkServer::Messages().Admitted()) {
        const auto other = _connectedClients.find(each->Id());
        const bool isSame = each != &player && other != _connectedClients.end() && other->second.code == code;
        if (isSame && !code.empty()) each->Close("the same player has come in again");
    }
}

void NetworkingConnectionManager::OnServerAddPlayer(NetworkConnection& client) {
    const PlayerNetworkManager* players = GetStage().FindFirst<PlayerNetworkManager>();
    if (!players) throw std::runtime_error("the scene needs a PlayerNetworkManager");
    const P2PPlayerInfo& info = _connectedClients[client.Id()];
    if (info.name.empty()) return client.Close("it has not said who it is");
    players->AddPlayer(client, game_ ? game_->TakeAccount(info.code, info.name) : Account{.Username = info.name});
    if (game_) game_->AddPlayer(client);
}

void NetworkingConnectionManager::OnServerDisconnect(NetworkConnection& client) {
    if (const PlayerNetworkManager* players = GetStage().FindFirst<PlayerNetworkManager>()) players->NoteDisconnect(client);
    const auto player = _connectedClients.find(client.Id());
    if (game_ && player != _connectedClients.end()) game_->KeepAccount(player->second.code, client);
    game::Instance::Leave(client);
    if (game_) game_->RemovePlayer(client);
    Log::Detail("Player {} has disconnected from the game, notifying the server", client.Id());
    if (player == _connectedClients.end()) return;
    const std::string name = player->second.name;
    _connectedClients.erase(player);
    if (!name.empty()) Report(name, PlayerActions::PlayerLeft);
    Log::Detail("Player {} Has left the server", client.Id());
}

void NetworkingConnectionManager::OnStopServer() {
    talk_.Stop();
    game_.reset();
    _connectedClients.clear();
}

PlayersReadyCheckResponseMessage NetworkingConnectionManager::CheckReadiness() const {
    const std::vector<LobbyPlayerController*> cards = GetStage().FindAll<LobbyPlayerController>();
    return {.AllPlayersReady = std::ranges::all_of(cards, [](const auto* card) { return *card->isReady; }),
            .EnoughPlayersToStart = std::ssize(cards) >= LobbyManager::MinPlayersPerLobby};
}

// The last one who wasn't has pressed the button, or has left.
void NetworkingConnectionManager::BeginOnceAllAreReady() {
    const PlayersReadyCheckResponseMessage lobby = CheckReadiness();
    if (!lobby.AllPlayersReady || !lobby.EnoughPlayersToStart) return;
    game_ = std::make_unique<GameInstance>(cashedServerName);
    StartRoutine(game_->StartGame());
}

// A player in the lobby

void NetworkingConnectionManager::ReadyUpButtonPressed() {
    if (!IsConnected()) return;
    Log::Detail("Sending message that the ready button has been pressed");
    NetworkClient::Messages().Send(GameServerPlayerReadiedUpMessageRequest{UserName(), cashedServerName});
    NetworkClient::Messages().Send(GameServerPlayerReadyCheckMessageRequest{cashedServerName});
}

void NetworkingConnectionManager::OnPlayerReadyResponse(const PlayerReadyResponseMessage& answer) {
    Log::Detail("The Player is Ready: {}", answer.IsReady);
}

void NetworkingConnectionManager::OnPlayersReadyCheckResponse(const PlayersReadyCheckResponseMessage& answer) {
    Log::Detail("All the players are ready {}", answer.AllPlayersReady);
    if (answer.AllPlayersReady && answer.EnoughPlayersToStart)
        return Log::Detail("All players are ready and there are enough players to begin the game");
    Log::Detail("There are enough players {} and all players are ready {}", answer.EnoughPlayersToStart,
                answer.AllPlayersReady);
}

// The end

void NetworkingConnectionManager::NotifyMasterServerOfAbsence(const std::string& playerName) {
    if (!IsConnected()) return Log::Detail("The connection to the server is unavailable");
    Log::Detail("Attempting to send message to the server about player : {} leaving", playerName);
    NetworkClient::Messages().Send(GameServerPlayerLeftServerRequestMessage{cashedServerName, playerName});
    Log::Detail("Message to the server {} {} Has left sent successfully", cashedServerName, playerName);
}

void NetworkingConnectionManager::OnPlayerLeavingResponse() {
    if (!IsConnected()) return;
    Log::Detail("Player will now disconnect from the server and switch port");
    Disconnect();
    Log::Detail("Player has now disconnected");
}

// The host is a stranger, who could lead into any scene, such as the loading screen.
void NetworkingConnectionManager::OnClientSceneChanged() {
    if (!NetworkServer::IsActive() && !GetStage().FindFirst<PlayerNetworkManager>())
        GoToMenu("The host has led out of the game.");
}

void NetworkingConnectionManager::OnClientDisconnect(const std::string& reason) {
    Log::Detail("The Client has Disconnected?");
    if (isDisconnecting_) return;
    if (!_foundHost) {
        const bool isFriends = !Friends::HostOf("master").empty();
        return GoToMenu(isFriends ? "Your friend's machine doesn't answer. It does while your friend plays, and has pressed "
                                    "\"Invite friends\" before."
                                  : fmt::format("The master server doesn't answer: {}.", reason));
    }
    if (hasArrived_ && Scenes::FindOpen(Lobby)) return SearchAnew("The host has left.");
    if (hasArrived_) return GoToMenu(fmt::format("The connection to the host has ended: {}.", reason));
    SearchAnew(fmt::format("The host can't be reached: {}.", reason));
}

void NetworkingConnectionManager::EndGame() {
    if (!NetworkServer::IsActive())
        GoToMenu(R"(The host has left, which ends the game. "Find a game" brings the others together again.)");
}

void NetworkingConnectionManager::Disconnect() {
    const bool wasDisconnecting = std::exchange(isDisconnecting_, true);
    if (game_ && NetworkServer::IsActive()) game_->EndGame();
    StopHost();
    isDisconnecting_ = wasDisconnecting;
}

void NetworkingConnectionManager::GoToMenu(std::string trouble) {
    search_.Stop();
    Disconnect();
    if (!trouble.empty()) Log::Information("{}", trouble);
    trouble_ = std::move(trouble);
    isBusy_ = hasArrived_ = false;
    if (!isQuitting_ && !Scenes::FindOpen(Menu)) Scenes::Load(Menu);
}

void NetworkingConnectionManager::LeaveGame() {
    if (IsConnected()) NotifyMasterServerOfAbsence(UserName());
    GoToMenu({});
}

bool NetworkingConnectionManager::WantsToQuit() {
    if (isQuitting_) return true;
    Log::Detail("User clicked to close the game down trying to catch it to send master server a message");
    if (!IsConnected()) {
        Log::Detail("Apparently the client is not connected??");
        return true;
    }
    Log::Detail("Sending disconnection message before quitting...");
    isQuitting_ = true;
    NotifyMasterServerOfAbsence(UserName());
    CallLaterInRealTime(*this, 2, [] {
        Log::Detail("Application will quit after a delay");
        Application::Current().Quit();
    });
    return false;
}

}  // namespace game
