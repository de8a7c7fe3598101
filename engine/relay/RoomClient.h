#pragma once

#include "engine/base/Peer.h"
#include "engine/relay/RoomValue.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"

#include <string>
#include <string_view>

// The current peer's side of the room service: players meet in rooms, and one of them, the master client, decides. The service
// only passes on what they send. See docs/relay.md.
namespace engine {

class RoomView;
class SceneObject;
struct RoomServiceSettings;
struct ServerAddress;

// Somebody in a room. It lives as long as the room remembers the player.
class RoomPlayer final : public Object {
public:
    int32_t ActorNumber() const { return number_; }  // from 1 on, never given twice in a room
    const std::string& UserId() const { return userId_; }
    const std::string& NickName() const { return nickName_; }
    const RoomTable& Properties() const { return properties_; }
    bool IsInactive() const { return isInactive_; }  // dropped out, and may come back under the same number
    bool IsLocal() const;
    bool IsMasterClient() const;

private:
    friend struct RoomSession;
    int32_t number_ = -1;
    std::string userId_, nickName_;
    RoomTable properties_;
    bool isInactive_ = false;
};

struct RoomInfo {
    std::string Name;
    int32_t PlayerCount = 0;  // the places taken, also for those who dropped out or are expected
    int32_t MaxPlayers = 0;   // 0: as many as the service lets into a room
    bool IsOpen = true, IsVisible = true;
    RoomTable Properties;     // in the lobby only those that it shows there
    bool WasRemoved = false;  // from the lobby's list
    bool KeepsPlace = false;  // for this player, who dropped out of it or is expected there

