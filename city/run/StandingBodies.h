#pragma once

#include "city/City.h"
#include "engine/physics/PhysicsShape.h"

namespace engine {
class SceneObject;
}

// What stands for good, as a body of both kinds of physics.
namespace city {

void AddBakedShape(SceneObject& object, const PhysicsShape& shape);
void AddCollider(SceneObject& standing, const PhysicsShape& shape);

}  // namespace city
