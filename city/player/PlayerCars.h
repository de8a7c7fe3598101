#pragma once

#include "city/npc/CarSlots.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"

// How the player and the band get into cars and out of them.
namespace city {

struct IPlayerInteractCarService {
    // Seats the character as the driver. False: nothing has changed.
    virtual bool EnterCar(SceneObject& car, SceneObject& enteredNpc) = 0;
    virtual void ExitCar(SceneObject& car) = 0;  // everybody. A driver who was shot falls out of it
    // Somebody who sits there, by lot: the more health one began with, the more often, so the band holds out about as long as
    // the player. The dead fall out of the car. Not the driver: with him all get out.
    virtual void HurtSomebodyIn(SceneObject& car, int damage) = 0;
    virtual int FullHealthOfDriver(const SceneObject& car) const = 0;  // 0: nobody drives

protected:
    ~IPlayerInteractCarService() = default;
};

IHealth* HealthOfDriver(const SceneObject* car);  // null: nobody drives

class PlayerInteractCarService : public Component, public IPlayerInteractCarService {
public:
    void Construct(PlayerSession* playerSession) { playerSession_ = playerSession; }
    bool EnterCar(SceneObject& car, SceneObject& enteredNpc) override;
    void ExitCar(SceneObject& car) override;
    void HurtSomebodyIn(SceneObject& car, int damage) override;
    int FullHealthOfDriver(const SceneObject& car) const override;

private:
    int FullHealthOf(const CarSlot& seat) const;         // of who sits there
    CarSlot* DrawWhoIsHit(const CarSlots& seats) const;  // null: nobody sits there

    Ref<PlayerSession> playerSession_;
};

class PlayerNpcInCarFactory : public NpcInCarFactoryBase {
public:
    // Without an id anybody comes: one after the other, as they stand in the list.
    INpcInCar* GetNpc(std::string_view key) override;

private:
    int comers_ = 0;
};

// Somebody who gets in goes on as another object, and the session says that both are one person. The driver controls the car.
class PlayerNpcInteractCarService : public NpcInteractCarServiceBase {
public:
    PlayerNpcInteractCarService(PlayerActorTracker& playerActorTracker, PlayerSession& playerSession,
                                IPlayerNpcFactory* playerNpcFactory, INpcInCarFactory* npcInCarFactory,
                                IPlayerMobNpcFactory* playerMobNpcFactory)
        : NpcInteractCarServiceBase(npcInCarFactory, playerMobNpcFactory),
          playerActorTracker_(playerActorTracker),
          playerSession_(playerSession),
          playerNpcFactory_(playerNpcFactory) {}

    INpcInCar* Enter(CarSlot& sourceSlot, std::string_view npcId, SceneObject* enteredNpc, bool driver) override;
    SceneObject* Exit(CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation,
                      bool isDriver) override;

protected:
    void ProcessEnteredNpc(CarSlot& sourceSlot, SceneObject* enteredNpc) override;

private:
    PlayerActorTracker& playerActorTracker_;
    PlayerSession& playerSession_;
    IPlayerNpcFactory* playerNpcFactory_;
};

// The character waits below its seat, and gets out as the same object.
class PlayerCustomNpcExitCarService final : public PlayerNpcInteractCarService {
public:
    using PlayerNpcInteractCarService::PlayerNpcInteractCarService;

protected:
    void ProcessEnteredNpc(CarSlot& sourceSlot, SceneObject* enteredNpc) override {
        NpcInteractCarServiceBase::ProcessEnteredNpc(sourceSlot, enteredNpc);
    }
};

// Where cars are not to be entered.
class EmptyInteractCarService final : public INpcInteractCarService {
public:
    INpcInCar* Enter(CarSlot&, std::string_view, SceneObject*, bool) override;
    SceneObject* Exit(CarSlot&, std::string_view, const Vec3&, const Quat&, bool) override;
};

// All in the player's car shoot at what he aims at. While he aims at nothing, the band fires back at the police.
class PlayerNpcCarBehaviour : public NpcCarBehaviour {
public:
    void Initialize(IShootTargetProvider* targetProvider) { targetProvider_ = targetProvider; }
    void OnFrame() override;

private:
    Vec3 OwnAim(const CarSlot& seat) const override;
    Vec3 ShotFrom(const CarSlot& seat, const Vec3& aim) const override;

    IShootTargetProvider* targetProvider_ = nullptr;
};

}  // namespace city
