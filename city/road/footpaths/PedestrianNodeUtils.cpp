#include "city/road/footpaths/PedestrianNodeUtils.h"

#include "city/road/PedestrianNode.h"
#include "city/road/TrafficNode.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/utility/VectorExtensions.h"
#include "engine/scene/SceneObject.h"

#include <array>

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

}  // namespace city
