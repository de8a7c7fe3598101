#pragma once

#include "engine/net/Endpoints.h"
#include "engine/net/ServerAddress.h"
#include "engine/relay/RoomView.h"
#include "engine/relay/protocol/Messages.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Scenes.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>

namespace engine {

// Behind RoomClient: the line to the service, the room as this peer knows it, and what waits to be delivered. It goes with the
// stage.
struct RoomSession {
    RoomSession();
    ~RoomSession();
    RoomSession(const RoomSession&) = delete;
    static inline PerPeer<std::optional<ServerAddress>> ChosenService;  // none: that of the settings

    static RoomSession* FindCurrent();
    static RoomSession& Current();  // made on first use

    void BeginFrame();  // delivers what has arrived
    void EndFrame();    // sends the views' states, and all the rest

    bool Connect(const RoomServiceSettings& settings);
    void StartOffline(const RoomServiceSettings* settings);
    void Disconnect();
    bool IsOnline() const { return State > RoomClientState::Connecting && !isOffline_; }
    double ServerTime() const;
    double RoundTrip() const { return line_.RoundTrip(); }
    std::optional<ConnectOptions> Service() const { return IsOnline() ? std::optional(service_) : std::nullopt; }
    const std::string& Token() const { return hello_.Token; }  // stands for the user

    void EnterLobby(std::string name);
    bool Join(relay::JoinMessage message);
    void Leave();
    void MissLead();
    void LoadLevel(std::string_view scene);
    float LevelProgress() const { return level_ ? level_->Change->Progress : 1; }

    void SetNickName(std::string name);
    void SetPlayerProperties(const RoomTable& changed);
    void SetRoom(const relay::SetRoomMessage& change);

    RoomPlayer& Me() { return me_; }
    RoomPlayer* FindPlayer(int32_t number) const;

    // On this peer they run inside the call.
    void Call(RoomView& view, const detail::RoomCall& call, const relay::Recipient& to, Bytes arguments);
    void Raise(uint8_t code, const RoomValue& content, const relay::Recipient& to);

    SceneObject* Instantiate(std::string_view name, const Vec3& position, const Quat& rotation, const RoomArray& data,
                             bool isOfRoom);

    void SetId(RoomView& view, int32_t id);  // 0 takes it out
    RoomView* FindView(int32_t id) const;
    int32_t AllocateViewId(int32_t player);  // 0: of the room

    void Listen(RoomCallbacks& hooks, const Component& self);
    void StopListening(const RoomCallbacks& hooks);

    RoomClientState State = RoomClientState::ClientCreated;
    relay::CountsMessage OnService;
    bool SeesOtherVersions = false;
    std::optional<RoomInfo> Room;
    std::vector<Ref<RoomPlayer>> Players;  // by number
    int32_t Master = 0;

private:
    struct Listener {
        RoomCallbacks* Hooks;
        Ref<const Component> Self;
    };
    struct Level {
        std::shared_ptr<SceneChange> Change;
        bool IsLoaded = false;
    };
    // What has come for a view, perhaps before the view itself.
    struct News {
        uint32_t LastCall = 0;  // as the reliable messages are counted
        int32_t Sender = 0;
        double SentAt = 0;
        Bytes State;
        std::vector<relay::SignalMessage> OldCalls;  // they wait for the view
    };

    template <typename... Parameters>
    void Tell(std::string_view hook, void (RoomCallbacks::*call)(Parameters...),
              std::type_identity_t<Parameters>... arguments) {
        for (const Listener& listener : std::vector(listeners_)) {
            // An earlier hook may have ended it.
            const bool listens = std::ranges::count(listeners_, listener.Hooks, &Listener::Hooks) > 0;
            if (listens && listener.Self) GuardHook(*listener.Self, hook, [&] { (listener.Hooks->*call)(arguments...); });
        }
    }
    template <NetMessage T>
    void Say(const T& message) {
        ++said_;
        line_.Send(message);
    }
    template <NetMessage T>
    void On(void (RoomSession::*handler)(const T&));
    void CountMessage();
    void Enqueue(const relay::StatesMessage& states);
    void AdvanceLevel();
    void StopLoading();

