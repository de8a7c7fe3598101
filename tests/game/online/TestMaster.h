/*
 * Runs a real WorldMaster inside a simulated network, together with bare clients that speak its
 * packets without a game around them. Frame moves the network, then the master, then the talkers,
 * and Run, Connect and Tell are built on it, so an answer has normally been stored in the Talker
 * when they return. Start and Stop may alternate: folder, key, port and calendar stay with
 * TestMaster, so a restarted master finds its accounts and its clients find it. Code that belongs
 * to a peer runs inside that peer's Do.
 */
#pragma once

#include "engine/base/Log.h"
#include "engine/base/Version.h"
#include "game/online/AccountRules.h"
#include "game/online/MasterServer.h"
#include "game/online/Packets.h"
#include "game/online/master/WorldMaster.h"
#include "tests/engine/net/TestNetwork.h"

#include <filesystem>

namespace game {

// The key a client opens with tells the master what it is: this one makes it a game server, the
// one from KeyOfPlayers a player.
inline const std::string SecretOfGameServers = "known to game servers alone";

// Speaks the packets and does nothing by itself: a player, a game server, or somebody who poses as one.
struct Talker {
    MessageClient Messages;
    PacketHandlers Handlers;
    AuthResponsePacket Auth;
    ConnectionInfoPacket Where;
    // Empty until a first list arrives, which tells "no answer" from "no worlds".
    std::optional<std::vector<InstanceInfo>> Worlds;
    std::vector<AccountDataResponsePacket> Accounts;
    std::vector<int32_t> NotKept;
    std::optional<std::string> Slots, ClosedFor;
    std::string ReturnToken;

    // The handlers capture this, so a Talker must not move once it is made. Connect comes last,
    // when there is a handler for whatever may arrive.
    Talker(const ServerAddress& master, std::string key) {
        Handlers.Add<AuthResponsePacket>([this](auto&, const AuthResponsePacket& packet) { Auth = packet; });
        Handlers.Add<StaySignedInPacket>([this](auto&, const StaySignedInPacket& packet) { ReturnToken = packet.Token; });
        Handlers.Add<ConnectionInfoPacket>([this](auto&, const ConnectionInfoPacket& packet) { Where = packet; });
        Handlers.Add<InstancesPacket>([this](auto&, const InstancesPacket& packet) { Worlds = packet.Instances(); });
        // Taken and dropped on purpose: no field records it.
        Handlers.Add<AccountsPacket>([](auto&, const AccountsPacket&) {});
        Handlers.Add<AccountDataResponsePacket>(
            [this](auto&, const AccountDataResponsePacket& packet) { Accounts.push_back(packet); });
        Handlers.Add<AccountNotKeptPacket>(
            [this](auto&, const AccountNotKeptPacket& packet) { NotKept.push_back(packet.OwnerId); });
        Handlers.Add<InventoryPacket>([this](auto&, const InventoryPacket& packet) { Slots = packet.JSON; });
        Messages.Handle<MasterDatagram>(
            nullptr, [this](const MasterDatagram& datagram) { Handlers.Run(*Messages.Connection(), datagram); });
        // The key goes out as soon as the connection opens, ahead of the packets a test sends.
        Messages.OnOpened.Add([key = std::move(key)](NetworkConnection& master) { master.Send(ConnectMessage{key}); });
        Messages.OnClosed.Add([this](NetworkConnection& master) { ClosedFor = master.CloseReason(); });
        Messages.Connect({.Address = master.Host, .Port = master.Port, .Key = master.Key, .PingInterval = 3});
    }
    template <typename... Packet>
    void Say(const Packet&... packets) {
        Messages.Send(MasterDatagram::Of(packets...));
    }
};

// Sends the hash of the password, as the field demands. Name and mail follow the same pattern as
// the scripts of the screens, so an account made by one can be used by the other.
inline AuthRequestPacket LoginOf(const std::string& name, const std::string& password = "secret1") {
    return {.ClientVersion = *AccountRules::VersionNumber(ProgramVersion),
            .Type = AuthRequestType::Authorization,
            .Email = name + "@example.org",
            .EncryptedPassword = AccountRules::PBKDF2Hash(password, MasterServerSettings::Current().passwordSalt)};
}
inline AuthRequestPacket SignUpOf(const std::string& name, const std::string& password = "secret1") {
    AuthRequestPacket request = LoginOf(name, password);
    request.Type = AuthRequestType::AccountCreation;
    request.Username = name;
    return request;
}

// A master server in a peer of its own, in simulated time. What it keeps outlives its restarts.
class TestMaster : public TestNetwork {
public:
    explicit TestMaster(Over over = Over::Loopback, WorldMasterOptions options = {.PasswordCost = 4, .HashingThreads = 0})
        : TestNetwork(over), options_(std::move(options)), Home(Add("Master")), Den(Add("Talkers")) {
        // mkdtemp replaces the X's in place and creates the folder, so every TestMaster has a
        // database of its own. Start needs the folder to exist.
        Folder = ::mkdtemp(Folder.data());
        Start();
    }
    // The talkers go inside their own peer, and the master stops before its folder is deleted
    // under it.
    ~TestMaster() {
        Den.Do([&] { Talkers.clear(); });
        Stop();
        std::filesystem::remove_all(Folder);
    }

