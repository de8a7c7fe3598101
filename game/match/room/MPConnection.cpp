#include "game/match/MPConnection.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/Friends.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/GameModes.h"
#include "game/match/Gameplay.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/SettingsManager.h"
#include "game/screens/FriendsNote.h"
#include "game/screens/PlayerText.h"

namespace game {

COMPONENT(MPConnection) {
    using T = MPConnection;
    field.Order(-100);  // the hooks of rooms run here first
    field("service", &T::service);
    field("logOnTimeOut", &T::logOnTimeOut).Range(1, 3600).Unit("s").Help("For one attempt to connect");
    field("maxConnectionAttempts", &T::maxConnectionAttempts).Range(1, 1000);
    field("sceneToLoadOnDisconnect", &T::sceneToLoadOnDisconnect).Help("That of the menu");
    field("debug", &T::debug).Help("Tells the log what it does");
    field("debugToGameChat", &T::debugToGameChat).Help("Tells the player, too");
    field("keepAcrossScenes", &T::keepAcrossScenes);
    field("pingReportInterval", &T::pingReportInterval).Range(0.1f, 3600).Unit("s");
    field("startConnected", &T::startConnected);
    field("loadSceneOnJoinRoom", &T::loadSceneOnJoinRoom);
}

namespace {

PerPeer<Ref<MPConnection>> instance;

// To join a room, one after the other: more than the service shows of one stranger's, who may let nobody in.
constexpr int MostFailures = 6;
constexpr const char* UnknownMap = "This match is on a map that you don't have.";

}  // namespace

MPConnection* MPConnection::Instance() { return instance->Get(); }

void MPConnection::OnCreate() {
    if (*instance) {  // the menu has been loaded again
        Owner().SetActive(false);
        return Destroy(&Owner());
    }
    *instance = this;
    if (keepAcrossScenes) GetStage().Keep(Owner());
    EventBus::Listen(*this, "OnSetPlayerName", [this](const std::string& name) {
        LocalPlayerName = name;
        if (!RoomClient::CurrentRoom()) RoomClient::SetNickName(NickName());  // in a room it may have a number
    });
    EventBus::Listen(*this, "OnSelectCharacter", [this](int32_t model) { SelectedModelIndex = model; });
    EventBus::Listen(*this, "OnSelectGameMode", [this](const std::string& mode) { GameModeDisplayName = mode; });
    EventBus::Listen(*this, "OnSelectMap", [this](const std::string& map, const std::string& scene) {
        MapDisplayName = map;
        SceneToLoadName = scene;
        OfferMap(scene);
    });
}

void MPConnection::OnEnable() {
    *Gameplay::IsMultiplayer = true;
    ListenToRooms(*this);
}

void MPConnection::OnDisable() {
    *Gameplay::IsMultiplayer = false;
    StopListening();
}

void MPConnection::OnStart() {
    if (startConnected) Connect();
}

void MPConnection::OnFrame() {
    UpdateConnectionState();
    UpdatePing();
    SignRoom();
}

void MPConnection::Report(const std::string& what) const {
    if (debug) Log::Information("{}", what);
    if (debugToGameChat) MPDebug::Log(what);
}

// The connection

void MPConnection::UpdateConnectionState() {
    if (!stayConnected_) return;
    const RoomClientState state = RoomClient::State();
    if (state != lastState_) Report(fmt::format("--- {} ---", NameOf(state)));
    lastState_ = state;
    if (!RoomClient::IsConnected()) return Connect();
    timeOut_.Stop();
    attempts_ = 0;
}

void MPConnection::Connect() {
    if (RoomClient::IsConnected() || timeOut_.Running() || !service) return;
    *Gameplay::IsMultiplayer = true;
    stayConnected_ = true;
    timeOut_ = CallLaterInRealTime(*this, logOnTimeOut, [this] { EndAttempt(); });
    RoomClient::Connect(*service);
    StartRoutine(Friends::KeepInviting("rooms", RoomServiceSettings::UsualPort));
}

void MPConnection::EndAttempt() {
    timeOut_.Stop();
    if (++attempts_ < maxConnectionAttempts) {
        Report(fmt::format("Retrying ({}) ...", attempts_));
        RoomClient::Disconnect();
        return Connect();
    }
    Report(fmt::format("Failed to connect (tried {} times).", attempts_));
    Disconnect();
}

void MPConnection::Disconnect() {
    *Gameplay::IsMultiplayer = false;
    if (!std::exchange(stayConnected_, false)) return;
    earlyJoin_ = false;
    if (failedJoins_ >= MostFailures) Trouble = fmt::format("No match could be joined: {}.", whyNotJoined_);
    else if (attempts_ >= maxConnectionAttempts) Trouble = "The room service can't be reached.";
    attempts_ = failedJoins_ = 0;
    timeOut_.Stop();
    RoomClient::Disconnect();
    GoToMenu();
    Report("--- Disconnected ---");
    EventBus::Raise("Disconnected");
}

void MPConnection::LeaveRoomAndGoToMenu() {
    if (!RoomClient::CurrentRoom()) return;
    RoomClient::LeaveRoom();
    GoToMenu();
    Report("--- Player Quit From Room ! ---");
}

void MPConnection::GoToMenu() {
    if (std::exchange(isInMatch_, false) && !sceneToLoadOnDisconnect.empty()) Scenes::Load(sceneToLoadOnDisconnect);
}

void MPConnection::OnDisconnected(const std::string& cause) {
    Report("OnDisconnected >" + cause);
    canJoinRooms_ = false;
    roomInfos_.clear();
    if (!stayConnected_) return;
    if (lastState_ == RoomClientState::Joining && !isInMatch_) earlyJoin_ = true;  // it was never answered
    if (isInMatch_) Trouble = fmt::format("The connection to the other players was lost: {}.", cause);
    else if (!Friends::HostOf("rooms").empty()) {  // "Connect" tries it again
        Disconnect();
        Trouble = AbsentFriendNote;
    } else if (earlyJoin_) Trouble = "The room service doesn't answer. Trying again ...";
    GoToMenu();  // from where the player can go back into the match
}

void MPConnection::OnConnected() { EventBus::Raise("OnConnected"); }

void MPConnection::OnConnectedToMaster() {
    RoomClient::SetNickName(NickName());
    canJoinRooms_ = false;
    roomInfos_.clear();
    RoomClient::JoinLobby();
    EventBus::Raise("OnConnectedToMaster");
}

void MPConnection::OnJoinedLobby() { EventBus::Raise("OnJoinedLobby"); }

void MPConnection::UpdatePing() {
    if (!RoomClient::CurrentRoom() || Uptime() < nextPing_) return;
    nextPing_ = Uptime() + pingReportInterval;
    if (const int ping = RoomClient::RoundTrip(); std::exchange(lastPing_, ping) != ping) {
        RoomTable changed;
        changed.Set("Ping", ping);
        RoomClient::SetPlayerProperties(changed);
    }
}

// Friends find it in the lobby by the name. Two rooms of the same moment become one only if they look the same there.
void MPConnection::SignRoom() const {
    constexpr double Moment = 3;  // s
    if (!RoomClient::IsConnected() || !RoomClient::IsMasterClient() || Uptime() < joinedAt_ + Moment) return;
    const std::string& name = RoomClient::LocalPlayer()->NickName();
    if (RoomClient::CurrentRoom()->Properties.Get<std::string>(RoomLeader) == name) return;
    RoomTable changed;
    changed.Set(RoomLeader, name);
    RoomClient::SetRoomProperties(changed);
}

// The way into a room

bool MPConnection::IsLookingForRoom() const { return earlyJoin_ || RoomClient::State() == RoomClientState::Joining; }

void MPConnection::OnRoomList(const std::vector<RoomInfo>& changed) {
    for (const RoomInfo& room : changed) {
        const auto known = std::ranges::find(roomInfos_, room.Name, &RoomInfo::Name);
        if (known == roomInfos_.end() && !room.WasRemoved) roomInfos_.push_back(room);
        else if (known != roomInfos_.end() && room.WasRemoved) roomInfos_.erase(known);
        else if (known != roomInfos_.end()) *known = room;
    }
    canJoinRooms_ = true;
    EventBus::Raise("OnRoomListUpdate");
    if (std::exchange(earlyJoin_, false)) TryJoinRoom(std::vector(expectedPlayerIds_));
}

bool MPConnection::IsOnKnownMap(const RoomInfo& room) const {
    const std::string scene = room.Properties.Get<std::string>(RoomScene).value_or("");
    return maps_.contains(scene) && Scenes::IndexOf(scene);
}

// Its name may be somebody else's after a while. That it goes from the lobby's list says nothing: it can come back.
void MPConnection::Avoid(const std::string& room) {
    constexpr double Memory = 300;  // s
    avoidedRooms_[room] = Uptime() + Memory;
}

bool MPConnection::IsAvoided(const std::string& room) const {
    const auto found = avoidedRooms_.find(room);
    return found != avoidedRooms_.end() && Uptime() < found->second;
}

bool MPConnection::CanPlayIn(const RoomInfo& room) const {
    const GameModes* modes = GameModes::Instance();
    return room.IsVisible && room.IsOpen && !room.IsFull() && !IsAvoided(room.Name) && IsOnKnownMap(room) && modes &&
           modes->Has(room.Properties.Get<std::string>(RoomMode).value_or(""));
}

const RoomInfo* MPConnection::FindKeptPlace() const {
    const auto found =
        std::ranges::find_if(roomInfos_, [this](const RoomInfo& room) { return room.KeepsPlace && CanPlayIn(room); });
    return found == roomInfos_.end() ? nullptr : &*found;
}

const RoomInfo* MPConnection::FindFriendsRoom() const {
    const auto found = std::ranges::find_if(roomInfos_, [this](const RoomInfo& room) { return CanPlayIn(room); });
    return found == roomInfos_.end() || !SharesServer("rooms") ? nullptr : &*found;
}

const RoomInfo* MPConnection::FindRoom() const {
    const MPMaster* master = MPMaster::Instance();
    const auto suits = [&](const RoomInfo& room) {
        return CanPlayIn(room) && room.PlayerCount < (master ? master->maxPlayers : 0) &&
               room.Properties.Get<std::string>(RoomMap) == MapDisplayName &&
               room.Properties.Get<std::string>(RoomMode) == GameModeDisplayName;
    };
    const auto keepsPlace = [&](const RoomInfo& room) { return room.KeepsPlace && suits(room); };
    auto found = std::ranges::find_if(roomInfos_, keepsPlace);
    if (found == roomInfos_.end()) found = std::ranges::find_if(roomInfos_, suits);  // the service names the best ones first
    return found == roomInfos_.end() ? nullptr : &*found;
}

void MPConnection::TryJoinRoom(const std::vector<std::string>& expectedPlayerIds) {
    const RoomClientState state = RoomClient::State();
    if (state == RoomClientState::Joining || state == RoomClientState::Joined) return;
    Trouble.clear();
    if (!stayConnected_ || !canJoinRooms_) {
        expectedPlayerIds_ = expectedPlayerIds;
        stayConnected_ = earlyJoin_ = true;
        if (state == RoomClientState::Disconnected) timeOut_.Stop();  // the next attempt comes now
        return;
    }
    const bool isLastTry = failedJoins_ + 1 == MostFailures;  // nobody else has filled a room of its own
    const RoomInfo* room = isLastTry ? nullptr : FindRoom();
    if (!room) return CreateRoom(expectedPlayerIds);
    // Whoever is expected there himself keeps no places for friends who have come and gone.
    Join(room->Name, room->KeepsPlace ? std::vector<std::string>() : expectedPlayerIds);
}

void MPConnection::Join(const std::string& room, const std::vector<std::string>& expectedPlayerIds) {
    askedRoom_ = room;
    expectedPlayerIds_ = expectedPlayerIds;
    RoomClient::JoinRoom(room, expectedPlayerIds);
}

RoomTable MPConnection::ChosenMatch() const {
    RoomTable match;
    match.Set(RoomMap, MapDisplayName);
    match.Set(RoomMode, GameModeDisplayName);
    match.Set(RoomScene, SceneToLoadName);
    return match;
}

// Whoever had looked at the chat or the open matches is connected, and would be again: out of this match.
void MPConnection::PlayAlone() {
    stayConnected_ = earlyJoin_ = false;
    timeOut_.Stop();
    RoomClient::StartOffline(service.Get());
    RoomClient::SetRoomProperties(ChosenMatch());
    OnJoinedRoom();
}

void MPConnection::CreateRoom(const std::vector<std::string>& expectedPlayerIds) {
    const MPMaster* master = MPMaster::Instance();
    RoomTable properties = ChosenMatch();
    if (SharesServer("rooms")) properties.Set(RoomOfFriends, true);
    const RoomOptions options{.MaxPlayers = static_cast<uint8_t>(master ? master->maxPlayers : 0),
                              .Properties = properties,
                              .LobbyProperties = {RoomMap, RoomMode, RoomScene, RoomLeader}};
    // That number may belong to a full room, or to a hidden one. The time in milliseconds belongs to none.
    const auto number = failedJoins_ == 0 && avoidedRooms_.empty() ? RoomClient::RoomCount() + 1
                                                                   : std::llround(RoomClient::ServerTime() * 1000);
    askedRoom_ = fmt::format("{} {} ({})", MapDisplayName, GameModeDisplayName, number);
    expectedPlayerIds_ = expectedPlayerIds;
    RoomClient::JoinOrCreateRoom(askedRoom_, options, expectedPlayerIds);
}

void MPConnection::OnJoinFailed(const std::string& reason) {
    Report(fmt::format("{} can't be joined: {}", askedRoom_, reason));
    std::erase_if(roomInfos_, [&](const RoomInfo& room) { return room.Name == askedRoom_; });
    whyNotJoined_ = reason;
    if (++failedJoins_ >= MostFailures) Disconnect();
    else TryJoinRoom(std::vector(expectedPlayerIds_));
}

void MPConnection::JoinListedRoom(const std::string& name) {
    const auto room = std::ranges::find(roomInfos_, name, &RoomInfo::Name);
    const GameModes* modes = GameModes::Instance();
    if (room == roomInfos_.end() || !modes) return;
    if (!modes->Has(room->Properties.Get<std::string>(RoomMode).value_or(""))) return;
    if (!IsOnKnownMap(*room)) {
        Trouble = UnknownMap;
        return;
    }
    ChooseMatchOf(*room);  // for a room of its own, if this one is full, and for the way back into this one
    Join(name, {});
}

void MPConnection::ChooseMatchOf(const RoomInfo& room) {
    const auto text = [&](const char* key) { return room.Properties.Get<std::string>(key).value_or(""); };
    EventBus::Raise("OnSelectMap", text(RoomMap), text(RoomScene));
    EventBus::Raise("OnSelectGameMode", text(RoomMode));
}

void MPConnection::TryPlayWithFriends(const std::vector<std::string>& expectedPlayerIds) {
    Connect();  // whoever is asked may play alone
    const bool leads = !expectedPlayerIds.empty() && expectedPlayerIds.front() == RoomClient::UserId();
    if (leads) TryJoinRoom(expectedPlayerIds);
    else StartRoutine(WaitForRoomCreation(expectedPlayerIds));
}

// The one who leads finds the room or makes it, and has it keep places for the others, whatever map they had chosen.
Routine MPConnection::WaitForRoomCreation(std::vector<std::string> expectedPlayerIds) {
    constexpr double LongestWait = 10;  // s
    const auto findKept = [this] { return std::ranges::find(roomInfos_, true, &RoomInfo::KeepsPlace); };
    for (const double end = Uptime() + LongestWait; findKept() == roomInfos_.end() && Uptime() < end;) co_await NextFrame();
    if (const auto kept = findKept(); kept != roomInfos_.end()) JoinListedRoom(std::string(kept->Name));
    else TryJoinRoom(expectedPlayerIds);
}

void MPConnection::OnJoinedRoom() {
    canJoinRooms_ = earlyJoin_ = false;
    const RoomInfo room = *RoomClient::CurrentRoom();
    if (loadSceneOnJoinRoom && !IsOnKnownMap(room)) return LeaveUnknownMap(room);
    if (loadSceneOnJoinRoom && !IsChosen(room)) FollowFriend(room);
    failedJoins_ = 0;
    Trouble.clear();
    joinedAt_ = Uptime();
    if (const MPMaster* master = MPMaster::Instance(); master && RoomClient::IsMasterClient() && RoomClient::IsConnected())
        RoomClient::SetRoomAccess(room.IsOpen, room.IsVisible, static_cast<uint8_t>(master->maxPlayers));
    TakeFreeName();
    if (loadSceneOnJoinRoom) {
        SceneToLoadName = *room.Properties.Get<std::string>(RoomScene);
        isInMatch_ = true;
        RoomClient::LoadLevel(SceneToLoadName);
    }
    EventBus::Raise("OnJoinedRoom");
}

bool MPConnection::IsChosen(const RoomInfo& room) const {
    const GameModes* modes = GameModes::Instance();
    const std::string mode = room.Properties.Get<std::string>(RoomMode).value_or("");
    const bool isOnChosenMap = room.Properties.Get<std::string>(RoomScene) == SceneToLoadName;
    return !modes || !modes->Has(mode) || (mode == GameModeDisplayName && isOnChosenMap);
}

// Both have pressed "Connect" in the same moment, and wanted to play something else.
void MPConnection::FollowFriend(const RoomInfo& room) {
    ChooseMatchOf(room);
    MPDebug::Log(fmt::format("You play {} on {} with {}, who was here first.", GameModeDisplayName, AsName(MapDisplayName),
                             AsName(Ref(RoomClient::MasterClient())->NickName())));
}

// Its master client has changed that since the lobby has shown it.
void MPConnection::LeaveUnknownMap(const RoomInfo& room) {
    Log::Warning("The room \"{}\" wants to play in a scene that is no map of this game", room.Name);
    Avoid(room.Name);
    const bool isAlone = !RoomClient::IsConnected();
    RoomClient::LeaveRoom();
    if (isAlone) Trouble = UnknownMap;
    else OnJoinFailed("it is on a map that you don't have");
}

void MPConnection::LookForOthers(const std::string& why) {
    if (const RoomInfo* room = RoomClient::CurrentRoom()) Avoid(room->Name);
    LeaveRoomAndGoToMenu();
    TryJoinRoom();
    Trouble = why + " Looking for others ...";
}

void MPConnection::OpenRoom() {
    const MPMaster* master = MPMaster::Instance();
    RoomClient::SetRoomProperties(ChosenMatch());
    RoomClient::SetRoomAccess(/*isOpen=*/true, /*isVisible=*/true, static_cast<uint8_t>(master ? master->maxPlayers : 0));
}

void MPConnection::OnPlayerLeftRoom(RoomPlayer& player) { MPDebug::Log(MPPlayer::GetName(player) + " left the game"); }

// Names

std::string MPConnection::NickName() const {
    const std::string name = AsName(LocalPlayerName.empty() ? SettingsManager::PlayerName.Get() : LocalPlayerName);
    return name.empty() ? std::string(SettingsManager::PlayerName.Otherwise) : name;
}

// Of two who have taken the same name in the same moment, the later one gives way.
void MPConnection::OnPlayerProperties(RoomPlayer& player, const RoomTable&) {
    const RoomPlayer& self = *RoomClient::LocalPlayer();
    if (player.ActorNumber() < self.ActorNumber() && player.NickName() == self.NickName()) TakeFreeName();
}

void MPConnection::TakeFreeName() {
    const auto isTaken = [](const std::string& name) {
        return std::ranges::any_of(RoomClient::Players(), [&](const Ref<RoomPlayer>& player) {
            return !player->IsLocal() && player->NickName() == name;
        });
    };
    const std::string wanted = NickName();
    std::string name = wanted;
    for (int number = 1; isTaken(name); ++number) name = fmt::format("{} ({})", wanted, number);
    RoomClient::SetNickName(name);
}

}  // namespace game
