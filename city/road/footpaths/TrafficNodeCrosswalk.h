#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Component.h"

#include <vector>

namespace city {

// The crosswalk in front of a traffic node, on the same object: a pedestrian node on each side of the road.
class TrafficNodeCrosswalk : public Component {
public:
    Ref<PedestrianNode> pedestrianNode1;  // to the left of the node
    Ref<PedestrianNode> pedestrianNode2;  // to its right
    // From here along the street to the next segment, where that bends: on the right of those who leave this one, and of a
    // one-way street on both sides.
    std::vector<Ref<PedestrianNode>> pavement;
    Vec3 crossWalkOffset{0};  // x: away from the road's edge

    bool NodesEnabled() const;                  // both ends are there and active
    void Connect(TrafficNodeCrosswalk& other);  // to the crosswalk of a facing node, along both pavements
    void Disconnect(TrafficNodeCrosswalk& other);
    void ClearPavement();
    void SwitchConnectionState(bool hasConnection);  // whether one can cross here
    void Connect() { SwitchConnectionState(true); }
    void Disconnect() { SwitchConnectionState(false); }
    void SwitchEnabledState(bool isEnabled);
    void Enable() { SwitchEnabledState(true); }
    void Disable() { SwitchEnabledState(false); }
    Vec3 GetOffset(const TrafficNode& node, int side) const;  // side -1 or 1; in the node's space
    void SetCrosswalkPosition(const TrafficNode& node);
    void SetCrosswalkPosition();
    void SetCustomWidth(float width, float height = 0);
    void SetType(NodeShapeType type);
};

}  // namespace city
