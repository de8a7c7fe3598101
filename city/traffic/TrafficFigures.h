#pragma once

namespace city {

// What a run has to tell about its traffic, counted since the start: a singleton. All but the distance should stay 0.
struct TrafficFigures {
    double DistanceKm = 0;  // that all cars drove together
    int Overlaps = 0;       // two cars' bodies in the same place
    int RedLightRuns = 0;
    int Stuck = 0;  // stood for over three minutes
    int RemovedStuck = 0;
    int NotANumber = 0;
};

}  // namespace city
