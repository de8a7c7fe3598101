#pragma once

#include "city/pedestrians/Configs.h"
#include "city/vehicles/CarHashMap.h"

// How characters get past cars. They know them by the ground that they cover: in the hybrid world, and without physics, cars
// are no bodies that an entity could bump into.
namespace city {

// For InputComponent. Zero when the point lies under the feet.
inline Vec2 InputTowards(const Vec3& from, const Vec3& point) {
    const Vec3 way = NormalizedSafe(Flat(point - from));
    return {way.x, way.z};
}
// The same for somebody in whose way cars may stand: towards the next corner of the first one.
Vec2 InputRoundCars(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& point, float radius);

// A car as long as the ground that it will have covered after so many seconds.
CarHashEntityComponent SweptBy(CarHashEntityComponent car, float seconds);

// The last point on a straight way that somebody reaches before a car is in the way.
Vec3 UpToCars(const CarGrid& cars, const Vec3& from, const Vec3& to, float radius);

// What is left of a velocity where cars stand: who walks against one slides along it. Who stands too near steps away. With
// foresight, the ground counts that a car covers within so many seconds.
Vec3 SlideAlongCars(const CarGrid& cars, const Vec3& position, float radius, Vec3 velocity, float seconds, float foresight = 0);
// The same where other characters stand.
Vec3 SlideAlongCharacters(const PeopleGrid& people, Entity self, const Vec3& position, float radius, Vec3 velocity,
                          float seconds);

}  // namespace city
