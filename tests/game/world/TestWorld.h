#pragma once

#include "engine/base/Log.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/net/NetworkPlace.h"
#include "engine/scene/Assets.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/CustomNetManager.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"
#include "tests/engine/net/BareClient.h"
#include "tests/engine/net/TestNetwork.h"

// The scene "OpenWorld" on several peers.
namespace game {

using Request = CustomNetAuthenticator::RequestMessage;
using Response = CustomNetAuthenticator::ResponseMessage;

inline std::string TokenOf(int id) { return fmt::format("{} is the number of this account, and nothing like it", id); }

// Account 7 is "P7" and has 70 points of experience; account 100 is a developer's.
struct NumberedAccounts : AccountSource {
    std::map<int, Account> Kept;

    void Find(const std::string& token, Answer answer) override {
        const int id = std::atoi(token.substr(0, 6).c_str());
        if (token != TokenOf(id)) return answer(std::nullopt);
        if (Kept.contains(id)) return answer(Kept[id]);
        answer(Account{id, fmt::format("P{}", id), static_cast<uint8_t>(id), 500, 10 * id});
    }
    void Save(const Account& account) override { Kept[account.Id] = account; }
};

// These ask the current peer.
inline CustomNetManager& Manager() { return **CustomNetManager::Instance; }
inline NetPlayer& Me() { return **NetPlayer::LocalNetPlayer; }
inline NetPlayer& PlayerNumber(int id) { return *NetPlayer::onlinePlayers->at(id); }
inline Vec3 PlaceOf(int id) { return PlayerNumber(id).Owner().Position() - PlayerNumber(id).Place()->Origin(); }

// Its number among the networked components of the player's template. The current peer must have that.
template <typename T>
uint8_t ComponentNumber() {
    static const uint8_t number = [] {
        const auto all = Assets::LoadTemplate("World/Player")->GetAllInChildren<NetworkComponent>(/*includeInactive=*/true);
        return static_cast<uint8_t>(std::ranges::find_if(all, [](const auto* each) { return dynamic_cast<const T*>(each); }) -
                                    all.begin());
    }();
    return number;
}

// It asks to be let in as soon as it is connected.
struct BarePlayer : BareClient {
    std::optional<int> Code;

    BarePlayer(const ConnectOptions& server, const std::optional<Request>& request) {
        if (request) Messages.OnOpened.Add([request](NetworkConnection& connection) { connection.Send(*request); });
        Messages.Handle<Response>(nullptr, [this](const Response& response) { Code = response.code; });
        Messages.Connect(server);
    }
    void Say(const std::string& text, uint32_t as = 0) {
        Command(as ? as : Player, /*component=*/1, FunctionHash("NetPlayer", "CmdSend"), text);
    }
};

class TestWorld : public TestNetwork {
public:
    // With an account the server is a host, who plays in "Alpha".
    explicit TestWorld(Over over = Over::Loopback, int hostAccount = 0)
        : TestNetwork(over), Server(Open("Server", hostAccount, "Alpha")), Den(Add("Bare clients")) {
        Server.Do([&] {
            Manager().listenAddress = "127.0.0.1";
            Manager().maxOfOneAddress = Manager().maxConnections;
            Manager().Owner().Get<CustomNetAuthenticator>()->Accounts = std::make_unique<NumberedAccounts>();
            hostAccount ? Manager().StartHost() : Manager().StartServer();
            Address = {.Port = NetworkServer::Messages().Port(), .Key = Manager().PublicKey()};
        });
    }
    ~TestWorld() { DismissBare(); }

    ConnectOptions Address;
    TestPeer &Server, &Den;
    std::list<BarePlayer> Bare;  // they live in the den

    TestPeer& Join(int account, const std::string& instance = "Alpha", const LinkConditions& line = {}) {
        TestPeer& peer = Open(fmt::format("P{}", account), account, instance);
        peer.SetConditions(line);
        peer.Do([] { Manager().StartClient(); });
        Run(0.25f + 30 * line.Delay);
        return peer;
    }
    BarePlayer& AddBare(const std::optional<Request>& request) {
        return Den.Do([&]() -> BarePlayer& { return Bare.emplace_back(Address, request); });
    }
    void DismissBare() {
        Den.Do([&] { Bare.clear(); });
    }

    void Frame() {
        TestNetwork::Frame();
        Den.Do([&] {
            for (BarePlayer& client : Bare) client.Messages.Receive(), client.Messages.Flush();
        });
    }
    void Run(float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) Frame();
    }

private:
    // The program of one room lacks the components of others, and would say so for every player.
    static void LoadWorld() {
        const LogCapture log;
        Stage::Current().LoadScene("Scenes/OpenWorld");
        for (const LogLine& line : log.Lines()) {  // benchmarks use this too
            if (line.Level == LogLevel::Error) throw std::runtime_error(line.Text);
        }
    }
    // They take seconds, and only passers-by and bots walk on them.
    static void LeaveOutNavMeshes() {
        for (NavMeshSurface* city : Manager().instancePrefab->GetAllInChildren<NavMeshSurface>()) city->SetEnabled(false);
    }
    TestPeer& Open(std::string name, int account, const std::string& instance) {
        TestPeer& peer = Add(std::move(name));
        peer.Do([&] {
            LoadWorld();
            if (!TypeInfo::Find("PedestrianSystem")) LeaveOutNavMeshes();
            *CustomNetAuthenticator::local_token = TokenOf(account);
            *CustomNetAuthenticator::local_instanceName = instance;
            Manager().port = Address.Port;
            Manager().serverKey = Address.Key;
        });
        return peer;
    }
};

// Of the current peer, with those that are inactive.
inline int CountObjects() {
    const auto count = [](const auto& self, std::span<SceneObject* const> objects) -> int {
        int sum = 0;
        for (const SceneObject* object : objects) sum += 1 + self(self, object->Children());
        return sum;
    };
    int sum = 0;
    for (const auto& scene : Stage::Current().Scenes()) sum += count(count, scene->Roots());
    return sum;
}

}  // namespace game
