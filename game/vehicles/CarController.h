#pragma once

#include "engine/physics/Righting.h"
#include "game/rig/ChaseView.h"
#include "game/vehicles/Vehicle.h"

namespace engine {
class MeshRenderer;
class RigidBody;
class WheelCollider;
}  // namespace engine

namespace game {

class CarHorn;

// What others see of what a driver does. Shares are hundredths.
struct CarSigns {
    int8_t Steering = 0, Throttle = 0;
    bool areHeadLightsOn = false, areBrakeLightsOn = false, areReverseLightsOn = false, isLightbarOn = false;

    friend bool operator==(const CarSigns&, const CarSigns&) = default;
};

// Drives a car: the local player's keys when he is at the wheel, or else what others set, such as the bot's driver.
class CarController final : public Vehicle, public ChaseView {
public:
    // What it is driven by, from -1 to 1. Copies have the driver's.
    float horizontalInput = 0, verticalInput = 0;
    bool isBreaking = false;
    float currentSteerAngle = 0;  // degrees, to the right
    float currentSpeed = 0;       // km/h, as each peer measures it; negative backwards
    SyncVar<CarSigns> signs;

    float motorForce = 850, breakForce = 3000;                // N m at each wheel
    float maxSteerAngle = 35;                                 // degrees, at walking pace
    float topSpeed = 130;                                     // km/h
    std::vector<Ref<WheelCollider>> frontWheels, rearWheels;  // each the left one first
    Ref<MeshRenderer> hull;
    Ref<SceneObject> HeadLightsOn, driveBackwardsLights, SteeringWheel;
    bool isPoliceCar = false;
    Ref<SceneObject> LightbarOn, PoliceSirenSound;
    float SyncInputTime = 0.1f;  // s
    int32_t CarHornID = 0;
    Ref<CarHorn> CarHornSoundPrefab;

    void CmdSendInputToServer(const CarSigns& now);
    void CmdHorn();
    void RpcHorn();

    // How far the front wheels may turn at a speed in m/s, so that the tyres hold.
    static float MostSteering(float atWalkingPace, float speed);

    void OnStartServer() override;
    void OnStart() override;
    void OnStep() override;
    void OnContactStay(const Contact& contact) override;
    void OnFrame() override;

private:
    void ReadInput();
    bool WasSpaceTapped();
    void ReadSwitches();
    void SetParked(bool isParked);
    void Drive(float seconds);
    void GetOffSide(RigidBody& body, float seconds);
    void Announce();
    void ShowWheels();
    void ShowLights();

    bool hasDriven_ = false, wantsHeadLights_ = false, wantsLightbar_ = false;
    bool slowsDown_ = false, isParked_ = false, slips_ = false;
    Righting righting_;
    float spin_ = 0;  // radians, of the wheels
    Quat restOfSteeringWheel_ = Identity;
    double nextTick_ = 0, nextHorn_ = 0;
    double spaceFrom_ = -INFINITY;  // when that key went down; never: it has counted
};

}  // namespace game
