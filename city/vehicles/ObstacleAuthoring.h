#pragma once

#include "city/City.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/physics/PhysicsAuthoring.h"

namespace city {

// Makes its object something that is filed among the cars: none appears on it, traffic stops before it or drives round it, and
// who looks for cars finds it.
class ObstacleAuthoring : public Component {
public:
    // The first of these gives its bounds; with neither, the shape of its own object.
    Ref<PhysicsShapeAuthoring> physicsShape;
    Ref<NavMeshObstacle> navMeshObstacle;
};

}  // namespace city
