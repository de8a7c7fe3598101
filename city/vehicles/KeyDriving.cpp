#include "city/vehicles/KeyDriving.h"

#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/CarEntityAuthoringBase.h"
#include "city/vehicles/VehicleAuthoring.h"

namespace city::KeyDriving {

namespace {

constexpr float ReverseRate = 0.56f;  // the greatest speed backwards, as a share of that forwards

// How far the wheels turn at a speed, from 0 to 1. A key knows only all or nothing, and a fast car would spin or fall over.
float SteeringShare(const CustomSteeringData& steering, float speed) {
    constexpr float Sideways = 7;  // m/s²
    return std::min(std::atan2(steering.WheelBase * Sideways, speed * speed) / steering.MaxSteeringAngle, 1.0f);
}

Curve SteeringLimit(const CustomSteeringData& steering) {
    constexpr float Speeds[] = {0, 4, 6, 8, 11, 15, 20, 30};
    std::vector<CurveKey> keys;
    for (const float speed : Speeds) {
        const float slope = SteeringShare(steering, speed + 0.5f) - SteeringShare(steering, speed - 0.5f);
        keys.push_back({speed, SteeringShare(steering, speed), slope, slope});
    }
    return Curve(std::move(keys));
}

// Of the pull that a car has. The engine of a lorry is stronger, but not by as much as the lorry is heavier.
float ShareOfPull(float mass) {
    constexpr float HeaviestVan = 2400;
    return std::min(std::sqrt(HeaviestVan / mass), 1.0f);
}

}  // namespace

void Tune(VehicleAuthoring& springs, const CarWheelAuthoring& layout, float mass) {
    constexpr float Pull = 6, Coasting = 2.2f;  // m/s². Of the first, a fifth is lost: a wheel that hardly slips has less grip
    springs.ForwardFriction = Pull * ShareOfPull(mass) * mass / static_cast<float>(layout.wheels.size());
    springs.EngineBraking = Coasting / (Pull * ShareOfPull(mass));
    springs.ReverseRate = ReverseRate;
    constexpr float Understeer = 1.6f;  // its tyres slide, so it turns like a longer car
    CustomSteeringData steering =
        VehiclePhysics::SteeringOf({.Wheels = layout.wheels}, springs.MaxSteeringAngle, springs.RearSteering);
    steering.WheelBase *= Understeer;
    springs.CustomSteeringLimit = true;
    springs.SteeringLimitCurve = SteeringLimit(steering);
    constexpr float TopSpeed = 22.2f;  // m/s, as in the other world
    springs.TransmissionRate = TopSpeed * springs.WheelMass * layout.wheelRadius / (2 * springs.Torque.Evaluate(0));
}

void Tune(ArcadeVehicleController& car) {
    constexpr float Pull = 4.6f;       // m/s²
    constexpr float FullBrake = 3.2f;  // 1/s, of all wheels. A tenth of it works without throttle
    car.m_AcceleratePower *= Pull * ShareOfPull(car.Mass()) / car.FullAcceleration();
    car.m_BrakesPower = FullBrake / static_cast<float>(car.allWheels.size());
    car.m_MaxReverseSpeed = car.m_MaxSpeed * ReverseRate;
}

float Steer(const ArcadeVehicleController& car, float steering, float wanted, float seconds) {
    constexpr float FullWays = 4;  // that the wheels turn in a second
    const float target = wanted * SteeringShare(car.SteeringData(), car.ForwardSpeed());
    return std::clamp(target, steering - FullWays * seconds, steering + FullWays * seconds);
}

}  // namespace city::KeyDriving
