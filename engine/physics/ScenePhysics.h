#pragma once

#include "engine/base/Maths.h"

namespace engine {
class Scene;
}

// The physics of the current stage's objects as a whole. It steps by itself, after the components' step hooks.
namespace engine::ScenePhysics {

Vec3 Gravity();
void SetGravity(const Vec3& gravity);

// Off, nothing moves and no contact or trigger hook runs. Queries and walking capsules go on.
bool IsStepping();
void SetStepping(bool steps);

// From now on the scene's objects meet only each other, and only queries that name one of them find them. The origin is a place
// in the scene: the same things happen around it, bit for bit, wherever it lies.
void GiveOwnWorld(Scene& scene, const Vec3& origin);
bool HasOwnWorld(Scene& scene);

}  // namespace engine::ScenePhysics
