#include "city/core/Groups.h"
#include "city/traffic/Components.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "engine/entities/System.h"

namespace city {

namespace {

float StrongestChange(const TrafficSettingsComponent& settings, float speed, float change) {
    if (change * speed < 0) return settings.BrakePower;
    return change > 0 ? settings.Acceleration : settings.BackwardAcceleration;
}

// Traffic only says "go", "too fast" or "stop". An arcade car that took this literally would nod with every change, and stop
// late. So a proportional controller works its pedals, as hard as traffic plans with.
VehicleInputReader WithPedalsFor(float targetSpeed, VehicleInputReader input, const ArcadeVehicleController& car,
                                 const TrafficSettingsComponent& settings, float frameSeconds) {
    constexpr float QuickestResponse = 0.05f;  // seconds in which it would make up a difference
    constexpr float Standing = 0.8f;           // from here on no pedal is pressed
    constexpr float Shoved = 0.1f;             // below it the handbrake holds the car, but not against whoever pushes on
    const float speed = car.ForwardSpeed(), full = car.FullAcceleration();
    if (full <= 0) return input;
    const bool stands = targetSpeed == 0 && std::abs(speed) < std::max(Standing, settings.BrakePower * frameSeconds);
    const float change = (targetSpeed - speed) / std::max(QuickestResponse, 2 * frameSeconds);
    const float strongest = std::min(StrongestChange(settings, speed, change), full);
    input.Throttle = stands ? 0 : std::clamp(change, -strongest, strongest) / full;
    input.HandbrakeInput = stands && std::abs(speed) < Shoved;
    return input;
}

// A limit of 0 or less is none. The throttle's sign does not tell the direction: it is turned round when the car is too fast.
float SpeedAskedFor(const VehicleInputReader& input, PathForwardType direction, float limit, float maxSpeed) {
    if (input.HandbrakeInput == 1 || input.Throttle == 0) return 0;
    const float allowed = limit > 0 ? std::min(limit, maxSpeed) : maxSpeed;
    return direction == PathForwardType::Backward ? -allowed : allowed;
}

}  // namespace

// Hands the input to the hulls that drive, in time for the scene's next steps. With a frame more of delay, cars weave when
// frames are long.
struct TrafficHullInputSystem : System {
    Query<const CarEntityAdapterLink, const VehicleInputReader, const SpeedComponent, Maybe<const TrafficPathComponent>,
          Maybe<const TrafficSettingsComponent>, Off<TrafficSceneMovementDisabled>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Each([frame = Time().Delta](const CarEntityAdapterLink& link, const VehicleInputReader& wanted,
                                          const SpeedComponent& speed, const TrafficPathComponent* path,
                                          const TrafficSettingsComponent* settings) {
            if (!link.Adapter) return;
            // Another controller, and a car that traffic does not drive, get the input as it is.
            const auto* arcade = link.Adapter->Owner().Get<ArcadeVehicleController>();
            if (!arcade || !path || !settings) return link.Adapter->UpdateInput(wanted);
            const float target = SpeedAskedFor(wanted, path->PathDirection, speed.CurrentLimit, settings->MaxSpeed);
            link.Adapter->UpdateInput(WithPedalsFor(target, wanted, *arcade, *settings, frame));
        });
    }
};
SYSTEM(TrafficHullInputSystem).In<SimulationGroup>().After<TrafficInputGroup>();

}  // namespace city
