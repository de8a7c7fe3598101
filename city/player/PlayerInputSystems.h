#pragma once

#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "city/player/InputServices.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

// Carry what the player wants into the records of the character or the car. They sleep until they are given their services,
// and must be switched off before those go.
namespace city {

struct PlayerInputSystem : System {
    Query<InputComponent, const LocalTransform, On<PlayerTag>> characters_{Required};

    PlayerInputSystem() { Enabled = false; }
    void Initialize(const IMotionInput& input, IShootTargetProvider& shootTargetProvider);
    void OnUpdate() override;

private:
    const IMotionInput* input_ = nullptr;
    IShootTargetProvider* shootTargetProvider_ = nullptr;
};

struct PlayerVehicleInputSystem : System {
    Query<VehicleInputReader, const LocalTransform, const SpeedComponent, On<PlayerTag, HasDriverTag, CarEngineStartedTag>,
          Absent<CarStoppingEngineStartedTag>>
        driven_;
    Query<VehicleInputReader, On<PlayerTag>, Absent<CarEngineStartedTag>> parked_;
    MaybeSingleton<PlayerEnterCarStateComponent> request_;

    PlayerVehicleInputSystem() { Enabled = false; }
    void Initialize(const ICarMotionInput& input);
    void OnUpdate() override;

private:
    bool HoldsBrake(float throttle, float speed);

    const ICarMotionInput* input_ = nullptr;
    bool holdsBrake_ = false;
};

}  // namespace city
