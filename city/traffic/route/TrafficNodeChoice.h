#pragma once

#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "engine/entities/EntityManager.h"

#include <functional>

namespace city {

// The car that chooses, and when: within a second, the same car chooses the same.
struct NodeChooser {
    int EntityIndex = 0;
    float Time = 0;
    TrafficGroupType Group = TrafficGroupType::Default;
    bool MayPark = false;
};

// The path leads over a crossing to an arm that has no street, or whose streets are not loaded: a car would have to wait in the
// middle.
bool IsCutOff(const EntityManager& entities, const PathGraph& graph, const PathConnectionElement& exit);

// Draws one of the paths that leave a node, by the weights of the nodes they lead to, among those that the car may take and
// that have a free place at their end. Null: there is none. `admits` may refuse further ones.
const PathConnectionElement* ChooseNextNode(const EntityManager& entities, const PathGraph& graph, Entity node,
                                            const NodeChooser& chooser,
                                            const std::function<bool(const PathConnectionElement&)>& admits = {});

}  // namespace city
