#include "city/traffic/hulls/HullDriver.h"

#include "city/traffic/driving/TrafficMovement.h"

namespace city::HullDriver {

namespace {

float StrongestChange(const TrafficSettingsComponent& settings, float speed, float change) {
    if (change * speed < 0) return settings.BrakePower;
    return change > 0 ? settings.Acceleration : settings.BackwardAcceleration;
}

// The bicycle model, solved for the car's origin: that moves straight at the target, as it does on a car without physics. The
// faster the car, the further ahead the target is taken to be.
float ForwardCurvature(const Hull& hull, const Vec3& target) {
    constexpr float LookAhead = 0.3f, Nearest = 0.5f;  // seconds, metres
    const float ahead = std::max({target.z, hull.Speed * LookAhead, Nearest});
    if (target.z < 0) return std::copysign(1.0f, target.x);
    return target.x / (ahead * std::max(-hull.RearAxle, Nearest));
}

// Pure pursuit from the rear axle, which goes first.
float BackwardCurvature(const Hull& hull, const Vec3& target) {
    return 2 * target.x / std::max(LengthSquared(Flat(target - Forward * hull.RearAxle)), 1.0f);
}

}  // namespace

// A proportional controller on the speed.
VehicleInputReader Pedals(const Hull& hull, const VehicleInputReader& wanted, const TrafficSettingsComponent& settings,
                          float limit, float frameSeconds) {
    constexpr float QuickestResponse = 0.05f;  // seconds in which it would make up a difference
    constexpr float Standing = 0.5f;           // from here on the handbrake holds it
    if (hull.FullAcceleration <= 0) return wanted;
    const bool stops = wanted.HandbrakeInput == 1 || wanted.Throttle == 0;
    if (stops && std::abs(hull.Speed) < std::max(Standing, settings.BrakePower * frameSeconds))
        return VehicleInputReader::GetBrake();

    const float allowed = limit > 0 ? std::min(limit, settings.MaxSpeed) : settings.MaxSpeed;
    const float target = stops ? 0 : allowed * TrafficMovement::DirectionOf(wanted.Throttle);
    const float change = (target - hull.Speed) / std::max(QuickestResponse, 2 * frameSeconds);
    const float strongest = std::min(StrongestChange(settings, hull.Speed, change), hull.FullAcceleration);
    return {.Throttle = std::clamp(change, -strongest, strongest) / hull.FullAcceleration};
}

float Steering(const Hull& hull, const Vec3& target, bool isBackingUp) {
    constexpr float HardestCornering = 14;  // m/s²
    if (hull.FullSteering <= 0) return 0;
    const float tightest = HardestCornering / std::max(hull.Speed * hull.Speed, 1.0f);
    const float curvature = isBackingUp ? BackwardCurvature(hull, target) : ForwardCurvature(hull, target);
    const float angle = std::atan(std::clamp(curvature, -tightest, tightest) * (hull.FrontAxle - hull.RearAxle));
    return std::clamp(angle / hull.FullSteering, -1.0f, 1.0f);
}

}  // namespace city::HullDriver
