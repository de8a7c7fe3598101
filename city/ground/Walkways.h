#pragma once

#include "city/ground/Outline.h"
#include "city/road/PedestrianNode.h"

#include <span>

namespace city {

// Two pedestrian nodes that are joined, one way or both.
struct Walkway {
    // A walker keeps within this distance of the line between them.
    static constexpr float HalfWidth = 1;

    Ref<PedestrianNode> From, To;  // `From` lists `To`
    bool IsCrosswalk = false;

    Edge Line() const;
};

// Of the active nodes at and below these objects, each once.
std::vector<Walkway> FindWalkways(std::span<SceneObject* const> roots);

}  // namespace city
