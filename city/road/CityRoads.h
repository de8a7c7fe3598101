#pragma once

#include "city/road/RoadTypes.h"

namespace engine {
class Stage;
}

namespace city {

// A city's roads in a few numbers.
struct CityRoadsPlan {
    int Columns = 3;
    int Rows = 3;
    int Lanes = 1;             // each way, 1 to 3
    int SideLanes = 0;         // of the streets between the avenues; 0: there are no avenues
    int AvenueEvery = 3;       // the border is one, too
    float StreetLength = 100;  // metres between two crossings
    float MissingStreets = 0;  // a share up to a fourth, see TestSceneRoadGenerator
    int Seed = 1;
};

// Crossroads, T-junctions and turns on a grid: connected, baked, ready to become a city. Uses the templates in
// content/.
RoadParent& BuildCityRoads(Stage& stage, const CityRoadsPlan& plan);
// Only lays the segments, for a caller that changes them before it connects and bakes them.
RoadParent& LayCityRoads(Stage& stage, const CityRoadsPlan& plan);

}  // namespace city
