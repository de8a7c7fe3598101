#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>

namespace engine {
struct RoomServiceSettings;
}

namespace game {

// Brings the player of a street into a room with others who play in the same one, and back to the menu when he leaves it.
class RoomManager final : public Component, public RoomCallbacks {
public:
    Ref<RoomServiceSettings> service;
    Ref<const SceneObject> player;  // a template that the settings of the service list
    Ref<SceneObject> spawnPoint;
    std::string roomName;                 // when it is full, others of that name follow, but not among friends: "Corner 2"
    std::string scene = "MainMenuScene";  // to which the way out leads

    void OnEnable() override;
    void OnDisable() override;
    void OnStart() override;

    void OnConnectedToMaster() override;
    void OnRoomList(const std::vector<RoomInfo>& changed) override;
    void OnJoinedRoom() override;
    void OnJoinFailed(const std::string& reason) override;
    void OnLeftRoom() override;
    void OnDisconnected(const std::string& cause) override;

private:
    void JoinNext();
    void GoBack(const char* why);
    Routine PlayAlone();

    int number_ = 0;  // of the room that it has asked for by name
    bool isLeaving_ = false, isAlone_ = false;
};

}  // namespace game