    void Greet();
    void TakeWelcome(const relay::WelcomeMessage& message);
    void TakeCounts(const relay::CountsMessage& message) { OnService = message; }
    void TakeRoomList(const relay::RoomListMessage& message);
    void TakeRoom(const relay::JoinedMessage& message);
    void TakeRefusal(const relay::JoinFailedMessage& message);
    void TakeLeave(const relay::LeftMessage&);
    void TakeMissedLead(const relay::MissLeadMessage& message);
    void End(const std::string& cause);
    void CloseRoom();

    RoomPlayer& Seat(const relay::PlayerRecord& record);
    void TakePlayer(const relay::PlayerEnteredMessage& message);
    void TakeLeaver(const relay::PlayerLeftMessage& message);
    void TakePlayerChange(const relay::PlayerChangedMessage& message);
    void TakeRoomChange(const relay::RoomChangedMessage& message);

    bool IsForMe(const relay::Recipient& to) const;
    bool IsForOthers(const relay::Recipient& to) const;
    double Stamp();
    void TakeSignal(const relay::SignalMessage& message);
    void TakeEvent(RoomPlayer& sender, const relay::SignalMessage& message);
    void Run(RoomView& view, const relay::SignalMessage& message);
    const SceneObject* FindTemplate(std::string_view name) const;
    SceneObject& Make(const SceneObject& original, const relay::CreateMessage& message);
    void TakeObject(const relay::CreateMessage& message);
    void TakeDestruction(const relay::DestroyMessage& message);
    void TellDestroyed();
    void RemoveObjects(const std::function<bool(int32_t view)>& areGone);
    void TakeLastStates(const relay::LastStatesMessage& message);
    void TakeStates(const relay::StatesMessage& message);
    void TakeState(int32_t view, News news);
    void ReadState(RoomView& view, const News& news);
    bool CatchUp(RoomView& view);
    void SendStates();
    // Runs what another player has sent to a view. What can't be read changes nothing here.
    template <typename Work>
    void Try(const RoomPlayer& sender, const RoomView& view, std::string_view what, const Work& work);
    void Distrust(const RoomPlayer& sender, std::string_view what, const BadMessage& fault);

    MessageClient line_;
    ConnectOptions service_;
    relay::HelloMessage hello_;
    std::string tokenFile_;
    bool isStopping_ = false, isOffline_ = false;
    RoomClientState beforeJoining_ = RoomClientState::ConnectedToMaster;
    uint32_t said_ = 0, heard_ = 0;  // reliable messages

    std::deque<std::function<void()>> inbox_;
    uint32_t delivered_ = 0;                   // the number of the reliable message that is being delivered
    std::vector<relay::StatesMessage> early_;  // they have overtaken a message that is sent again
    std::optional<Level> level_;               // while it loads, the inbox waits

    std::vector<Listener> listeners_;  // by rank
    int lastRank_ = 0;

    RoomPlayer me_;
    std::map<int32_t, std::unique_ptr<RoomPlayer>> others_;
    std::vector<std::unique_ptr<RoomPlayer>> leavers_;  // a hook that runs may still hold them
    std::set<int32_t> distrusted_;

    std::vector<Ref<SceneObject>> templates_;      // that may be created here
    std::map<int32_t, Ref<SceneObject>> objects_;  // that were, by view
    Ref<SceneObject> nursery_;

    std::map<int32_t, Ref<RoomView>> views_;
    std::vector<Ref<RoomView>> newViews_;   // they haven't got what came before them
    std::vector<int32_t> goneViews_;        // the service doesn't know it yet
    std::map<int32_t, int32_t> lastViews_;  // the latest id of each player
    std::map<int32_t, News> news_;          // by view
    double nextStates_ = 0, lastStamp_ = 0;
};

}  // namespace engine
