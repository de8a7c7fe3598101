#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "game/character/Damage.h"
#include "game/character/Respawner.h"

#include <string>
#include <vector>

namespace game {

class CharacterLocomotion;
class CharacterModels;
class MPHealth;
class MPPlayerStats;
struct MPTeam;

// Whose character this is, and what the match knows of it. The spawner adds an MPLocalPlayer to the character that is played
// here, and an MPRemotePlayer to every other one.
class MPPlayer : public Component {
public:
    int SquadNumber = 0;
    int Shots = 0;
    bool keepAcrossScenes = true;

    int32_t ID = 1;  // the number that its owner has in the room
    int TeamNumber() const { return teamNumber_; }
    void SetTeamNumber(int number);  // the character wears the team's colour
    const MPTeam* Team() const;      // null without teams
    int Ping() const;                // ms, as the owner has last said

    int Grouping() const;  // of the spawn points at which it comes back; -1: any
    void SetGrouping(int grouping);
    SpawnPositioning SpawnPositioningMode() const;
    void SetSpawnPositioningMode(SpawnPositioning mode);
    Vec3 StartPosition() const;  // to which each new round brings it back
    void SetStartPosition(const Vec3& position);
    int ModelIndex() const;
    void SetModelIndex(int index);  // the nearest that there is

    // On its object or below; null without one.
    CharacterLocomotion* Locomotion() const;
    MPHealth* PlayerHealth() const;
    MPPlayerStats* Stats() const;
    bool IsAlive() const;  // it has health left

    // So that it can reach it or stands in it. `distance` is from the middle of the character, at least its own radius.
    bool IsCloseTo(const Collider& other, float distance) const;

    static std::vector<MPPlayer*> Players();  // in the order in which they came, with those that are not active yet
    static MPPlayer* Get(const SceneObject* character);
    static MPPlayer* Get(int32_t id);
    static std::string GetName(int32_t id);
    static std::string GetName(const RoomPlayer& player);  // "Player 3" for somebody who never took a name
    // Removes the characters of those who have left, marks friends and enemies, and counts the points of the teams anew.
    static void RefreshPlayers();

    // From the master client, which has decided that this one is dead.
    virtual void ReceivePlayerKill(const Vec3& position, const Vec3& force, int32_t attackerViewId, const RoomMessage& message);

    void OnCreate() override;

protected:
    virtual void RefreshComponents() {}

private:
    int teamNumber_ = 0;
};

class MPLocalPlayer final : public MPPlayer, public RespawnerMonitor {
public:
    static MPLocalPlayer* Instance();  // null without one

    // Its character stands, but may look about.
    static void Freeze();
    static void UnFreeze();
    // For harm that is found here, such as a fall: the master client hears of it.
    static void Damage(const DamageData& damage);

    void Respawn(const Vec3& position, const Quat& rotation, bool transformChange) override;  // tells the others

    void OnCreate() override;

private:
    void BeginRound();
    void ShowChatWindow(bool isShown);
    void ShareInput();

    bool isFrozen_ = false, isChatting_ = false;
    bool usualCursorWithEscape_ = true;
    Tween freeze_;
};

class MPRemotePlayer final : public MPPlayer {
public:
    // From its owner.
    void RespawnRPC(const Vec3& position, const Quat& rotation, bool transformChange, const RoomMessage& message);
    void ReceiveLocalDamageRPC(float amount, int32_t attackerViewId, const RoomMessage& message);

    void OnCreate() override;

private:
    void RefreshComponents() override;
    bool MayRespawn() const;

    double roundBeganAt_ = -1000;  // s
};

}  // namespace game
