#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

#include <map>
#include <set>
#include <string>
#include <vector>

namespace engine {
struct RoomServiceSettings;
}

namespace game {

// The properties of a room, which the lobby shows beside the map's scene: the names of its map and its mode, and who leads it.
inline constexpr const char *RoomMap = "m", *RoomMode = "g", *RoomLeader = "l";

// Connects to the room service, keeps the connection up, and finds or makes a room for the chosen map and mode. It lives on
// through all scenes.
//
// Hears "OnSetPlayerName" (name), "OnSelectCharacter" (int32_t model), "OnSelectMap" (name, scene) and "OnSelectGameMode"
// (name). Raises "OnConnected", "OnConnectedToMaster", "OnJoinedLobby", "OnJoinedRoom", "OnRoomListUpdate", and "Disconnected"
// once it has given up or was told to end.
class MPConnection final : public Component, public RoomCallbacks {
public:
    Ref<RoomServiceSettings> service;
    float logOnTimeOut = 20;  // s, for one attempt
    int maxConnectionAttempts = 10;
    std::string sceneToLoadOnDisconnect;  // that of the menu
    bool debug = false;                   // tells the log what it does ...
    bool debugToGameChat = false;         // ... and the chat
    bool keepAcrossScenes = true;
    float pingReportInterval = 10;  // s
    bool startConnected = false;
    bool loadSceneOnJoinRoom = true;

    std::string LocalPlayerName;  // empty: that of the settings
    std::string MapDisplayName, SceneToLoadName, GameModeDisplayName;
    int32_t SelectedModelIndex = 0;
    std::string Trouble;  // why the player is back in the menu, in words; empty when that was wanted

    static MPConnection* Instance();
    const std::vector<RoomInfo>& RoomInfos() const { return roomInfos_; }  // of the lobby, the oldest first
    bool KnowsRooms() const { return canJoinRooms_; }
    // Whatever its map and mode. Null: there is none.
    const RoomInfo* FindKeptPlace() const;    // for this player
    const RoomInfo* FindFriendsRoom() const;  // with a free place. Only friends share the service of an invitation
    bool IsLookingForRoom() const;            // from the wish until it has joined one
    std::string NickName() const;             // the player's name, before a room makes it unique

    void OfferMap(const std::string& scene) { maps_.insert(scene); }  // so is each that was chosen

    void Connect();
    void Disconnect();                           // for good
    void LeaveRoomAndGoToMenu();                 // and stay connected
    void LookForOthers(const std::string& why);  // in another match. Passes this one by for a while
    void OpenRoom();  // whose last master client may have closed it, or have said that it is on another map
    // Into a room of the chosen map and mode, which keeps places for those expected. What is asked too early happens as soon as
    // the rooms are known. A room whose map this game doesn't have is passed by.
    void TryJoinRoom(const std::vector<std::string>& expectedPlayerIds = {});
    void TryPlayWithFriends(const std::vector<std::string>& expectedPlayerIds);  // the first one leads
    void JoinListedRoom(const std::string& name);                                // whatever its map and mode
    void ChooseMatchOf(const RoomInfo& room);                                    // its map and its mode
    void PlayAlone();                                                            // the chosen map and mode, without the service

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnStart() override;
    void OnFrame() override;

    void OnConnected() override;
    void OnConnectedToMaster() override;
    void OnDisconnected(const std::string& cause) override;
    void OnJoinedLobby() override;
    void OnRoomList(const std::vector<RoomInfo>& changed) override;
    void OnJoinedRoom() override;
    void OnJoinFailed(const std::string& reason) override;
    void OnPlayerLeftRoom(RoomPlayer& player) override;
    void OnPlayerProperties(RoomPlayer& player, const RoomTable& changed) override;

private:
    void UpdateConnectionState();
    void UpdatePing();
    void SignRoom() const;
    void EndAttempt();
    void Join(const std::string& room, const std::vector<std::string>& expectedPlayerIds);
    void CreateRoom(const std::vector<std::string>& expectedPlayerIds);
    RoomTable ChosenMatch() const;  // as the properties of a room
    bool IsOnKnownMap(const RoomInfo& room) const;
    bool CanPlayIn(const RoomInfo& room) const;
    const RoomInfo* FindRoom() const;  // of those that suit, the one that keeps a place, or the first one
    Routine WaitForRoomCreation(std::vector<std::string> expectedPlayerIds);
    void TakeFreeName();
    void Avoid(const std::string& room);
    bool IsAvoided(const std::string& room) const;
    void LeaveUnknownMap(const RoomInfo& room);
    bool IsChosen(const RoomInfo& room) const;  // its map and its mode
    void FollowFriend(const RoomInfo& room);
    void GoToMenu();
    void Report(const std::string& what) const;

    bool stayConnected_ = false, canJoinRooms_ = false, earlyJoin_ = false;
    bool isInMatch_ = false;  // or on the way to its scene
    int attempts_ = 0, failedJoins_ = 0;
    Tween timeOut_;
    RoomClientState lastState_ = RoomClientState::Disconnected;
    std::vector<RoomInfo> roomInfos_;
    std::string askedRoom_, whyNotJoined_;
    std::map<std::string, double> avoidedRooms_;  // until when: their master clients do nothing, or lead nowhere
    std::set<std::string> maps_;  // scenes. A stranger's room could lead into any other one, such as the loading screen
    std::vector<std::string> expectedPlayerIds_;
    int lastPing_ = 0;
    double nextPing_ = 0, joinedAt_ = 0;
};

}  // namespace game
