#pragma once

#include "city/City.h"
#include "engine/physics/PhysicsAuthoring.h"

namespace city {

// Makes its object something that is filed among the cars: none appears on it, and who looks for cars finds it.
class ObstacleAuthoring : public Component {
public:
    Ref<PhysicsShapeAuthoring> physicsShape;  // gives its bounds; none: the shape of its own object
};

}  // namespace city
