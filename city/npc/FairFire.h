#pragma once

#include "city/City.h"
#include "engine/render/Camera.h"

namespace city {

// Whether a player on foot may be shot at from there. Who shoots must be seen, so that the player can shoot back; the others
// fire only in bursts, or he would be safe as soon as he turned his back. `who` tells shooters apart: they take turns.
bool IsFairFire(const Camera& view, const Vec3& shooter, double now, int who);

// Whether it is the turn of this one of some shooters, who fire one after the other.
bool IsTurnToFire(double now, int who);

// Where somebody aims who seldom hits: his fire sweeps over the target, so many degrees to each side.
Vec3 SweepOver(const Vec3& from, const Vec3& target, float degrees, double now, int who);

}  // namespace city
