#include "city/road/footpaths/PedestrianNodeUtils.h"

#include "city/road/PedestrianNode.h"
#include "city/road/TrafficNode.h"
#include "city/road/UniqueIdUtils.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/utility/VectorExtensions.h"
#include "engine/scene/SceneObject.h"

#include <array>
#include <unordered_set>

namespace city {

std::vector<Hit> PedestrianNodeUtils::GetColliders(const PointerRay& pointer, Vec3& hitPoint, bool includeTrafficNode) {
    const auto ground = CastRay(pointer.Origin, pointer.Direction, Endless, {.Triggers = false});
    hitPoint = ground ? ground->Point : Zero;
    const uint32_t layers = Layers::MaskOf("PedestrianNode") | (includeTrafficNode ? Layers::MaskOf("TrafficNode") : 0);
    return CastSphereAll(pointer.Origin, OVERLAP_RADIUS, pointer.Direction, Endless, {layers});
}

PedestrianNode* PedestrianNodeUtils::TryToFindConnectedObjects(const PedestrianNode& source, const PointerRay& pointer,
                                                               bool allowConnectTrafficNode) {
    Vec3 point;
    for (const Hit& hit : GetColliders(pointer, point, allowConnectTrafficNode)) {
        auto* found = hit.Object->Get<PedestrianNode>();
        if (const auto* crosswalk = found ? nullptr : hit.Object->Get<TrafficNodeCrosswalk>()) {
            const std::array ends{crosswalk->pedestrianNode1, crosswalk->pedestrianNode2};
            found = VectorExtensions::FindClosestTarget(ends, source.Owner().Position()).Get();
        }
        if (found && found != &source) return found;
    }
    return nullptr;
}

void PedestrianNodeUtils::ConnectAlongLine(PedestrianNode& from, PedestrianNode& to) {
    const Vec3 start = from.Owner().Position(), way = to.Owner().Position() - start;
    PedestrianNode* previous = &from;
    for (const Hit& hit : CastRayAll(start, way, Length(way), {Layers::MaskOf("PedestrianNode")})) {
        auto* node = hit.Object->Get<PedestrianNode>();
        if (node == &to) break;
        if (node && node != &from) std::exchange(previous, node)->AddConnection(node);
    }
    previous->AddConnection(&to);
}

void PedestrianNodeUtils::RegenerateIds(const std::vector<PedestrianNode*>& nodes, const std::vector<PedestrianNode*>& others) {
    // Nodes keep what they know of a connection under the other node's id, also those beyond the segment.
    struct Connection {
        PedestrianNode* From;
        PedestrianNode* To;
        CustomConnectionData Data;
    };
    std::vector<PedestrianNode*> holders = nodes;
    for (const PedestrianNode* node : nodes) {
        node->IterateConnectedNodes([&](PedestrianNode& other) { holders.push_back(&other); });
    }
    const std::unordered_set<const PedestrianNode*> renamed(nodes.begin(), nodes.end());
    for (PedestrianNode* other : others) {
        other->IterateConnectedNodes([&](const PedestrianNode& to) {
            if (renamed.contains(&to)) holders.push_back(other);
        });
    }
    std::ranges::sort(holders);
    holders.erase(std::ranges::unique(holders).begin(), holders.end());

    std::vector<Connection> connections;
    for (PedestrianNode* holder : holders) {
        holder->IterateConnectedNodes([&](PedestrianNode& other) {
            if (const auto* data = holder->TryToGetConnectionData(&other)) connections.push_back({holder, &other, *data});
        });
        holder->ClearCustomConnectionData();
    }
    for (PedestrianNode* node : nodes) node->uniqueId = UniqueIdUtils::GetRandomID(*node);
    for (const Connection& connection : connections) {
        if (auto* data = connection.From->AddConnectionData(connection.To)) *data = connection.Data;
    }
}

}  // namespace city
