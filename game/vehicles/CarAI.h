#pragma once

#include "game/vehicles/AISensor.h"
#include "game/vehicles/CarController.h"
#include "game/world/Instance.h"

namespace engine {
class NavMeshSurface;
}

namespace game {

class PlayerInteraction;

// Drives a car, on the server, for the bot that sits at the wheel: towards a waypoint, as fast as it is told. Who reaches a
// waypoint is handed the next one by that.
class CarAI final : public NetworkComponent, public CarPilot, public WaypointFollower {
public:
    bool canDrive = false;                    // a bot is at the wheel, so it may steer
    SyncVar<float> desiredSpeed{12.0f};       // km/h
    SyncVar<bool> isSpecialTagObjectInFront;  // it brakes for one
    SyncVar<bool> ignoreObstacles;
    float steeringSensitivity = 1;  // of the full lock, for each degree that it has to turn
    Ref<SceneObject> currentWaypoint;
    std::vector<std::string> ObstaclesTags;  // what it brakes for
    Ref<SceneObject> LeftTurnLights, RightTurnLights;

    void SetWaypoint(SceneObject& waypoint) { currentWaypoint = waypoint; }
    void StartAt(SceneObject& waypoint) override { SetWaypoint(waypoint); }
    void Brake(bool brake) override;
    bool StopsFor(const SceneObject& obstacle) const override;

    // From -1 to 1, for a point as seen from the car, and for speeds in km/h.
    static float SteeringTo(const Vec3& seen, float sensitivity);
    static float ThrottleFor(float desiredSpeed, float speed);

    void OnCreate() override;
    void OnStartServer() override;
    void OnStep() override;
    void OnFrame() override;

private:
    bool IsCityReady();

    Ref<CarController> carController_;
    Ref<NavMeshSurface> ground_;
    Ref<SceneObject> blinks_;
};

}  // namespace game
