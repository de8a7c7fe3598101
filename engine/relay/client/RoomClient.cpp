/*
 * Lets a game use rooms through free functions, which mostly pass their arguments on to the
 * RoomSession of the current peer. Session() creates that session when there is none, so no setup
 * call is needed. The little that is decided here concerns what to return outside a room, how a
 * request is filled in, and who may destroy an object.
 */
#include "engine/relay/RoomClient.h"

#include "engine/relay/client/RoomSession.h"

namespace engine {

namespace {

RoomSession& Session() { return RoomSession::Current(); }

}  // namespace

std::string_view NameOf(RoomClientState state) {
    // The state's number is the index, so the names must stand in the order of the enum's values,
    // and a new state needs its name at the same place.
    constexpr std::string_view names[] = {"Disconnected",      "ClientCreated", "Connecting",
                                          "ConnectedToMaster", "JoiningLobby",  "JoinedLobby",
                                          "Joining",           "Joined",        "Leaving"};
    return names[static_cast<size_t>(state)];
}

// Compares addresses: the session has one object for the local player, and it stays the same from
// room to room.
bool RoomPlayer::IsLocal() const { return &Session().Me() == this; }
// Worked out from the session's Master at each call, so a change of master needs no update of the
// players.
bool RoomPlayer::IsMasterClient() const { return number_ == Session().Master; }

void RoomCallbacks::ListenToRooms(const Component& self) { Session().Listen(*this, self); }
void RoomCallbacks::StopListening() {
    // Looks for a session without creating one: a listener that goes after the session would
    // otherwise bring up a new one just to leave it.
    if (RoomSession* session = RoomSession::FindCurrent()) session->StopListening(*this);
}

namespace RoomClient {

bool Connect(const RoomServiceSettings& settings) { return Session().Connect(settings); }
// Takes effect at the next Connect, where it goes before the address in the settings but after a
// friend's server.
void UseService(ServerAddress service) { *RoomSession::ChosenService = std::move(service); }
bool HasChosenService() { return RoomSession::ChosenService->has_value(); }
void StartOffline(const RoomServiceSettings* settings) { Session().StartOffline(settings); }
void Disconnect() { Session().Disconnect(); }
RoomClientState State() { return Session().State; }
bool IsConnected() { return Session().IsOnline(); }
const std::string& UserId() { return Session().Me().UserId(); }
void SetNickName(std::string name) { Session().SetNickName(std::move(name)); }
// The cast cuts off and doesn't round: 0.0459 gives 45.
int RoundTrip() { return static_cast<int>(Session().RoundTrip() * 1000); }
double ServerTime() { return Session().ServerTime(); }
int PlayerCount() { return Session().OnService.Players; }
bool SeesOtherVersions() { return Session().SeesOtherVersions; }
int RoomCount() { return Session().OnService.Rooms; }

void JoinLobby(std::string name) { Session().EnterLobby(std::move(name)); }
bool JoinRoom(const std::string& name, const std::vector<std::string>& expectedUsers) {
    return Session().Join({.Room = name, .ExpectedUsers = expectedUsers});
}
bool JoinOrCreateRoom(const std::string& name, const RoomOptions& options, const std::vector<std::string>& expectedUsers) {
    return Session().Join({.Room = name, .MayCreate = true, .Options = options, .ExpectedUsers = expectedUsers});
}
void LeaveRoom() { Session().Leave(); }

// Points into the session's own record, which is reset when the room closes, so it must not be
// kept beyond that.
const RoomInfo* CurrentRoom() { return Session().Room ? &*Session().Room : nullptr; }
const std::vector<Ref<RoomPlayer>>& Players() { return Session().Players; }
// Null outside a room although the session has the player even then, with the name and properties
// for the next room.
RoomPlayer* LocalPlayer() { return Session().Room ? &Session().Me() : nullptr; }
RoomPlayer* MasterClient() { return FindPlayer(Session().Master); }
RoomPlayer* FindPlayer(int32_t actorNumber) { return Session().FindPlayer(actorNumber); }
bool IsMasterClient() { return Session().Room && Session().Me().IsMasterClient(); }
void MissLead() { Session().MissLead(); }

void SetPlayerProperties(const RoomTable& changed) { Session().SetPlayerProperties(changed); }
void SetRoomProperties(const RoomTable& changed) {
    // The message carries the access values along with the properties, so the present ones are
    // repeated. Left out, they would change with each property.
    if (const RoomInfo* room = CurrentRoom())
        Session().SetRoom({room->IsOpen, room->IsVisible, static_cast<uint8_t>(room->MaxPlayers), changed});
}
// The empty table leaves the properties as they are.
void SetRoomAccess(bool isOpen, bool isVisible, uint8_t maxPlayers) { Session().SetRoom({isOpen, isVisible, maxPlayers, {}}); }

void LoadLevel(std::string_view scene) { Session().LoadLevel(scene); }
float LevelProgress() { return Session().LevelProgress(); }

void RaiseEvent(uint8_t code, const RoomValue& content, RoomTarget target) { Session().Raise(code, content, {target}); }
void RaiseEvent(uint8_t code, const RoomValue& content, RoomPlayer& target) {
    Session().Raise(code, content, {.Player = target.ActorNumber()});
}

SceneObject* Instantiate(std::string_view name, const Vec3& position, const Quat& rotation, const RoomArray& data) {
    return Session().Instantiate(name, position, rotation, data, /*isOfRoom=*/false);
}
SceneObject* InstantiateRoomObject(std::string_view name, const Vec3& position, const Quat& rotation, const RoomArray& data) {
    return Session().Instantiate(name, position, rotation, data, /*isOfRoom=*/true);
}
void Destroy(SceneObject& object) {
    const RoomView* view = object.Get<RoomView>();
    // Does nothing for an object without a view or of another owner. The others aren't told here:
    // TellDestroyed notices at the end of a frame that the object is gone, and sends it then.
    if (view && view->IsMine()) engine::Destroy(&object);
}

// An id of 0 means none. Numbers below 1 belong to no player, and the ids of the room itself are
// given by InstantiateRoomObject.
int32_t AllocateViewId(int32_t actorNumber) { return actorNumber < 1 ? 0 : Session().AllocateViewId(actorNumber); }
RoomView* FindView(int32_t id) { return Session().FindView(id); }

}  // namespace RoomClient

}  // namespace engine
