#pragma once

#include "city/traffic/Components.h"
#include "engine/entities/CommandBuffer.h"

// Parking places, stops and other nodes that hold one car at a time. A car holds one place at a time, too.
namespace city::TrafficPlaces {

bool IsParkingOn(const EntityManager& entities);
bool Holds(const EntityManager& entities, Entity car, Entity node);

// Whether the car holds the node's place now. It lets go of any other. A public stop is only for the vehicles that halt there.
// The node knows at once, the car when the commands are played.
bool Take(EntityManager& entities, CommandBuffer& commands, Entity car, Entity node);
// Frees the place that the car holds, if any.
void GiveBack(EntityManager& entities, CommandBuffer& commands, Entity car);

// The place at which a car has arrived: the one that it holds, else the node that it is at.
Entity PlaceOf(const EntityManager& entities, Entity car);

// If the node belongs to an area, that deals with the car in the next frame.
void ReportToArea(const EntityManager& entities, CommandBuffer& commands, Entity car, Entity node);

// Whether those who wait at the stop are sent to its vehicle.
void SwitchBoarding(EntityManager& entities, Entity stop, bool on);

// Stops a car dead, and its body too.
void HoldStill(EntityManager& entities, Entity car);

}  // namespace city::TrafficPlaces
