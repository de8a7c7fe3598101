#pragma once

#include "city/npc/ChasingCar.h"
#include "engine/base/Peer.h"

#include <map>

namespace engine {
class ObjectPool;
}

namespace city {

class GeneralSettingDataSimulation;

class PoliceNpcInCarFactory : public NpcInCarFactoryBase {};

// The player, for all cars of the chase.
class ChaserCarEntityTargetProvider final : public IAIShotTargetProvider {
public:
    bool HasTarget() const override;
    Vec3 GetTarget() override;
    Vec3 TargetForward() const override { return lastTargetRotation_ * Forward; }
    Vec3 TargetVelocity() const override;
    float SecondsWithoutDodging() const override { return static_cast<float>(measuredTime_ - lastDodgeTime_); }
    bool IsTargetInCar() const override;
    Vec3 TargetSize() const override;

private:
    void Measure(const Vec3& position, double now);

    Quat lastTargetRotation_ = Identity;
    // Not every player's entity has a velocity.
    Vec3 measuredPosition_{0, 0, 0}, measuredVelocity_{0, 0, 0};
    Vec3 steadyVelocity_{0, 0, 0};  // at which the player has moved since he last turned, stopped or set out
    double measuredTime_ = 0, lastDodgeTime_ = 0;
};

// Sends police cars after the player from the first shot on, in the hybrid world. When they have run out, the next shot after a
// while of peace brings as many again.
class ChaserController : public Component {
public:
    // The player begins to fire.
    static inline PerPeer<Event<>> OnStartShooting;
    // After a fight or a chase, in which no shot brings the police again: the screen first says who has won.
    static constexpr double SecondsOfPeace = 2.5;

    Vec3 spawnOffset{0, 1, 0};
    Ref<SceneObject> carNavMeshSurface;  // is switched on with the chase
    int chasingCarPrefabIndex = 0;
    std::string defaultNpcID;
    int maxCars = 3;
    int carsInAll = 0;  // a player who has burnt or shaken off so many has won; 0: the police never run out of them
    int initialNpcInCarCount = 3;
    std::vector<WeaponType> availableWeapons{WeaponType::Revolver, WeaponType::TommyGun};
    std::vector<Ref<ChasingCarBehaviour>> prefabs;

    bool ReadyForTrigger = false;

    void Construct(PoliceSceneNpcFactory* policeNpcFactory, PoliceNpcInCarFactory* policeNpcInCarFactory,
                   GeneralSettingDataSimulation& generalSettingData);
    void StartChase() { SetChasing(true); }
    void StopChasing() { SetChasing(false); }
    void StopChasingImmediate();  // and its cars are gone
    bool IsChasing() const { return isChasing_; }
    void SetChasing(bool isChasing);
    std::span<const Ref<ChasingCarBehaviour>> Cars() const { return cars_; }
    bool HasBegun() const { return sentCars_ > 0; }
    int CarsLeft() const;                                      // that drive, or are still to come; 0 where there is no end
    int ShakenOff() const { return shakenOff_; }               // so many cars, in all chases
    bool IsLastShakenOff() const { return isLastShakenOff_; }  // the last one that left the chase; not blown up
    const SceneObject* Nearest(const Vec3& from) const;        // of the cars that are no wrecks; null: there is none

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine Spawn();
    bool ShouldSpawn() const;
    void TryToSpawn();
    bool SpawnCar(const Vec3& node, const Quat& nodeRotation);
    void SeatCrew(CarSlots& seats);
    bool RemoveCar(ChasingCarBehaviour& car);  // false when it was forgotten before
    void OnCarsChanged();
    int DrivingCars() const;  // all but wrecks
    int FreeIndex() const;

    Ref<ObjectPool> pool_;
    std::vector<Ref<ChasingCarBehaviour>> cars_;
    std::unique_ptr<AINpcInteractCarService> interactCarService_;
    ChaserCarEntityTargetProvider target_;
    RoutineHandle spawning_;
    bool isChasing_ = false;
    int sentCars_ = 0;
    int shakenOff_ = 0;
    bool isLastShakenOff_ = false;
    double nextSpawnTime_ = 0, peaceUntil_ = 0;
};

}  // namespace city
