#pragma once

#include "city/traffic/obstacles/TrafficCrossroads.h"

// The cars at a crossing, as its gates see them.
namespace city {

// The first car of a path, as it comes to the crossing.
struct TrafficCrossroads::Arrival {
    Gate* At;
    const CarHashData* Car;
    bool IsImpatient = false;
    bool IsHeld = false;  // by a person, or by what it has cast at
};

// The first car on a lane that leads to the crossing, or the last one on a lane that leads away.
struct TrafficCrossroads::Neighbour {
    CarHashData Car;
    int Lane;
};

// The cars at one crossing. The lists are reused from crossing to crossing.
struct TrafficCrossroads::Traffic {
    std::vector<Arrival> Coming;    // too far away to ask yet
    std::vector<Arrival> Waiting;   // ask to enter
    std::vector<Arrival> Passing;   // admitted, or so impatient that no conflicting car is admitted before them
    std::vector<Arrival> Claiming;  // found no room: the next free place is kept for them, also while they have red
    std::vector<Arrival> Overdue;   // have red, and lost their last greens to cars that stood in the crossing
    std::vector<Neighbour> Beside;
};

}  // namespace city
