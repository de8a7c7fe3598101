#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

// How a driver sets out, and how he backs up.
namespace city {

// Whether it is free to leave its lane, or to back up.
bool MaySetOut(const EntityManager& entities, Entity car);
// `side`: where it turns out, -1 is left.
void SendRound(const WayRoundRoad& road, Entity car, const TrafficWayRoundComponent& way, int side = -1);

// The cars on the ground that a car needs to back up in a lane that leads in this direction.
struct CarsOnWayBack {
    const CarHashEntityComponent* Next = nullptr;
    float Gap = EndlessRoom;        // up to that one
    bool IsSomebodyMoving = false;  // he may be coming up, or turning out
};
CarsOnWayBack FindCarsOnWayBack(const EntityManager& entities, const CarGrid& cars, Entity car, const Vec3& lane);

// The one behind may have to do so first. Nobody backs up into a crossing. False: it does not set out yet.
bool BackUp(const WayRoundRoad& road, Entity car, float metres);
// Also on its way round something, or to another lane: that ends then. False: it can't, and keeps to it.
bool BackOut(const WayRoundRoad& road, Entity car, float metres);

}  // namespace city
