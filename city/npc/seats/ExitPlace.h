#pragma once

#include "city/City.h"
#include "engine/physics/Solid.h"

namespace city {

class CarSlot;

// Where somebody gets out: at the own door, or else at the nearest place round the car where neither a wall nor a car stands.
// He takes the other door if he would be caught between things at his own, and goes farther from a car that burns.
RigidTransform FindExit(const CarSlot& seat);

}  // namespace city
