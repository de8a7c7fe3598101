#pragma once

#include "engine/base/Maths.h"

namespace engine {

// A car as it hits somebody.
struct HittingCar {
    Vec3 Velocity{0, 0, 0};  // m/s
    Vec3 Size{0, 0, 0};      // metres
    Vec3 ToPerson{0, 0, 0};  // from its middle
};
bool IsMetHeadOn(const HittingCar& car);  // else he has run into its side, or its tail

// How fast the feet and the head of somebody go as he falls. All between them goes along. Whoever gets none sinks to whichever
// side he leans, so he would lie differently on each screen.
struct Throw {
    Vec3 Feet{0, 0, 0}, Head{0, 0, 0};  // m/s

    // Limp people and cars pass through each other, so the flight alone keeps somebody out of the car that hits him. He rolls
    // over the bonnet of a fast and low one, and off to its side; others push him ahead and aside.
    static Throw ByCar(const HittingCar& car);
    // Whoever jumps out of a car rolls on beside it.
    static Throw OutOfCar(const Vec3& velocity);
    // The others take the way that the shot or the blast goes.
    static Throw ByShot(const Vec3& way);
    static Throw ByBlast(const Vec3& way);

    friend bool operator==(const Throw&, const Throw&) = default;
};

}  // namespace engine