    bool IsFull() const { return MaxPlayers > 0 && PlayerCount >= MaxPlayers; }
};

// Keys of a room's properties that mean the same in all games. This one names the scene that is played.
inline constexpr const char* RoomScene = "s";
// Of rooms that are opened in the same moment with the same value of this one, the first becomes the room of all, whatever else
// their players want.
inline constexpr const char* RoomOfFriends = "f";

struct RoomOptions {
    uint8_t MaxPlayers = 0;
    bool IsOpen = true, IsVisible = true;
    RoomTable Properties;
    std::vector<std::string> LobbyProperties;  // the keys that the lobby shows
};

enum class RoomClientState : uint8_t {
    Disconnected,
    ClientCreated,  // it has never been connected
    Connecting,
    ConnectedToMaster,  // connected, in no lobby and no room
    JoiningLobby,
    JoinedLobby,
    Joining,  // a room
    Joined,
    Leaving,
};
std::string_view NameOf(RoomClientState state);

// Who receives an event or a call.
enum class RoomTarget : uint8_t {
    All,  // the sender too, inside the call
    Others,
    MasterClient,
    AllBuffered,  // these two reach whoever joins later, before anything newer
    OthersBuffered,
};

// What came with a call, an event or a state.
struct RoomMessage {
    RoomPlayer& Sender;
    double SentAt;  // by RoomClient::ServerTime()
};

namespace RoomClient {

// False after an error line. OnConnected, or OnDisconnected, follows. A service that is to run on this machine is started.
bool Connect(const RoomServiceSettings& settings);
void UseService(ServerAddress service);  // from now on, whatever the settings say
bool HasChosenService();                 // UseService was called
// For a match without a service: a room of one player, number 1, who is its master client. No hook runs. Only the templates of
// the settings matter.
void StartOffline(const RoomServiceSettings* settings = nullptr);
void Disconnect();  // ends both, for good; the hooks run inside the call
RoomClientState State();
bool IsConnected();  // to a service; stays true on the way into a room and out of it
const std::string& UserId();
void SetNickName(std::string name);  // may be called at any time
int RoundTrip();                     // milliseconds
double ServerTime();                 // seconds, the same on all peers
int PlayerCount();                   // on the whole service
int RoomCount();
bool SeesOtherVersions();  // others there played this game in another version, when the player was last in the lobby

void JoinLobby(std::string name = "");  // OnJoinedLobby, then OnRoomList: first the whole list, also an empty one
// False when the state doesn't allow it. OnJoinedRoom or OnJoinFailed follows. The room keeps places for the users named.
// Whoever creates one may come into another that was opened in the same moment and shows the lobby the same properties, or has
// the same RoomOfFriends.
bool JoinRoom(const std::string& name, const std::vector<std::string>& expectedUsers = {});
bool JoinOrCreateRoom(const std::string& name, const RoomOptions& options, const std::vector<std::string>& expectedUsers = {});
void LeaveRoom();  // for good, and on the way back to the lobby's door: OnLeftRoom, OnConnectedToMaster

// In a room; elsewhere null and empty. In OnLeftRoom they still answer.
const RoomInfo* CurrentRoom();
const std::vector<Ref<RoomPlayer>>& Players();  // by number, the local one and inactive ones included
RoomPlayer* LocalPlayer();
RoomPlayer* MasterClient();
RoomPlayer* FindPlayer(int32_t actorNumber);
bool IsMasterClient();
// Tells the service that the master client does nothing, or as the master client that the others do nothing. Whoever leaves
// after that sees no more rooms for a while in which only players of the same address are.
void MissLead();

// Each holds here at once, and its hook runs inside the call. An empty value removes its entry.
void SetPlayerProperties(const RoomTable& changed);  // the local player's, who takes them along into the next room
void SetRoomProperties(const RoomTable& changed);    // this and the next are the master client's
void SetRoomAccess(bool isOpen, bool isVisible, uint8_t maxPlayers);

// Loads a scene of the scene list instead of the open ones. What arrives for this peer waits meanwhile, in its order, until the
// handlers of the stage's OnSceneLoaded and then the scene's start hooks have run.
void LoadLevel(std::string_view scene);
float LevelProgress();  // from 0 to 1, which it also is when nothing loads

void RaiseEvent(uint8_t code, const RoomValue& content, RoomTarget target = RoomTarget::Others);
void RaiseEvent(uint8_t code, const RoomValue& content, RoomPlayer& target);

// Makes an object for the whole room, also for those who join later. `name` is that of a template which the settings of the
// service list, and whose root has a RoomView. From its first hook on, the view answers with its id and the data
// (CreationValue). Who makes it owns it, and it goes when he leaves. Null outside a room, or after an error line.
SceneObject* Instantiate(std::string_view name, const Vec3& position, const Quat& rotation = Identity,
                         const RoomArray& data = {});
// The same for an object of the room. Whoever is the master client owns it; on other peers the call gives null.
SceneObject* InstantiateRoomObject(std::string_view name, const Vec3& position, const Quat& rotation = Identity,
                                   const RoomArray& data = {});
// Everywhere, at the end of the frame. Does nothing on peers that don't own the object. When the owner's copy goes in another
// way, as with its scene, it goes everywhere, too.
void Destroy(SceneObject& object);

int32_t AllocateViewId(int32_t actorNumber);  // 0 when it has all it may have
RoomView* FindView(int32_t id);

}  // namespace RoomClient

// Derive from it to hear of the service. The hooks run for enabled components, in the order in which these were enabled first.
class RoomCallbacks {
public:
    virtual ~RoomCallbacks() = default;

    virtual void OnConnected() {}
    virtual void OnConnectedToMaster() {}
    virtual void OnDisconnected(const std::string& /*cause*/) {}
    virtual void OnJoinedLobby() {}
    virtual void OnLeftLobby() {}
    virtual void OnRoomList(const std::vector<RoomInfo>& /*changed*/) {}
    virtual void OnJoinedRoom() {}
    virtual void OnJoinFailed(const std::string& /*reason*/) {}  // to join or to create
    virtual void OnNobodyLeads() {}                              // the answer to MissLead, unless the master client still loads
    virtual void OnLeftRoom() {}  // also when the connection is lost: then OnDisconnected follows
    virtual void OnPlayerEnteredRoom(RoomPlayer&) {}
    virtual void OnPlayerLeftRoom(RoomPlayer&) {}                                  // the master client is already the next one
    virtual void OnPlayerProperties(RoomPlayer&, const RoomTable& /*changed*/) {}  // with an empty table: the name
    virtual void OnRoomProperties(const RoomTable& /*changed*/) {}                 // with an empty table: the access
    virtual void OnRoomEvent(uint8_t /*code*/, const RoomValue& /*content*/, const RoomMessage&) {}

protected:
    // A component calls these in its OnEnable and OnDisable.
    void ListenToRooms(const Component& self);
    void StopListening();

private:
    friend struct RoomSession;
    int rank_ = 0;  // by which the hooks run; 0 until it listens for the first time
};

}  // namespace engine