    // On a restart Address.Port still holds the earlier port, so old addresses stay valid. Stop
    // has to come first: the new master is made before the old one would be released. Now reads
    // Slept at each call, so adding to it moves the calendar at once.
    void Start() {
        Home.Do([&] {
            options_.Port = Address.Port;
            options_.DataFolder = Folder;
            options_.Key = Key;
            options_.GameServerKey = SecretOfGameServers;
            options_.Now = [this] { return SecondsSince1970() + Slept; };
            Master = std::make_unique<WorldMaster>(options_);
            Address = {"127.0.0.1", Master->Port(), Key.Public()};
        });
    }
    void Stop() {
        Home.Do([&] { Master.reset(); });
    }
    void Kill() {  // what it would still say gets lost
        // Set before Stop, since a master that is taken down may still send. Afterwards the line
        // is restored for the next Start.
        Home.SetConditions({.Loss = 1});
        Stop();
        Home.SetConditions({});
    }

    // The master is null between Stop and Start, and the network goes on without it.
    void Frame() {
        TestNetwork::Frame();
        Home.Do([&] {
            if (Master) Master->Frame();
        });
        Den.Do([&] {
            for (Talker& talker : Talkers) talker.Messages.Receive(), talker.Messages.Flush();
        });
    }
    // 60 frames are a second: 0.1 s gives 6, 0.3 s gives 18.
    void Run(float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) Frame();
    }

    Talker& Connect(std::string key) {
        Talker& talker = Den.Do([&]() -> Talker& { return Talkers.emplace_back(Address, std::move(key)); });
        Run(0.2f);
        return talker;
    }
    std::string KeyOfPlayers() {
        return Home.Do([] { return MasterServerSettings::Current().connectionKey; });
    }
    // The answer is in Auth when this returns, provided it came within the 6 frames that Tell
    // runs.
    Talker& Player(const AuthRequestPacket& request) {
        Talker& player = Connect(KeyOfPlayers());
        Tell(player, request);
        return player;
    }
    // Its public key is its name.
    Talker& GameServer(const std::string& name) {
        Talker& server = Connect(SecretOfGameServers);
        Tell(server, ConnectionInfoPacket{"game.example.org:5230/" + name}, InstancesPacket::Of({}));
        return server;
    }
    template <typename... Packet>
    void Tell(Talker& talker, const Packet&... packets) {
        Den.Do([&] { talker.Say(packets...); });
        Run(0.1f);
    }
    // Reads the master's database file directly, so the player must already be stored there.
    int32_t NumberOf(const std::string& username) const {
        return static_cast<int32_t>(
            Store(Folder + "/worldmaster.db").Find("SELECT id FROM players WHERE username = ?", {username})->Integer(0));
    }
    // Destroys the talker, so references to it end here. The frames afterwards let the master
    // notice.
    void Leave(Talker& talker) {
        Den.Do([&] { Talkers.remove_if([&](const Talker& each) { return &each == &talker; }); });
        Run(0.1f);
    }

private:
    // Made once, so a restarted master has the same public key, under which clients keep their
    // tokens.
    const ServerKey Key = ServerKey::Random();
    WorldMasterOptions options_;

public:
    std::string Folder = std::filesystem::temp_directory_path() / "worldmaster-XXXXXX";
    double Slept = 0;  // seconds that went by on the master server's calendar
    ServerAddress Address;
    TestPeer &Home, &Den;
    std::unique_ptr<WorldMaster> Master;
    // A list, because its elements stay where they are while others come and go: tests hold
    // references, and the handlers hold this.
    std::list<Talker> Talkers;
};

}  // namespace game
