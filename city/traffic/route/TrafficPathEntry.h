#pragma once

#include "city/graph/Configs.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "engine/entities/CommandBuffer.h"
#include "engine/entities/Transforms.h"

// How a car gets from one path onto the next.
namespace city::TrafficPathEntry {

struct Roads {
    const PathGraph& Graph;
    const TrafficRoadConfig& Config;
    bool HasRails;
};

// The car's next path becomes its current one, and it asks for the one after.
void DriveOn(EntityManager& entities, CommandBuffer& commands, const Roads& roads, Entity car);
// If the car's destination holds one car at a time, the car asks to book it.
void AskForPlace(EntityManager& entities, const TrafficRoadConfig& config, Entity car);

// The path leads on from the car's destination to that node, and becomes the car's next one.
void SetNext(EntityManager& entities, Entity car, Entity node, int path);
// Takes the next path of a car from its fixed route. It goes on asking while that path's end is not loaded.
void PlanByRoute(EntityManager& entities, Entity car);

}  // namespace city::TrafficPathEntry
