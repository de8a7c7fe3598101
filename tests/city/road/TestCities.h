/*
 * Sample city plans for tests to run through, from full grids to ones with missing streets, side
 * lanes and avenues, and a printer for them.
 */
#pragma once

#include "city/road/CityRoads.h"

#include <ostream>

namespace city {

// Between them they have every kind of segment.
inline constexpr CityRoadsPlan TestCities[] = {
    {.Columns = 3, .Rows = 3, .Lanes = 1},
    {.Columns = 4, .Rows = 3, .Lanes = 2},
    {.Columns = 3, .Rows = 4, .Lanes = 3},
    {.Columns = 5, .Rows = 5, .Lanes = 1, .MissingStreets = 0.25f},
    {.Columns = 7, .Rows = 6, .Lanes = 2, .SideLanes = 1, .MissingStreets = 0.25f},
    {.Columns = 5, .Rows = 5, .Lanes = 3, .SideLanes = 2, .AvenueEvery = 2},
};

// GoogleTest finds PrintTo through the namespace of the plan, so it has to stay in city.
inline void PrintTo(const CityRoadsPlan& plan, std::ostream* out) {
    *out << plan.Columns << " x " << plan.Rows << ", " << plan.Lanes << " lanes, " << plan.SideLanes << " in side streets";
}

}  // namespace city
