#pragma once

#include "city/ground/Outline.h"
#include "city/road/PedestrianNode.h"

#include <span>

namespace city {

// Two pedestrian nodes that are joined, one way or both.
struct Walkway {
    Ref<PedestrianNode> From, To;  // `From` lists `To`
    bool IsCrosswalk = false;

    Edge Line() const;
    // How far from the line people walk: they aim anywhere in a square along x and z around each end, and cut corners a little.
    float HalfWidth() const;
};

// Of the active nodes at and below these objects, each once.
std::vector<Walkway> FindWalkways(std::span<SceneObject* const> roots);
// Where people sit, linger or talk, and no footpath leads. A city with people joins each to the nearest walkway.
std::vector<PedestrianNode*> FindLoosePlaces(std::span<SceneObject* const> roots);

}  // namespace city
