#pragma once

#include "city/City.h"
#include "engine/entities/Component.h"

namespace city {

// There once more cars are asked for than the streets take.
struct FullStreets {
    int Cars = 0, WantedCars = 0;
};

// What a run has to tell about its traffic: a singleton of every world, counted from the creation of TrafficFiguresSystem on.
// The counts should stay 0.
struct TrafficFigures : Unhashed {
    bool IsCounted = false;  // until then the others mean nothing
    double DistanceKm = 0;   // that all cars drove together
    int Overlaps = 0;        // of two cars' bodies, each time anew
    int RedLightRuns = 0;    // a car's centre passed the line
    int Stuck = 0;           // got less than 5 m further in three minutes; empty cars count once their parking time is up
    int RemovedStuck = 0;
    int NotANumber = 0;
    int OffRoad = 0;           // a driven body sank, hovered, tipped over or left its path, each time anew
    float HardestBraking = 0;  // m/s², of any driven car in any fixed step

    // Of whom something was counted last, and the other one of an overlap: to look at them.
    Entity LastCar, LastOther;
};

}  // namespace city
