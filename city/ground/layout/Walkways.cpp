#include "city/ground/Walkways.h"

#include "engine/scene/SceneObject.h"

#include <unordered_set>

namespace city {

Edge Walkway::Line() const { return {FromAbove(From->Owner().Position()), FromAbove(To->Owner().Position())}; }

float Walkway::HalfWidth() const {
    constexpr float CornerCut = 0.6f;
    const Vec2 direction = Line().Direction();
    return std::max(From->maxPathWidth, To->maxPathWidth) * (std::abs(direction.x) + std::abs(direction.y)) + CornerCut;
}

std::vector<Walkway> FindWalkways(std::span<SceneObject* const> roots) {
    std::vector<Walkway> walkways;
    std::unordered_set<const PedestrianNode*> visited;
    for (const SceneObject* root : roots) {
        for (PedestrianNode* node : root->GetAllInChildren<PedestrianNode>()) {
            visited.insert(node);
            node->IterateConnectedNodes([&](PedestrianNode& other) {
                if (!node->HasConnection(&other) || (visited.contains(&other) && other.ConnectedTo(*node))) return;
                walkways.push_back({node, other, node->GetCrosswalk() && node->GetCrosswalk() == other.GetCrosswalk()});
            });
        }
    }
    return walkways;
}

}  // namespace city
