#pragma once

#include "city/run/CityPlan.h"

namespace city {

class CityBuilder;

// How many vehicles run on the lines of a city that is being built. A line without a ring of streets has none.
TransportPlan CountLineVehicles(const CityBuilder& city);

}  // namespace city
