#include "game/vehicles/AISensor.h"

#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/vehicles/CarController.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(AISensor) {}

void AISensor::OnTriggerStay(Collider& other) {
    const CarPilot* pilot = Owner().GetInParents<CarPilot>();
    if (!pilot || !pilot->StopsFor(other.Owner())) return;
    const VehicleSync* vehicle = other.Owner().Get<VehicleSync>();
    const bool isAbandoned = vehicle && vehicle->People().empty();
    hasObstacle_ |= !isAbandoned || GetStage().Time.Now().Elapsed >= pushesUntil_;
}

// An obstacle that was destroyed leaves no trigger, so what counts is what the last step has found.
void AISensor::OnStep() {
    constexpr double Patience = 10, LongestWait = 25, Pushing = 15;  // s
    const bool brakes = std::exchange(hasObstacle_, false);
    CarController* car = Owner().GetInParents<CarController>();
    CarPilot* pilot = Owner().GetInParents<CarPilot>();
    if (!car || !pilot || !car->isServer() || !car->isControlledByCarAi) return;
    // In a bend it looks along the chord of the way.
    Owner().SetLocalRotation(AngleAxis(car->currentSteerAngle / 2, Up));
    const double now = GetStage().Time.Now().Elapsed;
    if (std::exchange(brakes_, brakes) != brakes) {
        pilot->Brake(brakes);
        brakesSince_ = now;
    }
    if (brakes && now > brakesSince_ + LongestWait) pushesUntil_ = now + Pushing;
    if (!brakes || now < nextHorn_) return;
    nextHorn_ = now + Patience;
    car->CmdHorn();
}

}  // namespace game
