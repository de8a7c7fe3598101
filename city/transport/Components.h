#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

// Buses, trams and trains, as data. Times are seconds of the world.
namespace city {

// On a vehicle and on each wagon: how its passengers get out and in.
struct TrafficPublicExitSettingsComponent {
    int MinPedestrianExitCount = 0;
    int MaxPedestrianExitCount = 0;
    Vec2 EnterExitDelayDuration{0, 0};  // between two passengers: least, most
    float LastExitTimestamp = 0;
    int CurrentPedestrianExitCount = 0;
};
// On: all who get out at this stop are out, and others may board.
struct TrafficPublicExitCompleteTag : Switchable {};

// On a train's head: its wagons, in order.
struct TrafficWagonElement : BufferElement {
    city::Entity Entity;
};

}  // namespace city
