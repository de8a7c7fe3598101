#pragma once

#include "city/City.h"
#include "engine/entities/Component.h"

namespace city {

// There once more people are asked for than the pavements take.
struct FullPavements {
    int People = 0, WantedPeople = 0;
};

// What a run has to tell about its people: a singleton of every world, counted from the creation of PedestrianFiguresSystem on.
// The counts should stay 0.
struct PedestrianFigures : Unhashed {
    int Stuck = 0;     // got less than 3 m further in two minutes; who waits at a station or talks does not count
    int RunOver = 0;   // somebody's centre came under a car that moves, each time anew
    int InHouses = 0;  // the same for a house

    Entity LastPerson, LastCar;  // of whom something was counted last: to look at them
};

}  // namespace city
