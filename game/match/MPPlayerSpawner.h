#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <map>
#include <string>
#include <vector>

namespace engine {
class RoomView;
class Scene;
}  // namespace engine

namespace game {

enum class SpawnMode : uint8_t {
    FixedLocation,  // at one place, each character a bit further along
    SpawnPoint,
};

struct AddedTemplate {
    Ref<SceneObject> Template;
    std::string ParentName;  // of something below the character; empty: the character itself
};

struct AddedComponent {
    std::string ComponentName;
    std::string TransformName;  // as above
};

struct AddTemplatesSection {
    std::vector<AddedTemplate> Local, Remote;
};

struct AddComponentsSection {
    std::vector<AddedComponent> Local{{"MPPlayerStats", ""}}, Remote{{"MPPlayerStats", ""}};
};

// Makes the characters of a match, on every peer the same. The master client decides where each one stands and how it looks.
// Raises "OnPlayerEnteredRoom" and "OnPlayerLeftRoom" (RoomPlayer*, SceneObject* character).
class MPPlayerSpawner final : public Component, public RoomCallbacks {
public:
    Ref<SceneObject> defaultCharacter;  // a template
    bool spawnOnJoin = false;           // otherwise players choose a spawn point first
    SpawnMode mode = SpawnMode::FixedLocation;
    Ref<SceneObject> spawnLocation;  // none: the origin
    Vec3 spawnLocationOffset{2, 0, 0};
    int spawnPointGrouping = -1;  // -1: any
    float inactiveTimeout = 60;   // s; for so long, who comes back has his place, his team and his points
    AddTemplatesSection addTemplates;
    AddComponentsSection addComponents;

    static MPPlayerSpawner* Instance();

    void SpawnPlayer(RoomPlayer& player, int modelIndex, int grouping);  // by the master client

    void OnEnable() override;
    void OnDisable() override;
    void OnRoomEvent(uint8_t code, const RoomValue& content, const RoomMessage& message) override;
    void OnPlayerLeftRoom(RoomPlayer& player) override;
    void OnLeftRoom() override;

private:
    struct Place {
        Vec3 Position{0, 0, 0};
        Quat Rotation = Identity;
    };
    // Of somebody who dropped out and may come back.
    struct Absence {
        std::optional<Place> Stood;  // in the round that still goes on
        RoomTable Earned;            // in that round
        int Team = 0;
        double ForgottenAt = 0;
    };

    void TakeFromTeam(const Absence& absence);
    Place FindStart(const RoomPlayer& player, int team, int grouping) const;
    void MakeCharacter(RoomPlayer& owner, int32_t viewId, const Place& place, const RoomTable& stats);
    void AddTemplates(SceneObject& character, const std::vector<AddedTemplate>& list);
    void AddComponents(SceneObject& character, const std::vector<AddedComponent>& list);
    void Announce(const RoomPlayer& player, int team);
    void Receive(const RoomArray& characters);
    void Acknowledge(RoomPlayer& owner);
    void RemoveCharacter(RoomPlayer& owner);

    std::map<int32_t, Absence> absences_;  // by the player's number
    Ref<SceneObject> nursery_;             // where characters sleep until they are complete
};

}  // namespace game
