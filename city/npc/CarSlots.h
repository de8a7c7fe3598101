#pragma once

#include "city/npc/NpcFactories.h"
#include "city/npc/Seats.h"

namespace engine {
struct Throw;
}

namespace city {

// A seat of a car. The seated character is a child of it. So may be the one that walked up: it waits there, switched off.
class CarSlot : public Component {
public:
    static constexpr float XSpawnOffset = 1.2f;  // metres from the seat to where people get out

    Ref<SceneObject> leftFootIK, rightFootIK;  // where the feet stand
    // Looking that way from the seat, a person rises to shoot. Degrees, from 0 to 360; a least one of 0: it never does.
    float minRestrictedAngle = 0, maxRestrictedAngle = 0;
    int side = 1;  // -1: the door is on the left
    bool ShootingSlot = true;

    int Index = 0;               // in its car
    Ref<SceneObject> CarParent;  // the car

    INpcInCar* NpcInCar() const { return npcInCar_.Get(); }
    void SetNpcInCar(INpcInCar* npc) { npcInCar_ = npc; }
    SceneObject* EnteredSourceNpc() const { return enteredSourceNpc_.Get(); }
    void Park(SceneObject& enteredNpc);  // below the seat, and off
    // Puts the parked character at this place, and on. Null: nobody was parked.
    SceneObject* Unpark(const Vec3& position, const Quat& rotation);
    void Clear();  // nobody sits here any more

    Vec3 Outwards() const;  // through its door: a unit vector
    Vec3 GetSpawnPosition() const;
    Quat GetSpawnRotation() const;

private:
    Ref<INpcInCar> npcInCar_;
    Ref<SceneObject> enteredSourceNpc_, enteredSourceNpcParent_;
};

class CarSlots : public Component, public ICarSlots {
public:
    Ref<CarSlot> driverSlot;
    std::vector<Ref<CarSlot>> carSlots;  // the driver's among them: only who is listed is let out

    int TakenSeatsCount = 0;

    int SlotCount() const { return static_cast<int>(carSlots.size()); }
    CarSlot* GetSlot(int index) const;  // null outside the list
    CarSlot* GetEmptySlot() const;      // for a passenger; null: none
    bool HasDriver() const { return driverSlot && driverSlot->NpcInCar(); }

    bool HasSlots() const override { return TakenSeatsCount < SlotCount(); }
    CarSlot* EnterCar(std::string_view npcId, SceneObject* enteredNpc, bool driver,
                      const std::function<void(CarSlot&)>& onNpcEntered = {}) override;
    void ExitCarAll(bool includeDriver, const std::function<void(SceneObject& npc, bool isDriver)>& onExit = {}) override;
    SceneObject* ExitDriver() override;
    void ThrowOutAll() override;
    bool TakeShot(int damage, const Vec3& point, const Vec3& direction) override;
    struct SeatInLine {
        CarSlot* Seat = nullptr;
        float Distance = 0;  // metres from that point to the chest
    };
    SeatInLine FindShot(const Vec3& point, const Vec3& direction) const;  // whom a shot strikes that meets the car there
    SceneObject* Exit(CarSlot& seat);                                     // of who sits there. Null: it is gone
    void FallOut(CarSlot& seat);                                          // dead, through the window
    void Initialize(INpcInteractCarService& service) override { npcInteractCarService_ = &service; }

    void OnCreate() override;
    void OnDisable() override;

private:
    SceneObject* Exit(CarSlot& seat, bool isDead);
    void FallOut(CarSlot& seat, const Throw& how);

    INpcInteractCarService* npcInteractCarService_ = nullptr;
};

// Puts the feet of a seated character onto the car's floor.
class NpcInCarAnimator : public Component {
public:
    void Initialize(SceneObject* leftFoot, SceneObject* rightFoot);
};

// A person in a seat: out of sight, on the sill of the window, or risen to shoot over the roof.
class NpcInCar : public NpcBehaviourBase, public INpcInCar {
public:
    static constexpr float UP_SPEED = 3;  // m/s, of each move

