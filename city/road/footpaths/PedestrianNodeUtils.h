#pragma once

#include "city/road/RoadTypes.h"
#include "engine/physics/Queries.h"

#include <vector>

namespace city {

// From the eye through what a tool's pointer is at.
struct PointerRay {
    Vec3 Origin{0};
    Vec3 Direction{0};
};

}  // namespace city

// What tools do with pedestrian nodes.
namespace city::PedestrianNodeUtils {

inline constexpr float OVERLAP_RADIUS = 0.6f;  // how far beside a node one may point

// Pedestrian nodes along the ray, and traffic nodes if wanted. `hitPoint` is where the ray ends on whatever lies there.
std::vector<Hit> GetColliders(const PointerRay& pointer, Vec3& hitPoint, bool includeTrafficNode);
// The pedestrian node to connect with the source. Pointing at a traffic node means the nearer end of its crosswalk.
PedestrianNode* TryToFindConnectedObjects(const PedestrianNode& source, const PointerRay& pointer,
                                          bool allowConnectTrafficNode);

// Gives the nodes new ids. Their connections keep their settings.
void RegenerateIds(const std::vector<PedestrianNode*>& nodes);

}  // namespace city::PedestrianNodeUtils
