#include "game/dealing/room/RoomManager.h"

#include "engine/base/Log.h"
#include "engine/net/Friends.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "game/accounts/LoginManager.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/screens/FriendsNote.h"
#include "game/screens/PlayerText.h"
#include "game/screens/WarningTextManager.h"

namespace game {

COMPONENT(RoomManager) {
    using T = RoomManager;
    field("service", &T::service);
    field("player", &T::player).Help("A template that the settings of the service list");
    field("spawnPoint", &T::spawnPoint).Help("The next players stand before it");
    field("roomName", &T::roomName).Help("When it is full, others of that name follow");
    field("scene", &T::scene).Help("To which the way out leads");
}

// The main menu leads to the streets.
SHARED_GAME("MainMenuScene", "rooms", RoomServiceSettings::UsualPort);

static constexpr const char* Street = "street";  // what the lobby shows of a room

void RoomManager::OnEnable() { ListenToRooms(*this); }

void RoomManager::OnDisable() {
    StopListening();
    RoomClient::Disconnect();
}

void RoomManager::OnStart() {
    RoomClient::SetNickName(NameOfPlayer());
    RoomClient::Connect(*service);
    StartRoutine(Friends::KeepInviting("rooms", RoomServiceSettings::UsualPort));
}

void RoomManager::OnConnectedToMaster() {
    if (!isLeaving_) RoomClient::JoinLobby();
}

// Whoever has chosen a stage in the same moment as his friend could not see in the menu where that one is.
static void TellWhereFriendsAre(const std::vector<RoomInfo>& rooms) {
    constexpr float ToRead = 8;  // s
    if (rooms.empty() || !SharesServer("rooms")) return;
    const std::string street = AsName(rooms.front().Properties.Get<std::string>(Street).value_or(""));
    WarningTextManager::Instance().ShowWarning(fmt::format("Your friend is in another street: {}", street), ToRead);
}

// The rooms where most people meet come first. By names alone, friends miss each other as soon as a stranger fills some.
void RoomManager::OnRoomList(const std::vector<RoomInfo>& changed) {
    if (RoomClient::State() != RoomClientState::JoinedLobby || number_ > 0) return;
    const auto isHere = [&](const RoomInfo& room) { return room.Properties.Get<std::string>(Street) == roomName; };
    const auto suits = [&](const RoomInfo& room) { return isHere(room) && room.IsOpen && !room.IsFull(); };
    const auto found = std::ranges::find_if(changed, suits);
    if (found != changed.end()) return void(RoomClient::JoinRoom(found->Name));
    if (std::ranges::none_of(changed, isHere)) TellWhereFriendsAre(changed);
    JoinNext();
}

void RoomManager::JoinNext() {
    constexpr uint8_t MostPlayers = 4;
    const std::string name = ++number_ == 1 ? roomName : fmt::format("{} {}", roomName, number_);
    RoomTable shown;
    shown.Set(Street, roomName);
    shown.Set(RoomScene, Owner().GetScene()->Name());
    RoomClient::JoinOrCreateRoom(name,
                                 {.MaxPlayers = MostPlayers, .Properties = shown, .LobbyProperties = {Street, RoomScene}});
}

void RoomManager::OnJoinFailed(const std::string& reason) {
    constexpr int MostRooms = 100;
    Log::Information("{} {} can't be joined: {}", roomName, number_, reason);
    if (number_ > 0 && SharesServer("rooms")) GoBack(FullStreetNote);
    else if (number_ < MostRooms) JoinNext();
    else StartRoutine(PlayAlone());
}

// The look that a player has chosen, and the colour of his top: it tells him from those who have chosen the same.
static RoomArray LookInRoom(int32_t chosen) {
    constexpr const char *Look = "Look", *Top = "Top";
    int32_t top = 0;
    const auto hasBoth = [&](const Ref<RoomPlayer>& other) {
        return other != RoomClient::LocalPlayer() && other->Properties().Get<int32_t>(Look) == chosen &&
               other->Properties().Get<int32_t>(Top) == top;
    };
    while (std::ranges::any_of(RoomClient::Players(), hasBoth)) ++top;
    RoomTable shown;
    shown.Set(Look, chosen);
    shown.Set(Top, top);
    RoomClient::SetPlayerProperties(shown);
    return {chosen, top};
}

void RoomManager::OnJoinedRoom() {
    constexpr float Apart = 4.2f;  // m; more than the camera keeps behind a player
    const int place = (RoomClient::LocalPlayer()->ActorNumber() - 1) % 4;
    const Vec3 before = spawnPoint->Rotation() * Forward * (Apart * static_cast<float>(place));
    const RoomArray look = LookInRoom(Ref(player->Get<PlayerController>())->ChosenLook());
    RoomClient::Instantiate(player->Name(), spawnPoint->Position() + before, spawnPoint->Rotation(), look);
}

// Nothing has begun here, so the passport is back in the menu.
void RoomManager::GoBack(const char* why) {
    constexpr float ToRead = 8;  // s
    isLeaving_ = true;
    WarningTextManager::Instance().ShowWarning(why, ToRead);
    Scenes::Load(scene);
}

void RoomManager::OnLeftRoom() {
    if (std::exchange(isLeaving_, true)) return;
    Log::Detail("Left the room, and back to {}", scene);
    Scenes::Load(scene);
}

// Whoever was in the room is on his way back by now. Without a service one can still play by oneself, but whoever wanted to
// meet a friend keeps his passport for that.
void RoomManager::OnDisconnected(const std::string& cause) {
    constexpr float ToRead = 8;  // s
    if (isLeaving_ && isAlone_) return;
    if (isLeaving_) {
        Log::Information("Disconnected: {}", cause);
        return WarningTextManager::Instance().ShowWarning("The connection to the street was lost", ToRead);
    }
    if (!Friends::HostOf("rooms").empty()) return GoBack(AbsentFriendNote);
    Log::Warning("{} is played alone, since there is no room service: {}", roomName, cause);
    StartRoutine(PlayAlone());
}

Routine RoomManager::PlayAlone() {
    co_await NextFrame();
    isAlone_ = true;
    RoomClient::StartOffline(service.Get());
    OnJoinedRoom();
}

}  // namespace game
