#pragma once

#include "city/traffic/Components.h"

// Buses, trams, trains and car parks, as data. Times are seconds of the world. The records of a line are in
// city/graph/RouteComponents.h.
namespace city {

// --- vehicles of lines, and their passengers ---

struct TrafficPublicTag {};

// On a vehicle and on each wagon: how its passengers get out and in.
struct TrafficPublicExitSettingsComponent {
    int MinPedestrianExitCount = 0;
    int MaxPedestrianExitCount = 0;     // never reached
    Vec2 EnterExitDelayDuration{0, 0};  // between two passengers: least, most
    float LastExitTimestamp = 0;        // when the next one may get out; 0 before the first stop
    int CurrentPedestrianExitCount = 0;
};
// On: passengers are getting out.
struct TrafficPublicProccessExitTag : Switchable {};
// On: all who get out at this stop are out, and others may board.
struct TrafficPublicExitCompleteTag : Switchable {};

// --- trains ---

struct TrainParentTag {};  // the head
struct CustomTrainTag {};  // a wagon that its own scripts move
// On the head.
struct TrainDataComponent {
    float WagonOffset = 0.5f;  // metres between two cars' ends
};
struct TrainComponent {
    bool IsParent = false;
    Entity NextEntity;  // the car in front; null on the head
};
// On a train's head: its wagons, in order.
struct TrafficWagonElement : BufferElement {
    city::Entity Entity;
};
struct TrainWagonInitTag : Switchable {};       // on: the wagons have not been put on the track yet
struct TrainWagonSceneInitTag : Switchable {};  // the same of their hulls, in the hybrid world
// Its scene object tells it where to stop, so it does not halt at a stop's node by itself.
struct TrainStopsByContactTag {};

// --- areas, such as car parks ---

struct TrafficAreaTag {};
struct TrafficAreaComponent {
    int MaxEntryQueueCount = 1;     // the entrance locks when so many wait
    int MaxSkipOrderCount = 1;      // after so many have left, one who waits may enter; 0: only when nobody is inside
    int ActiveCurrentCarCount = 0;  // inside, with a driver, and moving
    int ExitCarCount = 0;           // inside, with a driver
    bool Locked = false;
    int SkippedOrderCount = 0;  // that have left while others waited to enter

    bool SkipOrderSupported() const { return MaxSkipOrderCount > 0; }
    bool OwesEntry() const { return SkipOrderSupported() && SkippedOrderCount >= MaxSkipOrderCount; }
};
// Who is to enter, and who is inside; both in the order in which they came.
struct TrafficAreaEnterCarQueueElement : BufferElement {
    Entity TrafficEntity;
};
struct TrafficAreaExitCarQueueElement : BufferElement {
    Entity TrafficEntity;
};
// Its lanes of two roles. Those of another section are null: go by TrafficAreaNode to find them all.
struct TrafficAreaEnterNodeElement : BufferElement {
    Entity NodeEntity;
};
struct TrafficAreaQueueNodeElement : BufferElement {
    Entity NodeEntity;
};
struct TrafficAreaHasExitParkingOrderTag {};  // parked cars leave one at a time
// On while there is work of that kind.
struct TrafficAreaProcessingEnterQueueTag : Switchable {};
struct TrafficAreaProcessingExitQueueTag : Switchable {};
struct TrafficAreaUpdateLockStateTag : Switchable {};
struct TrafficAreaCarObserverEnabledTag : Switchable {};

// On an entrance lane while it is locked: what it gets back.
struct TrafficAreaLockedLane {
    int Capacity = -1;
    bool IsAvailableForSpawn = true;
    bool IsAvailableForSpawnTarget = true;
};

// On a car, from the first lane of an area that it reaches until it has left.
struct TrafficAreaLinked {
    Entity AreaEntity;
    Vec3 Place{0, 0, 0};  // where it last reached a lane of the area
};
struct TrafficWaitForEnterAreaTag : Switchable {};  // it stands at the barrier
struct TrafficWaitForExitTag : Switchable {};       // it leaves its place only in its turn
struct TrafficMovingToExitTag : Switchable {};      // it has had its turn

}  // namespace city
