#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <functional>
#include <string_view>

// Seats of cars. The character that sits is another object than the one that walks: see INpcInteractCarService.
namespace city {

class CarSlot;

// A person in a seat.
struct INpcInCar {
    virtual SceneObject& Transform() = 0;
    virtual void Initialize(CarSlot& seat) = 0;
    virtual void Shoot(const Vec3& direction) = 0;  // zero: no longer
    virtual void Show(bool isShowing) = 0;
    virtual void SnapHide() = 0;
    virtual void Dispose() = 0;  // back to its pool, without its weapons

protected:
    ~INpcInCar() = default;
};

// Turns a character that walks into one that sits, and back.
struct INpcInteractCarService {
    // Null when there is nobody of that id. `enteredNpc` is the character that gets in; null: somebody new.
    virtual INpcInCar* Enter(CarSlot& sourceSlot, std::string_view npcId, SceneObject* enteredNpc, bool driver) = 0;
    virtual SceneObject* Exit(CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation,
                              bool isDriver) = 0;

protected:
    ~INpcInteractCarService() = default;
};

// On a car.
struct ICarSlots {
    virtual bool HasSlots() const = 0;
    // Null when no seat is free, or nobody was seated.
    virtual CarSlot* EnterCar(std::string_view npcId, SceneObject* enteredNpc, bool driver,
                              const std::function<void(CarSlot&)>& onNpcEntered = {}) = 0;
    virtual void ExitCarAll(bool includeDriver, const std::function<void(SceneObject& npc, bool isDriver)>& onExit = {}) = 0;
    virtual SceneObject* ExitDriver() = 0;
    virtual void ThrowOutAll() = 0;  // dead: the car has burst
    // A shot at the car may hit somebody who leans out of a window there. False: it hits nobody.
    virtual bool TakeShot(int damage, const Vec3& point, const Vec3& direction) = 0;
    virtual void Initialize(INpcInteractCarService& service) = 0;

protected:
    ~ICarSlots() = default;
};

}  // namespace city
