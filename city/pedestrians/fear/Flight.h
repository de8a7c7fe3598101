#pragma once

#include "city/pedestrians/Components.h"
#include "engine/entities/EntityManager.h"

// Ways that lead people away from what frightens them, and not past it. All of it only reads the world, so parallel loops may
// ask.
namespace city::Flight {

// What somebody runs away from at the moment. Null: nothing.
const ImpactTriggerData* FrightOf(const EntityManager& entities, Entity person);

// How near one comes to any of the dangers on a straight way.
float ClearanceOf(const ImpactTriggerData& fright, const Vec3& from, const Vec3& to);

// For somebody who has reached a node: any neighbour to which one comes no nearer to a danger, else the one with the widest
// berth. Null: all ways lead too near, and it is better to stay.
Entity WayOn(const EntityManager& entities, const ImpactTriggerData& fright, Entity node, const Vec3& position, uint32_t seed);

// For somebody between two nodes, who asks again on the way. People wait at a kerb for the road before them, which is no way
// out. People who walk turn back rather than cross in front of a gun. Runners don't, or they would run to and fro between two.
enum class Pace { Waits, Walks, Runs };
enum class Choice { GoOn, TurnBack, Stand };
Choice OnLeg(const EntityManager& entities, const ImpactTriggerData& fright, const Vec3& position,
             const DestinationComponent& leg, Pace pace);

// For somebody beside the walkways, as on a lawn, or whose walkway leads to the danger at both ends: a node around the same
// block, straight across open ground. The search begins at `node`; `isBarred` says whether something stands on a straight way.
// Null: none leads away.
Entity WayAcross(const EntityManager& entities, const ImpactTriggerData& fright, const Vec3& position, Entity node,
                 const std::function<bool(const Vec3&)>& isBarred);

}  // namespace city::Flight
