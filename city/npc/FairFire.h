#pragma once

#include "city/City.h"
#include "engine/render/Camera.h"

namespace city {

// Whether a player on foot may be shot at from there. A shooter in the picture may fire, since the player can shoot back. One
// outside of it fires in bursts, or the player would be safe as soon as he turned his back. `who` tells shooters apart.
bool IsFairFire(const Camera& view, const Vec3& shooter, double now, int who);

// Shooters fire one after the other, and rest meanwhile: whether it is this one's turn. It lasts so many of every four seconds.
bool IsTurnOf(int who, double now, double seconds = 1.2);

// Where a shooter aims who shall seldom hit: his fire sweeps over the target, so many degrees to each side.
Vec3 SweepOver(const Vec3& from, const Vec3& target, float degrees, double now, int who);

}  // namespace city
