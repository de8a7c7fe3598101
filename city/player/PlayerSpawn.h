#pragma once

#include "city/npc/Controls.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSpawnDataConfig.h"
#include "engine/physics/Solid.h"
#include "engine/scene/Routine.h"

// How the player comes into the city when a scene starts.
namespace engine::ui {
class Panel;
}

namespace city {

class GeneralSettingData;
class PlayerSession;
class PlayerSpawnTrafficControlService;
class WeaponFactory;

struct IPlayerSpawnerService {
    virtual void Initialize() = 0;
    virtual Routine Spawn() = 0;  // ends when the player is there

protected:
    ~IPlayerSpawnerService() = default;
};

// Makes the player of one agent type and controller type.
struct IPlayerEntitySpawner {
    virtual ~IPlayerEntitySpawner() = default;
    virtual void Initialize() {}
    // What the player controls now; null: there is none.
    virtual SceneObject* Spawn(const PlayerSpawnDataConfig& config, const Vec3& spawnPosition, const Quat& spawnRotation) = 0;
};

class PlayerCitySpawnController : public Component, public IPlayerSpawnerService {
public:
    Ref<PlayerSpawnDataConfig> playerSpawnDataConfig;
    Ref<SceneObject> spawnPoint;
    Ref<SceneObject> carSpawnPoint;  // where a new player's car stands, with or without him; none: beside the other point
    Ref<PlayerSpawnTrafficControlService> playerSpawnTrafficControlService;  // for a player who rides in traffic
    Event<SceneObject&> OnPlayerSpawned;

    void Construct(const GeneralSettingData& settings, IPlayerEntitySpawner& spawner, PlayerSession& playerSession,
                   PlayerActorTracker& playerActorTracker, WeaponFactory* weaponFactory);
    void Initialize() override;
    Routine Spawn() override;

private:
    std::optional<RigidTransform> CarPlace() const;
    bool RidesInTraffic() const;

    Ref<const GeneralSettingData> settings_;
    IPlayerEntitySpawner* spawner_ = nullptr;
    Ref<PlayerSession> playerSession_;
    Ref<PlayerActorTracker> playerActorTracker_;
    Ref<WeaponFactory> weaponFactory_;
};

// Keeps its object at the player's place on the ground, however high a free camera flies.
class PlayerFollower : public Component {
public:
    void Construct(PlayerActorTracker& playerActorTracker) { playerActorTracker_ = playerActorTracker; }
    void OnFrame() override;

private:
    Ref<PlayerActorTracker> playerActorTracker_;
};

// --- the free camera ---

// Flies its object: W and S move it, A and D turn it, Space lifts it, the arrows tilt it, and Shift is fast. It stays out of
// houses.
class BasicFlight : public Component {
public:
    float moveSpeed = 10, boostSpeed = 20;                 // metres a second
    float liftSpeed = 10, turnSpeed = 10, bankSpeed = 10;  // degrees a second
    Ref<ui::Panel> keys;                                   // names them

    // Sticks on the screen: the left one moves, the right one turns.
    void Initialize(const IMotionInput& sticks);
    void Turn(Vec2 degrees);  // to the right and up, with a level horizon
    void OnFrame() override;

private:
    void MoveBySticks(float way, float seconds);

    const IMotionInput* sticks_ = nullptr;
};

class FreeFlyCameraFactory : public Component {
public:
    Ref<PlayerActor> freeFlyCameraPrefab;

    SceneObject& Spawn(const Vec3& position, const Quat& rotation) const;
};

// --- a character that is a scene object ---

// Gives the input of one frame to whatever moves the character.
class PlayerNpcInputBehaviour : public Component, public IMotionInput, public IShootTargetProvider {
public:
    void Initialize(const IMotionInput* motionInput, IShootTargetProvider* targetProvider);
    void OnFrame() override;

    Vec3 MovementInput() const override { return movementInput_; }
    Vec3 FireInput() const override { return fireInput_; }
    bool HasTarget() const override { return targetProvider_ && targetProvider_->HasTarget(); }
    Vec3 GetTarget() override { return targetProvider_ ? targetProvider_->GetTarget() : Zero; }
    std::optional<Vec3> GetShootDirection(const Vec3& sourcePosition) override;

private:
    const IMotionInput* input_ = nullptr;
    IShootTargetProvider* targetProvider_ = nullptr;
    Vec3 movementInput_{0, 0, 0}, fireInput_{0, 0, 0};
};

}  // namespace city
