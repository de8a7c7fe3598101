/*
 * Keeps a peer's link to the room service, and with it the lobby, the room, its players and the
 * level being loaded. Apart from those about loading, messages don't act on arrival: they wait in
 * inbox_, and BeginFrame runs them in order while no level loads. Their handlers change the state
 * and tell the listeners. EndFrame sends destructions and states, then flushes. heard_ counts
 * arrived messages and delivered_ follows those handled, so that states which overtake the
 * messages they build on can wait in early_. Requests such as Join only send; the answer comes as
 * a message.
 */
#include "engine/relay/client/RoomSession.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Guarded.h"
#include "engine/base/Uptime.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"
#include "engine/net/Friends.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Injection.h"
#include "engine/scene/Stage.h"
#include "engine/storage/SavedFiles.h"

#include <algorithm>

namespace engine {

using namespace relay;

ASSET(RoomServiceSettings) {
    field("address", &RoomServiceSettings::address).Help("A service on this machine is started when none runs");
    field("port", &RoomServiceSettings::port).Range(0, 65535);
    field("key", &RoomServiceSettings::key).Help("As ./run rooms says it. A service on this machine needs none");
    field("applicationId", &RoomServiceSettings::applicationId).Help("Only players of the same one meet");
    field("chatId", &RoomServiceSettings::chatId).Help("Only players of the same one talk. Without it there is no chat");
    field("version", &RoomServiceSettings::version).Help("Only players of the same one meet");
    field("templates", &RoomServiceSettings::templates)
        .Help("What players can create for the whole room, by name. Each needs a RoomView, and the list is the same for all");
}

namespace {

constexpr double LongestLoading = 60;  // seconds
constexpr size_t LongestToken = 1000;

// Points to the session without owning it: the services of the stage do that. The constructor sets
// it and the destructor clears it.
PerPeer<RoomSession*> current;

void BeginFrameOfRooms() {
    // Only looks, so a game that uses no rooms gets no session from its frames.
    if (RoomSession* session = RoomSession::FindCurrent()) session->BeginFrame();
}
AT_FRAME_POINT(Begin, 26, BeginFrameOfRooms);

void EndFrameOfRooms() {
    if (RoomSession* session = RoomSession::FindCurrent()) session->EndFrame();
}
AT_FRAME_POINT(End, 1, EndFrameOfRooms);

}  // namespace

RoomSession* RoomSession::FindCurrent() { return *current; }

RoomSession& RoomSession::Current() {
    if (!*current) Stage::Current().GetServices().Bind<RoomSession>(std::make_unique<RoomSession>());
    return **current;
}

RoomSession::RoomSession() {
    *current = this;
    line_.OnOpened.Add([this](NetworkConnection&) { Greet(); });
    line_.OnClosed.Add([this](const NetworkConnection& connection) {
        // Disconnect calls End itself, so a close during its Stop must not lead to a second one.
        if (isStopping_) return;
        if (level_ && level_->Change->IsHeld) level_.reset();  // it is not going to be loaded
        // The end queues behind the messages that arrived before it, so these are still handled
        // while the room exists.
        inbox_.emplace_back([this, cause = connection.CloseReason().value_or("")] { End(cause); });
    });
    On(&RoomSession::TakeWelcome);
    On(&RoomSession::TakeCounts);
    On(&RoomSession::TakeRoomList);
    On(&RoomSession::TakeRoom);
    On(&RoomSession::TakeRefusal);
    On(&RoomSession::TakeLeave);
    On(&RoomSession::TakeMissedLead);
    On(&RoomSession::TakePlayer);
    On(&RoomSession::TakeLeaver);
    On(&RoomSession::TakePlayerChange);
    On(&RoomSession::TakeRoomChange);
    On(&RoomSession::TakeObject);
    On(&RoomSession::TakeDestruction);
    On(&RoomSession::TakeSignal);
    On(&RoomSession::TakeLastStates);
    line_.Handle<StatesMessage>(nullptr, [this](const StatesMessage& states) {
        // Compares by the signed difference. With heard_ at 5, states with After 7 give 2 and wait
        // in early_; with After 5 they give 0 and go straight to the inbox.
        if (static_cast<int32_t>(states.After - heard_) > 0) early_.push_back(states);
        else Enqueue(states);
    });
    line_.Handle<LoadingMessage>(nullptr, [this](const LoadingMessage& message) {
        // Handled on arrival and not through the inbox, which stands still while a level loads:
        // the answer that releases the load would wait there for its own effect. It still counts
        // as heard.
        CountMessage();
        // The shorter limit returns only when the service has answered that the loading is over.
        if (!message.IsLoading) line_.SetLongestSilence(*line_.Connection(), LongestSilence);
        else if (level_) level_->Change->IsHeld = false;
    });
}

RoomSession::~RoomSession() { *current = nullptr; }

// Who listens

void RoomSession::Listen(RoomCallbacks& hooks, const Component& self) {
    // Whoever listens twice is still told once.
    StopListening(hooks);
    // The rank is given at the first time and kept. With ranks 1 and 3 in the list, a listener of
    // rank 2 that comes back goes between them again, so the order of hooks stays the same.
    if (hooks.rank_ == 0) hooks.rank_ = ++lastRank_;
    const auto rank = [](const Listener& listener) { return listener.Hooks->rank_; };
    listeners_.insert(std::ranges::upper_bound(listeners_, hooks.rank_, {}, rank), {&hooks, self});
}

void RoomSession::StopListening(const RoomCallbacks& hooks) {
    std::erase_if(listeners_, [&](const Listener& listener) { return listener.Hooks == &hooks; });
}

// The line

template <NetMessage T>
void RoomSession::On(void (RoomSession::*handler)(const T&)) {
    line_.Handle<T>(nullptr, [this, handler](const T& message) {
        // The number is this message's own, 1 for the first, taken before CountMessage raises
        // heard_. The message is copied, since it is handled later.
        inbox_.emplace_back([this, handler, message, number = heard_ + 1] {
            delivered_ = number;
            (this->*handler)(message);
        });
        // Comes after the queueing: states that waited for this very message are now due, and must
        // land behind it in the inbox.
        CountMessage();
    });
}

void RoomSession::CountMessage() {
    ++heard_;
    std::erase_if(early_, [&](const StatesMessage& states) {
        const bool isDue = static_cast<int32_t>(states.After - heard_) <= 0;
        if (isDue) Enqueue(states);
        return isDue;
    });
}

void RoomSession::Enqueue(const StatesMessage& states) {
    inbox_.emplace_back([this, states] { TakeStates(states); });
}

void RoomSession::BeginFrame() {
    // Players who left during the last frame were kept until now, so that pointers handed to hooks
    // stayed good for the rest of it.
    leavers_.clear();
    line_.Receive();
    // Goes before the inbox, so that messages held back by a level run in the same frame in which
    // its loading is declared over.
    AdvanceLevel();
    // Asks for the level at each turn, since a message may itself start a load. The rest then
    // waits for the new scene.
    while (!inbox_.empty() && !level_) {
        // Taken out of the inbox before it runs: a hook may call Disconnect, which clears the
        // inbox and would destroy the function in the middle of its run.
        const std::function<void()> delivery = std::move(inbox_.front());
        inbox_.pop_front();
        RunGuarded("A message of the room service", delivery);
    }
    if (level_) return;
    // The list is emptied first, so that views added during the loop are kept. Those that can't
    // catch up yet are tried again next frame.
    for (const Ref<RoomView>& view : std::exchange(newViews_, {})) {
        if (view && !CatchUp(*view)) newViews_.push_back(view);
    }
}

void RoomSession::EndFrame() {
    // The order puts destructions and states of this frame on the line before the flush.
    TellDestroyed();
    SendStates();
    line_.Flush();
}

bool RoomSession::Connect(const RoomServiceSettings& settings) {
    Disconnect();
    // A friend's server goes first, then the one from UseService, then the settings.
    const ServerAddress usual = ChosenService->value_or(ServerAddress{settings.address, settings.port, settings.key});
    const auto [host, port, key] = Friends::ServerOfFriend("rooms").value_or(usual);
    std::string url = fmt::format("http://{}:{}", host, port);
    // A service with a key is somebody else's, who may restart it.
    if (key.empty()) url = LocalServers::Ensure("rooms", url, LocalServers::Hears::Datagrams);
    const Url service = Url::Parse(url).value_or(Url());
    // Without a key, TakesAnyKey is set below, which is allowed for a service on this machine
    // alone.
    if (key.empty() && !service.IsOnThisMachine()) {
        Log::Error("The room service at {} is on another machine, so its settings must name its key", host);
        return false;
    }
    // The port is taken from the address that Ensure returned, which may differ from the one asked
    // for.
    service_ = {.Address = host, .Port = service.Port, .Key = key, .TakesAnyKey = key.empty()};
    tokenFile_ = fmt::format("rooms/{}-{}.token", host, port);
    hello_.Application = settings.applicationId;
    hello_.Version = settings.version;
    templates_ = settings.templates;
    // The numbering belongs to one connection, so the counts and the states that wait for them
    // start anew with the line.
    said_ = heard_ = 0;
    early_.clear();
    lastStamp_ = 0;
    if (!line_.Connect(service_)) return false;
    State = RoomClientState::Connecting;
    return true;
}

// The token stands for the user. Another process that runs on the same folder gets a user of its own, and so does whoever has a
// damaged file: the service would close the line to one who sends that.
void RoomSession::Greet() {
    SavedFiles::Claim();
    // A guest doesn't read the file, but keeps the token of its last welcome in memory and so
    // remains the same user when it connects again.
    if (!SavedFiles::IsGuest()) {
        const std::string kept = SavedFiles::Load(tokenFile_).value_or("");
        hello_.Token = kept.size() <= LongestToken && Secrets::FromBase64(kept) ? kept : "";
    }
    line_.Send(hello_);
}

void RoomSession::TakeWelcome(const WelcomeMessage& message) {
    me_.userId_ = message.UserId;
    // Saved only when the service gave another token than it was sent. A guest never writes, or it
    // would replace the user of the process that owns the folder.
    if (std::exchange(hello_.Token, message.Token) != message.Token && !SavedFiles::IsGuest())
        SavedFiles::Save(tokenFile_, message.Token);
    State = RoomClientState::ConnectedToMaster;
    Tell("OnConnected", &RoomCallbacks::OnConnected);
    Tell("OnConnectedToMaster", &RoomCallbacks::OnConnectedToMaster);
}

void RoomSession::StartOffline(const RoomServiceSettings* settings) {
    Disconnect();
    templates_ = settings ? settings->templates : std::vector<Ref<SceneObject>>();
    isOffline_ = true;
    State = RoomClientState::Joined;
    // The room and the own number must be set before Seat, which writes the player count into the
    // room and knows the local player by that number. OnJoinedRoom is not told here.
    Room = RoomInfo{.Name = "Offline", .MaxPlayers = 1};
    Master = me_.number_ = 1;
    Seat({.Number = 1});
}

void RoomSession::Disconnect() {
    // Relies on Disconnected and ClientCreated being the lowest states.
    if (State <= RoomClientState::ClientCreated) return;
    if (Room && !isOffline_) Say(LeaveMessage());
    isStopping_ = true;
    line_.Stop();
    isStopping_ = false;
    // What still waits belongs to the connection that has just ended, and must not reach the next
    // one.
    inbox_.clear();
    End("this player has disconnected");
}

void RoomSession::End(const std::string& cause) {
    State = RoomClientState::Disconnected;
    isOffline_ = false;
    level_.reset();
    if (Room) {
        // Told before the room closes, so that the hooks can still look at it and its players.
        Tell("OnLeftRoom", &RoomCallbacks::OnLeftRoom);
        CloseRoom();
    }
    Tell("OnDisconnected", &RoomCallbacks::OnDisconnected, cause);
}

double RoomSession::ServerTime() const { return IsOnline() ? line_.ServerTime() : Uptime(); }

// The lobby, and the way into a room and out of it

void RoomSession::EnterLobby(std::string name) {
    if (State != RoomClientState::ConnectedToMaster && State != RoomClientState::JoinedLobby) return;
    State = RoomClientState::JoiningLobby;
    Say(EnterLobbyMessage{std::move(name)});
}

void RoomSession::TakeRoomList(const RoomListMessage& message) {
    std::vector<RoomInfo> changed = message.Changed;
    // An entry with this name is no room but a sign that players of other versions are about. It
    // is taken out before the listeners see the list.
    const auto others = std::ranges::find(changed, OtherVersions, &RoomInfo::Name);
    // A whole list without that entry means that there are none; a partial one without it changes
    // nothing.
    if (message.IsWhole) SeesOtherVersions = false;
    if (others != changed.end()) {
        SeesOtherVersions = !others->WasRemoved;
        changed.erase(others);
    }
    if (message.IsWhole && State == RoomClientState::JoiningLobby) {
        State = RoomClientState::JoinedLobby;
        Tell("OnJoinedLobby", &RoomCallbacks::OnJoinedLobby);
    }
    Tell("OnRoomList", &RoomCallbacks::OnRoomList, changed);
}

bool RoomSession::Join(JoinMessage message) {
    if (State != RoomClientState::ConnectedToMaster && State != RoomClientState::JoinedLobby) return false;
    // Remembered for both outcomes: a refusal goes back to this state, and TakeRoom sees from it
    // whether a lobby was left.
    beforeJoining_ = std::exchange(State, RoomClientState::Joining);
    message.NickName = me_.nickName_;
    message.Properties = me_.properties_;
    Say(message);
    return true;
}

void RoomSession::TakeRefusal(const JoinFailedMessage& message) {
    State = beforeJoining_;
    Tell("OnJoinFailed", &RoomCallbacks::OnJoinFailed, message.Reason);
}

void RoomSession::TakeRoom(const JoinedMessage& message) {
    State = RoomClientState::Joined;
    Room = message.Room;
    Master = message.Master;
    me_.number_ = message.Number;
    for (const auto& [id, view] : views_) {
        if (view) view->sent_.clear();  // this room knows no states yet
    }
    for (const PlayerRecord& player : message.Players) {
        // The name or properties may have changed while the join was under way, when nothing is
        // sent. The record shows what the service knows, so a difference is sent now.
        const bool isOutdated = player.NickName != me_.nickName_ || player.Properties != me_.properties_;
        if (player.Number == me_.number_ && isOutdated) Say(SetPlayerMessage{me_.nickName_, me_.properties_});
        Seat(player);
    }
    if (beforeJoining_ == RoomClientState::JoinedLobby) Tell("OnLeftLobby", &RoomCallbacks::OnLeftLobby);
    Tell("OnJoinedRoom", &RoomCallbacks::OnJoinedRoom);
}

void RoomSession::Leave() {
    if (isOffline_) return Disconnect();
    if (State != RoomClientState::Joined) return;
    State = RoomClientState::Leaving;
    // Messages stand still while a level loads, so the answer to the leave would be held back
    // without this.
    StopLoading();
    Say(LeaveMessage());
}

void RoomSession::MissLead() {
    // Names the master who is missed. If player 2 was reported but 3 has taken over when the
    // message is handled, TakeMissedLead drops it.
    if (State == RoomClientState::Joined && !isOffline_) Say(MissLeadMessage{Master});
}

void RoomSession::TakeMissedLead(const MissLeadMessage& message) {
    if (State == RoomClientState::Joined && Master == message.Master) Tell("OnNobodyLeads", &RoomCallbacks::OnNobodyLeads);
}

void RoomSession::TakeLeave(const LeftMessage&) {
    Tell("OnLeftRoom", &RoomCallbacks::OnLeftRoom);
    CloseRoom();
    // The way back doesn't lead into the lobby, even if the player came from there.
    State = RoomClientState::ConnectedToMaster;
    Tell("OnConnectedToMaster", &RoomCallbacks::OnConnectedToMaster);
}

void RoomSession::CloseRoom() {
    // Objects go first, while their owners can still be found by the hooks that this runs.
    RemoveObjects([](int32_t) { return true; });
    // Moved, not destroyed: the next BeginFrame lets them go.
    for (auto& [number, player] : others_) leavers_.push_back(std::move(player));
    others_.clear();
    Players.clear();
    Room.reset();
    Master = 0;
    // Differs from the 0 in Master. Were they equal, the local player would pass for the master
    // client outside a room.
    me_.number_ = -1;
    distrusted_.clear();
    news_.clear();
    lastViews_.clear();
    goneViews_.clear();
}

// The load waits for the answer: the service must know before this peer falls silent.
void RoomSession::LoadLevel(std::string_view scene) {
    std::shared_ptr<SceneChange> change = Scenes::Load(scene);
    if (!change || !line_.Connection()) return;  // offline, or the line was lost after the last message
    change->IsHeld = true;
    line_.SetLongestSilence(*line_.Connection(), LongestLoading);
    Say(LoadingMessage{.IsLoading = true});
    // From here on BeginFrame delivers no messages, until StopLoading or the end of the line.
    level_ = {std::move(change)};
}

// The scene is loaded when a frame begins, and its start hooks run later in that frame.
void RoomSession::AdvanceLevel() {
    if (!level_) return;
    // A use count of 1 means that this session alone still holds the change, so nobody is going to
    // carry it out.
    const bool wasDropped = !level_->Change->IsDone && level_->Change.use_count() == 1;
    // It takes two frames: the first notes that the scene is loaded, the next ends the loading.
    // Messages thus find a scene whose start hooks have run.
    if (level_->IsLoaded || wasDropped) StopLoading();
    else level_->IsLoaded = level_->Change->IsDone;
}

void RoomSession::StopLoading() {
    if (!level_) return;
    level_.reset();
    Say(LoadingMessage{.IsLoading = false});
}

// Players and properties

RoomPlayer* RoomSession::FindPlayer(int32_t number) const {
    // Reads through each reference, so a player must leave this list before its object goes.
    const auto found = std::ranges::find(Players, number, [](const Ref<RoomPlayer>& player) { return player->number_; });
    return found == Players.end() ? nullptr : found->Get();
}

RoomPlayer& RoomSession::Seat(const PlayerRecord& record) {
    RoomPlayer* player = FindPlayer(record.Number);
    if (!player) {
        player = &me_;
        // The local player lives in the session itself, all others in others_. One who is still
        // seated keeps the same object, so pointers to it stay good when it returns.
        if (record.Number != me_.number_) player = (others_[record.Number] = std::make_unique<RoomPlayer>()).get();
        player->number_ = record.Number;
        const auto numberOf = [](const Ref<RoomPlayer>& seated) { return seated->number_; };
        // Keeps the list sorted by number, whatever the order of arrival.
        Players.insert(std::ranges::upper_bound(Players, record.Number, {}, numberOf), player);
        Room->PlayerCount = static_cast<int32_t>(Players.size());
    }
    player->isInactive_ = record.IsInactive;
    if (player == &me_) return me_;  // it knows better
    player->userId_ = record.UserId;
    player->nickName_ = record.NickName;
    player->properties_ = record.Properties;
    return *player;
}

void RoomSession::TakePlayer(const PlayerEnteredMessage& message) {
    if (!Room) return;
    Tell("OnPlayerEnteredRoom", &RoomCallbacks::OnPlayerEnteredRoom, Seat(message.Player));
}

// The hooks come after the new master client, for whom they ask, and before the leaver's objects go.
void RoomSession::TakeLeaver(const PlayerLeftMessage& message) {
    RoomPlayer* player = FindPlayer(message.Number);
    if (!player || player == &me_) return;
    Master = message.Master;
    std::erase_if(news_, [&](const auto& entry) { return OwnerOf(entry.first) == message.Number; });
    // One who may return stays seated as inactive. When its time is up a second message comes, but
    // the hook has already been told and isn't told again.
    const bool wasInactive = std::exchange(player->isInactive_, message.MayReturn);
    if (!message.MayReturn) {
        std::erase(Players, Ref(player));
        // Its object stays alive in leavers_, since the hook and the removal below still need it
        // this frame.
        leavers_.push_back(std::move(others_.extract(message.Number).mapped()));
        Room->PlayerCount = static_cast<int32_t>(Players.size());
    }
    if (!wasInactive) Tell("OnPlayerLeftRoom", &RoomCallbacks::OnPlayerLeftRoom, *player);
    RemoveObjects([&](int32_t view) { return OwnerOf(view) == message.Number; });
}

void RoomSession::SetNickName(std::string name) {
    name = Shortened(std::move(name), LongestName);
    // The empty table sends the name alone and leaves the properties as they are.
    if (std::exchange(me_.nickName_, name) != name) SetPlayerProperties({});
}

void RoomSession::SetPlayerProperties(const RoomTable& changed) {
    // Kept outside a room too, where Join takes them along. In a room only the change is sent, and
    // the local hooks don't wait for an answer.
    me_.properties_.Update(changed);
    if (State != RoomClientState::Joined) return;
    if (!isOffline_) Say(SetPlayerMessage{me_.nickName_, changed});
    Tell("OnPlayerProperties", &RoomCallbacks::OnPlayerProperties, me_, changed);
}

void RoomSession::TakePlayerChange(const PlayerChangedMessage& message) {
    RoomPlayer* player = FindPlayer(message.Number);
    if (!player) return;
    player->nickName_ = message.NickName;
    player->properties_.Update(message.Changed);
    Tell("OnPlayerProperties", &RoomCallbacks::OnPlayerProperties, *player, message.Changed);
}

void RoomSession::SetRoom(const SetRoomMessage& change) {
    // Only the master client may change the room; for others the call has no effect.
    if (State != RoomClientState::Joined || Master != me_.number_) return;
    if (!isOffline_) Say(change);
    // Applied here at once, in the same way as a change that comes from the service.
    TakeRoomChange({change.IsOpen, change.IsVisible, change.MaxPlayers, change.Changed});
}

void RoomSession::TakeRoomChange(const RoomChangedMessage& message) {
    if (!Room) return;
    Room->IsOpen = message.IsOpen;
    Room->IsVisible = message.IsVisible;
    Room->MaxPlayers = message.MaxPlayers;
    Room->Properties.Update(message.Changed);
    Tell("OnRoomProperties", &RoomCallbacks::OnRoomProperties, message.Changed);
}

}  // namespace engine
