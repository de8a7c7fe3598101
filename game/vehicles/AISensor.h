#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Whoever drives a car in a player's place, as the sensor before it sees him.
class CarPilot {
public:
    virtual ~CarPilot() = default;
    virtual bool StopsFor(const SceneObject& obstacle) const = 0;
    virtual void Brake(bool brake) = 0;
};

// A trigger before a car that a bot drives. While an obstacle is in it the car brakes, and honks at it now and then. A vehicle
// that nobody sits in is pushed aside after a while.
class AISensor final : public Component {
public:
    void OnTriggerStay(Collider& other) override;
    void OnStep() override;

private:
    bool hasObstacle_ = false, brakes_ = false;
    double nextHorn_ = 0, brakesSince_ = 0, pushesUntil_ = 0;
};

}  // namespace game
