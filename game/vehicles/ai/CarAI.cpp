/*
 * Steers a car for a bot on the server by writing the input fields of the CarController beside it.
 * The seats' bot events set canDrive and the brake, and OnStep then aims at currentWaypoint and
 * holds desiredSpeed. Brake only raises or clears flags, which the CarController obeys in its own
 * step. Clients do no driving here: their OnFrame blinks the turn lights by the steer angle.
 */
#include "game/vehicles/CarAI.h"

#include "engine/navigation/NavMeshSurface.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(CarAI) {
    using T = CarAI;
    field.Order(-10);  // the car drives by what it says in the same step
    field("desiredSpeed", &T::desiredSpeed).Range(0, 1000).Unit("km/h");
    field("ignoreObstacles", &T::ignoreObstacles);
    field("steeringSensitivity", &T::steeringSensitivity).Range(0, 10).Help("Of the full lock, for each degree to turn");
    field("currentWaypoint", &T::currentWaypoint);
    field("ObstaclesTags", &T::ObstaclesTags).Help("It brakes for what has one of them");
    field("LeftTurnLights", &T::LeftTurnLights);
    field("RightTurnLights", &T::RightTurnLights);
}
NETWORKED(CarAI, "CarAI") {
    net.Variable(&CarAI::desiredSpeed);
    net.Variable(&CarAI::isSpecialTagObjectInFront);
    net.Variable(&CarAI::ignoreObstacles);
}

void CarAI::OnCreate() { carController_ = Owner().Get<CarController>(); }

void CarAI::OnStartServer() {
    VehicleSync* seats = Owner().Get<VehicleSync>();
    if (!seats) return;
    seats->OnBotIn.Add(this, [this](PlayerInteraction&) {
        canDrive = true;
        Brake(false);
    });
    // canDrive goes first, so that Brake leaves isSpecialTagObjectInFront false: the car is
    // braked, but reports no obstacle.
    seats->OnBotOut.Add(this, [this](PlayerInteraction&) {
        canDrive = false;
        Brake(true);
    });
}

// Obstacles

void CarAI::Brake(bool brake) {
    isSpecialTagObjectInFront = brake && canDrive;
    if (!carController_) return;
    if (brake) carController_->verticalInput = 0;
    // This is what holds the car. OnStep writes a new throttle in each step, but
    // CarController::Drive gives no torque while isBreaking is set.
    carController_->isBreaking = brake;
}

bool CarAI::StopsFor(const SceneObject& obstacle) const {
    return !ignoreObstacles && &obstacle != &Owner() && !obstacle.IsBelow(Owner()) &&
           std::ranges::find(ObstaclesTags, obstacle.Tag()) != ObstaclesTags.end();
}

// Driving

float CarAI::SteeringTo(const Vec3& seen, float sensitivity) {
    // A point at x = 1, z = 1 is 45° to the right; at a sensitivity of 0.02 that steers 0.9, and
    // from 50° on it is full lock.
    return std::clamp(std::atan2(seen.x, seen.z) * RadiansToDegrees * sensitivity, -1.0f, 1.0f);
}

float CarAI::ThrottleFor(float desiredSpeed, float speed) {
    constexpr float ForEachKmh = 0.4f;
    // From 2.5 km/h too slow on it is full throttle; 1 km/h too fast gives -0.4, which Drive takes
    // as braking while the car rolls forwards.
    return std::clamp((desiredSpeed - speed) * ForEachKmh, -1.0f, 1.0f);
}

// Bots walk on the same ground, and come out of their houses when it is there.
bool CarAI::IsCityReady() {
    if (!ground_ && Place()) {
        const std::vector<NavMeshSurface*> surfaces = Place()->FindAll<NavMeshSurface>();
        if (!surfaces.empty()) ground_ = *surfaces.front();
    }
    // A place without any NavMeshSurface counts as ready, or its cars would wait for ever.
    return !ground_ || ground_->IsBuilt();
}

// Nobody drives as if on rails: it sways a little, and its foot is not quite steady.
void CarAI::OnStep() {
    constexpr float Sway = 0.1f, Unsteady = 0.1f, SwingsPerSecond = 0.1f;  // metres; of the throttle
    if (!isServer() || !carController_ || !carController_->isControlledByCarAi || !IsCityReady()) return;
    const auto now = static_cast<float>(GetStage().Time.Now().Elapsed);
    // One swing takes 10 s. The NetId shifts it, so that cars don't all sway in unison.
    const float swing = std::sin(now * SwingsPerSecond * 2 * Pi + static_cast<float>(NetId()));
    if (currentWaypoint && canDrive) {
        const Vec3 aim = currentWaypoint->Position() + currentWaypoint->Right() * (swing * Sway);
        const float steering = SteeringTo(Owner().ToLocal(aim), steeringSensitivity);
        // Backwards, the same lock turns the nose the other way.
        carController_->horizontalInput = carController_->currentSpeed < 0 ? -steering : steering;
    }
    // The swing takes the factor from 0.9 to 1, never above what ThrottleFor allows.
    carController_->verticalInput = ThrottleFor(desiredSpeed, Vehicle::SpeedOf(Owner())) * (1 - Unsteady * (0.5f - swing / 2));
}

// Turn lights

void CarAI::OnFrame() {
    constexpr float Straight = 1, Turning = 5;  // degrees; between them it goes on blinking
    constexpr double BlinksPerSecond = 1.5;
    if (!isClient() || !carController_) return;
    const float angle = carController_->isControlledByCarAi ? carController_->currentSteerAngle : 0;
    if (std::abs(angle) <= Straight) blinks_ = nullptr;
    if (std::abs(angle) >= Turning) blinks_ = angle > 0 ? RightTurnLights : LeftTurnLights;
    const bool isLit = std::fmod(GetStage().Time.Now().Elapsed * BlinksPerSecond, 1) < 0.5;
    for (const Ref<SceneObject>& light : {LeftTurnLights, RightTurnLights}) {
        const bool shines = isLit && light == blinks_;
        if (light && light->IsActive() != shines) light->SetActive(shines);
    }
}

}  // namespace game
