#pragma once

#include <cstdint>

namespace city {

// What traffic did since somebody created TrafficFiguresSystem. All but the first two should stay 0.
struct TrafficFigures {
    int Cars = 0;  // now
    double Kilometres = 0;
    int Overlaps = 0;      // of two cars' bodies, each time anew
    int RedLightRuns = 0;  // a car's centre passed the line
    int LongStops = 0;     // of more than 3 minutes; parked cars don't count
    int RemovedStuckCars = 0;
    int NotANumber = 0;  // cars
};

}  // namespace city