    // From the seat, for one whose door is on the right.
    Vec3 targetPosition{0, 0.15f, 0};      // risen
    Vec3 hidePosition{-0.45f, -0.42f, 0};  // below the roof
    FactionType factionType{};
    bool canBeShot = false;  // in the window. The others are safe for as long as their car holds

    NpcInCar() { locationType = NpcLocationType::InCar; }

    SceneObject& Transform() override { return Owner(); }
    void Initialize(CarSlot& seat) override;
    void Shoot(const Vec3& direction) override { NpcBehaviourBase::Shoot(direction); }
    void Show(bool isShowing) override;
    void SnapHide() override;
    void Dispose() override;

    bool CanShoot() const override { return NpcBehaviourBase::CanShoot() && !isMoving_; }
    std::optional<Vec3> Chest() const;  // while it can be seen
    void Reset() override;
    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override { Reset(); }
    void OnStep() override;

private:
    using NpcBehaviourBase::Initialize;
    bool IsOfBand() const override;
    Vec3 OnMySide(const Vec3& place) const;
    bool MoveTo(const Vec3& place);  // true when it is there
    void Appear();
    void Rise();

    Ref<CarSlot> seat_;
    bool shouldRise_ = false, isMoving_ = false, hasRisen_ = false;
    bool isAppearing_ = false, isShowing_ = false;  // the first: it comes or goes
};

// On a car whose passengers shoot: shows them while they do, and for a while after.
class NpcCarBehaviour : public Component {
public:
    static constexpr float MaxIdleTime = 5;

    Ref<city::CarSlots> CarSlots;

    void Show(bool isShowing);
    bool CanShoot(const CarSlot& seat) const { return seat.NpcInCar() && seat.ShootingSlot; }
    void Shoot(const CarSlot& seat, const Vec3& direction);
    void ShootAt(IShootTargetProvider* target);  // all who can; null: they stop
    void ResetIdleTime();
    void ForceHide();

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { ForceHide(); }

protected:
    // Where somebody in this seat shoots on his own account, while there is nothing to aim at. Zero: nowhere.
    virtual Vec3 OwnAim(const CarSlot&) const { return Zero; }
    // Where a bullet really goes from this seat when the shooter aims at `aim`.
    virtual Vec3 ShotFrom(const CarSlot&, const Vec3& aim) const { return aim; }

private:
    bool isHided_ = true;
    double nextHideTime_ = 0;
};

struct INpcInCarFactory {
    virtual INpcInCar* GetNpc(std::string_view key) = 0;

protected:
    ~INpcInCarFactory() = default;
};
class NpcInCarFactoryBase : public NpcSceneFactoryBase<NpcInCar>, public INpcInCarFactory {
public:
    INpcInCar* GetNpc(std::string_view key) override { return Get(std::string(key)); }
};

// A character that gets in waits below its seat, switched off. The same object gets out again.
class NpcInteractCarServiceBase : public INpcInteractCarService {
public:
    NpcInteractCarServiceBase(INpcInCarFactory* npcInCarFactory, INpcFactory* npcFactory)
        : npcInCarFactory_(npcInCarFactory), npcFactory_(npcFactory) {}

    INpcInCar* Enter(CarSlot& sourceSlot, std::string_view npcId, SceneObject* enteredNpc, bool driver) override;
    SceneObject* Exit(CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation,
                      bool isDriver) override;

protected:
    // Who was put away, or else somebody of that id from the factory.
    static SceneObject* Exit(INpcFactory* npcFactory, CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition,
                             const Quat& spawnRotation);
    virtual INpcInCar* GetNewNpc(CarSlot& sourceSlot, std::string_view npcId);
    virtual void ProcessEnteredNpc(CarSlot& sourceSlot, SceneObject* enteredNpc);

    INpcInCarFactory* npcInCarFactory_;
    INpcFactory* npcFactory_;
};

// For the police.
class AINpcInteractCarService final : public NpcInteractCarServiceBase {
public:
    static constexpr int DefaultNpcHealth = 10;

    using NpcInteractCarServiceBase::NpcInteractCarServiceBase;
    SceneObject* Exit(CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation,
                      bool isDriver) override;

protected:
    void ProcessEnteredNpc(CarSlot& sourceSlot, SceneObject* enteredNpc) override;
};

}  // namespace city
