#include "city/npc/Steering.h"

#include "city/pedestrians/LocalAvoidance.h"
#include "city/vehicles/CarFootprint.h"

#include <glm/common.hpp>

namespace city {

namespace {

struct Gap {
    Vec3 Outwards{0, 0, 0};     // from the car, on the ground; zero for who is above or below it
    float Distance = INFINITY;  // negative inside the car
};

// Measured at the chest, so that a car that lies on its side is as wide as it looks.
Gap GapTo(const CarHashEntityComponent& car, const Vec3& feet) {
    constexpr float ChestHeight = 0.9f, Level = 0.7f;
    const Vec3 half = car.BoundsSize * 0.5f;
    const Vec3 way = Conjugate(car.Rotation) * (feet + Up * ChestHeight - car.Position) - Up * half.y;
    const Vec3 beyond = glm::abs(way) - half;
    if (const Vec3 outside = glm::max(beyond, Zero); outside != Zero)
        return {NormalizedSafe(Flat(car.Rotation * (outside * glm::sign(way)))), Length(outside)};

    Gap nearest{.Distance = -INFINITY};
    for (int axis = 0; axis < 3; ++axis) {
        Vec3 side = Zero;
        side[axis] = way[axis] < 0 ? -1.0f : 1.0f;
        const Vec3 outwards = car.Rotation * side;
        if (std::abs(outwards.y) < Level && beyond[axis] > nearest.Distance)
            nearest = {NormalizedSafe(Flat(outwards)), beyond[axis]};
    }
    return nearest;
}

}  // namespace

Vec2 InputRoundCars(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& point, float radius) {
    constexpr int MostCars = 3;
    constexpr float Berth = 0.3f;     // beyond the radius, at corners
    constexpr float Brushing = 0.1f;  // who would only brush past a car slides along it
    Vec3 aim = point;
    for (int i = 0; i < MostCars; ++i) {
        const auto* car = LocalAvoidance::FindBlockingCar(cars, config, from, aim, radius - Brushing);
        if (!car) break;
        const ObstacleLayout outline(car->Position, car->Rotation, car->BoundsSize * 0.5f, radius + Berth);
        aim = LocalAvoidance::CornersToPass(outline, from, aim, Berth * Berth).front();
    }
    return InputTowards(from, aim);
}

Vec3 BesideCars(const CarGrid& cars, const Vec3& place, float radius) {
    Vec3 free = place;
    cars.Near(place, CarReach, [&](const CarHashEntityComponent& car) {
        const Gap gap = GapTo(car, free);
        if (gap.Distance < radius) free += gap.Outwards * (radius - gap.Distance);
        return false;
    });
    return free;
}

Vec3 SlideAlongCars(const CarGrid& cars, const Vec3& position, float radius, Vec3 velocity, float seconds) {
    constexpr float StepAway = 1;  // m/s
    constexpr int Passes = 2;      // what slides along one car may run into the next
    for (int pass = 0; pass < Passes; ++pass)
        cars.Near(position, CarReach, [&](const CarHashEntityComponent& car) {
            const Gap gap = GapTo(car, position);
            const float least = std::min((radius - gap.Distance) / seconds, StepAway), leaving = Dot(velocity, gap.Outwards);
            if (leaving < least) velocity += gap.Outwards * (least - leaving);
            return false;
        });
    return velocity;
}

}  // namespace city
