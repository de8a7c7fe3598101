#pragma once

#include "city/City.h"
#include "engine/scene/Object.h"

#include <span>

// Which way cars drive through the arms of junctions.
namespace city {

class RoadParent;
class TrafficNode;

// Nobody leaves a junction by the beginning of a one-way street, or enters one by its end. A parking place has its own ways.
void RemovePathsAgainst(const TrafficNode& node);
// An arm leads on as the street that ends before it: both ways, into the junction or out of it. Without one it leads both
// ways. Where it does not yet, its junction gets other ways, and is still to be joined to that end. Of other segments,
// only the one-way arms of corners follow their streets.
void TakeDirection(TrafficNode& arm, const TrafficNode* endOfStreet);
// The same for each drawn street whose open end has found an arm. Later its designer may close one direction there.
void GiveDirectionToNewArms(std::span<const Ref<TrafficNode>> wereOpen, RoadParent& roads);

}  // namespace city
