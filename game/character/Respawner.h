#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

#include <optional>

namespace game {

enum class SpawnPositioning : uint8_t { None, StartLocation, SpawnPoint };

// On the object of a respawner: hears when the owner's respawner brings it back.
class RespawnerMonitor {
public:
    virtual void Respawn(const Vec3& position, const Quat& rotation, bool transformChange) = 0;

protected:
    ~RespawnerMonitor() = default;
};

// Brings its object back after its death, by itself only where the object is owned. Raises "OnWillRespawn" and "OnRespawn" on
// it, and hears "OnDeath". For a thing that is shared in a room it also raises the global "TransmitRespawn".
class Respawner : public Component {
public:
    SpawnPositioning positioningMode = SpawnPositioning::StartLocation;
    int grouping = -1;                  // of the spawn points; -1: any
    std::optional<int> chosenGrouping;  // goes first, for as long as it has a free place
    bool respawnsOnDeath = true;
    float respawnDelay = 3;             // s
    std::optional<Vec3> startPosition;  // none: where it is created

    void Respawn();  // by its own placement; without a free spawn point it stays where it is
    // At once, on every peer that calls it.
    void Respawn(const Vec3& position, const Quat& rotation, bool transformChange);
    void RespawnLater();
    void CancelRespawn() { pending_.Stop(); }
    float SecondsUntilRespawn() const;  // 0 while none is on the way

    void OnCreate() override;

protected:
    virtual void Place(const Vec3& position, const Quat& rotation);

private:
    void RespawnIfOwned();

    Quat startRotation_ = Identity;
    Tween pending_;
    double respawnsAt_ = 0;  // s
};

// Of a character: it is placed through its locomotion.
class CharacterRespawner final : public Respawner {
    void Place(const Vec3& position, const Quat& rotation) override;
};

}  // namespace game
