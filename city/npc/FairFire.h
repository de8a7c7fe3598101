#pragma once

#include "city/City.h"
#include "engine/render/Camera.h"

namespace city {

// Whether a player on foot may be shot at from there. Who shoots must be seen, so that the player can shoot back; the others
// fire only in bursts, or he would be safe as soon as he turned his back. `who` tells shooters apart: they take turns.
bool IsFairFire(const Camera& view, const Vec3& shooter, double now, int who);

// Whether it is the turn of this one of several, who fire or rest one after the other. In every four seconds each has so many.
bool IsTurnOf(int who, double now, double seconds = 1.2);

// Where somebody aims who seldom hits: his fire sweeps over the target, so many degrees to each side.
Vec3 SweepOver(const Vec3& from, const Vec3& target, float degrees, double now, int who);

}  // namespace city
