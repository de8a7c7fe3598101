#pragma once

#include "city/core/CullComponents.h"
#include "city/graph/Components.h"
#include "city/pedestrians/Configs.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/Query.h"
#include "engine/navigation/Components.h"

// How characters get past cars and props. They know cars by the ground that these cover: in the hybrid world, and without
// physics, cars are no bodies that an entity could bump into.
namespace city {

// For InputComponent. Zero when the point lies under the feet.
inline Vec2 InputTowards(const Vec3& from, const Vec3& point) {
    const Vec3 way = NormalizedSafe(Flat(point - from));
    return {way.x, way.z};
}
// The same for somebody in whose way cars may stand: towards the next corner of the shortest way round them. Zero: he is there,
// or as near as they let him.
Vec2 InputRoundCars(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& point, float radius);
// Towards the next corner of a planned path. One on which a car stands is left out.
Vec2 InputAlongPath(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& corner,
                    Elements<NavWaypointElement> path, float radius);

// Away from somebody who is nearer than one likes in a fight: the nearer, the longer. Zero: there is room enough.
Vec3 StepApart(const Vec3& other, const Vec3& place, float room = 3.6f);

// Whoever comes under such a car dies, so characters leap out of its way. A slower one shoves them aside.
bool RunsPeopleOver(const CarHashEntityComponent& car);

// A car as long as the ground that it will have covered after so many seconds.
CarHashEntityComponent SweptBy(CarHashEntityComponent car, float seconds);

// The last point on a straight way that somebody reaches before a car is in the way.
Vec3 UpToCars(const CarGrid& cars, const Vec3& from, const Vec3& to, float radius);

// The way out of cars that have driven into somebody since they were filed.
Vec3 WayOutOfCars(const EntityManager& entities, const CarGrid& cars, const Vec3& position, float radius);

// What is left of a velocity where cars stand: a character slides along them, and steps away if it stands too near. With
// foresight, the ground counts that a car covers within so many seconds.
Vec3 SlideAlongCars(const CarGrid& cars, const Vec3& position, float radius, Vec3 velocity, float seconds, float foresight = 0);
// The same where props stand, whose bodies let people through. A character that runs against something narrow goes on beside
// it.
struct StandingProp {
    Vec3 Position;  // its middle, on the ground
    Quat Rotation;
    Vec3 Size;
    bool HasSeats = false;  // people who sit there are a part of the prop
};
using PropGrid = PlaceGrid<StandingProp>;
// All that stand near the player: a single component.
struct StandingProps : Unhashed {
    const PropGrid* All = nullptr;
};
Vec3 SlideAlongProps(const PropGrid& props, const Vec3& position, float radius, Vec3 velocity, float seconds);
// The same for somebody who finds his own way, which knows nothing of props: he goes round the nearer end also of a wide one.
Vec3 WalkRoundProps(const PropGrid& props, const Vec3& position, float radius, Vec3 velocity, float seconds);
// The same where people sit, and where other characters stand if these count. Pedestrians who stand step aside themselves.
Vec3 SlideAlongPeople(const PeopleGrid& people, Entity self, const Vec3& position, float radius, Vec3 velocity, float seconds,
                      bool alongCharacters);
// The way of somebody who runs among pedestrians, who can't all make room in time: he slips past them, and shoulders his way
// through a crowd at a walk. Those who flee hold up nobody.
Vec3 ThroughPedestrians(const EntityManager& entities, const PeopleGrid& people, const Vec3& position, float radius,
                        const Vec3& way, float runningSpeed);

}  // namespace city
