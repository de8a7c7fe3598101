#pragma once

#include "city/road/TrafficNode.h"
#include "city/traffic/Components.h"
#include "engine/base/Dictionary.h"

namespace engine {
class EntityManager;
}

namespace city {

// Makes an area of some traffic nodes, a car park for one: cars queue before it, go in one after another, and leave in turn.
class TrafficAreaAuthoring : public Component {
public:
    // Which lanes of a node take its role. The default ones are those from which traffic goes on.
    enum class NodePlaceType : int { Default, ForceRightLane, ForceLeftLane };
    struct NodeSettingsData {
        NodePlaceType PlaceType = NodePlaceType::Default;
    };
    struct NodeData {
        std::vector<Ref<TrafficNode>> Nodes;
    };

    int maxQueueCount = 1;           // the entrance locks when so many wait
    int maxSkipEnterOrderCount = 1;  // after so many have left, one who waits may enter; 0: only when nobody is inside
    bool hasExitOrder = true;        // parked cars leave one at a time
    bool allowDuplicateNodes = false;
    Dictionary<TrafficAreaNodeType, NodeSettingsData> nodeSettingsDictionary;
    Dictionary<TrafficAreaNodeType, NodeData> nodeData;

    bool HasNode(const TrafficNode& node) const;
    void AddNode(TrafficNode& node, TrafficAreaNodeType role);  // it gives up its other role, unless it may have several
    void RemoveNode(const TrafficNode& node);
    void ClearNullNodes();
    std::span<const Ref<TrafficNode>> TryToGetNodes(TrafficAreaNodeType role) const;
    NodePlaceType GetNodePlace(TrafficAreaNodeType role) const;
};

// What baking makes of it, for code that has the entities already.
namespace TrafficAreas {

Entity Create(EntityManager& entities, int maxQueueCount, int maxSkipEnterOrderCount, bool hasExitOrder);
void AddLane(EntityManager& entities, Entity area, Entity lane, TrafficAreaNodeType role);

}  // namespace TrafficAreas

}  // namespace city
