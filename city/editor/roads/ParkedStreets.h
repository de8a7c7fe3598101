#pragma once

#include "city/City.h"

namespace engine {
class Stage;
}

namespace city {

// After a change: a street whose last parking place is gone is a drawn street again, unless its lanes were made one by one.
void MendParkedStreets(const Stage& stage);

}  // namespace city
