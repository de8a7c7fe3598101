#pragma once

#include "city/road/PointerRay.h"
#include "city/road/RoadTypes.h"
#include "engine/physics/Queries.h"

#include <vector>

// What tools do with pedestrian nodes.
namespace city::PedestrianNodeUtils {

inline constexpr float OVERLAP_RADIUS = 0.6f;  // how far beside a node one may point

// Pedestrian nodes along the ray, and traffic nodes if wanted. `hitPoint` is where the ray ends on whatever lies there.
std::vector<Hit> GetColliders(const PointerRay& pointer, Vec3& hitPoint, bool includeTrafficNode);
// The pedestrian node to connect with the source. Pointing at a traffic node means the nearer end of its crosswalk.
PedestrianNode* TryToFindConnectedObjects(const PedestrianNode& source, const PointerRay& pointer,
                                          bool allowConnectTrafficNode);

// Joins two nodes by way of all that lie on the line between them.
void ConnectAlongLine(PedestrianNode& from, PedestrianNode& to);

// Gives the nodes new ids. Their connections keep their settings, and so do one-way connections to them from the others.
void RegenerateIds(const std::vector<PedestrianNode*>& nodes, const std::vector<PedestrianNode*>& others = {});

}  // namespace city::PedestrianNodeUtils
