#include "city/road/footpaths/TrafficNodeCrosswalk.h"

#include "city/road/PedestrianNode.h"
#include "city/road/TrafficNode.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"

namespace city {

COMPONENT(TrafficNodeCrosswalk) {
    field("pedestrianNode1", &TrafficNodeCrosswalk::pedestrianNode1);
    field("pedestrianNode2", &TrafficNodeCrosswalk::pedestrianNode2);
    field("pavement", &TrafficNodeCrosswalk::pavement);
    field("crossWalkOffset", &TrafficNodeCrosswalk::crossWalkOffset).Unit("m");
}

bool TrafficNodeCrosswalk::NodesEnabled() const {
    return pedestrianNode1 && pedestrianNode2 && pedestrianNode1->Owner().IsActive() && pedestrianNode2->Owner().IsActive();
}

void TrafficNodeCrosswalk::Connect(TrafficNodeCrosswalk& other) {
    // The two crosswalks face each other: the left end of one is opposite the right end of the other.
    if (pedestrianNode1) pedestrianNode1->AddConnection(other.pedestrianNode2.Get());
    if (pedestrianNode2) pedestrianNode2->AddConnection(other.pedestrianNode1.Get());
}

void TrafficNodeCrosswalk::Disconnect(TrafficNodeCrosswalk& other) {
    if (pedestrianNode1) pedestrianNode1->RemoveConnection(other.pedestrianNode2.Get());
    if (pedestrianNode2) pedestrianNode2->RemoveConnection(other.pedestrianNode1.Get());
    ClearPavement();
    other.ClearPavement();
}

void TrafficNodeCrosswalk::ClearPavement() {
    for (const Ref<PedestrianNode>& node : std::exchange(pavement, {})) {
        if (!node) continue;
        node->Disconnect();
        DestroyNow(&node->Owner());
    }
}

void TrafficNodeCrosswalk::SwitchConnectionState(bool hasConnection) {
    if (!pedestrianNode1 || !pedestrianNode2) {
        Log::Error("{}: Assign pedestrian nodes", PathInScene(*this));
    } else if (hasConnection) {
        pedestrianNode1->AddConnection(pedestrianNode2.Get());
    } else {
        pedestrianNode1->RemoveConnection(pedestrianNode2.Get());
    }
}

void TrafficNodeCrosswalk::SwitchEnabledState(bool isEnabled) {
    for (const auto& node : {pedestrianNode1, pedestrianNode2}) {
        if (node) node->Owner().SetActive(isEnabled);
    }
}

Vec3 TrafficNodeCrosswalk::GetOffset(const TrafficNode& node, int side) const {
    return {(crossWalkOffset.x + node.CalculatedRouteWidth()) * side, crossWalkOffset.y, crossWalkOffset.z};
}

void TrafficNodeCrosswalk::SetCrosswalkPosition(const TrafficNode& node) {
    const auto place = [&](const Ref<PedestrianNode>& end, int side) {
        if (end) end->Owner().SetPosition(node.Owner().Position() + node.Owner().Rotation() * GetOffset(node, side));
    };
    place(pedestrianNode1, -1);
    place(pedestrianNode2, 1);
}

void TrafficNodeCrosswalk::SetCrosswalkPosition() {
    if (const auto* node = Owner().Get<TrafficNode>()) SetCrosswalkPosition(*node);
}

void TrafficNodeCrosswalk::SetCustomWidth(float width, float height) {
    for (const auto& node : {pedestrianNode1, pedestrianNode2}) {
        if (!node) continue;
        node->maxPathWidth = width;
        if (height != 0) node->height = height;
    }
}

void TrafficNodeCrosswalk::SetType(NodeShapeType type) {
    for (const auto& node : {pedestrianNode1, pedestrianNode2}) {
        if (node) node->pedestrianNodeShapeType = type;
    }
}

}  // namespace city
