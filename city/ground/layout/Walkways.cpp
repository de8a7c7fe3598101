/*
 * Turns the links between pedestrian nodes below the given scene roots into strips on the ground,
 * and finds the stopping places that have no link. FindWalkways makes the strips. Line and
 * HalfWidth read the two nodes anew at each call, so the nodes must outlive their Walkway.
 */
#include "city/ground/Walkways.h"

#include "engine/scene/SceneObject.h"

#include <unordered_set>

namespace city {

namespace {

Vec2 PlaceOf(const PedestrianNode& node) { return FromAbove(node.Owner().Position()); }

bool IsPavement(const PedestrianNode& from, const PedestrianNode& to) {
    const bool isCrosswalk = from.GetCrosswalk() && from.GetCrosswalk() == to.GetCrosswalk();
    return !isCrosswalk && from.pedestrianNodeType == PedestrianNodeType::Default &&
           to.pedestrianNodeType == PedestrianNodeType::Default;
}

// More than at the corner of a junction, as where a street soon gets wider behind one.
bool TurnsSharply(const PedestrianNode& from, const PedestrianNode& at) {
    constexpr float SharpestAtJunctions = 0.5f;  // the cosine
    const Vec2 way = Edge{PlaceOf(from), PlaceOf(at)}.Direction();
    bool isSharp = false;
    at.IterateConnectedNodes([&](const PedestrianNode& next) {
        const Vec2 on = Edge{PlaceOf(at), PlaceOf(next)}.Direction();
        // A right angle has a cosine of 0 and is sharp, one of 45 degrees has 0.71 and is not. The
        // way back to where one came from would give -1, so it is left out.
        isSharp |= &next != &from && IsPavement(at, next) && Dot(way, on) < SharpestAtJunctions;
    });
    return isSharp;
}

}  // namespace

Edge Walkway::Line() const { return {FromAbove(From->Owner().Position()), FromAbove(To->Owner().Position())}; }

float Walkway::HalfWidth() const {
    constexpr float CornerCut = 0.6f, SharpCornerCut = 1;  // they turn off up to a metre before a node
    // The first call looks at what leads on beyond To, the second beyond From.
    const bool isSharp = IsPavement(*From, *To) && (TurnsSharply(*From, *To) || TurnsSharply(*To, *From));
    const Vec2 direction = Line().Direction();
    // The sum is 1 along an axis and 1.41 on a diagonal: a width of 2 gives 2.6 m or 3.43 m, with
    // a cut of 0.6.
    return std::max(From->maxPathWidth, To->maxPathWidth) * (std::abs(direction.x) + std::abs(direction.y)) +
           (isSharp ? SharpCornerCut : CornerCut);
}

std::vector<Walkway> FindWalkways(std::span<SceneObject* const> roots) {
    std::vector<Walkway> walkways;
    std::unordered_set<const PedestrianNode*> visited;
    for (const SceneObject* root : roots) {
        for (PedestrianNode* node : root->GetAllInChildren<PedestrianNode>()) {
            visited.insert(node);
            node->IterateConnectedNodes([&](PedestrianNode& other) {
                // A link that runs both ways is met again from its other end, and dropped there. A
                // one-way link has no way back and stays, even if its end was visited before.
                if (!node->HasConnection(&other) || (visited.contains(&other) && other.ConnectedTo(*node))) return;
                walkways.push_back({node, other, node->GetCrosswalk() && node->GetCrosswalk() == other.GetCrosswalk()});
            });
        }
    }
    return walkways;
}

std::vector<PedestrianNode*> FindLoosePlaces(std::span<SceneObject* const> roots) {
    using enum PedestrianNodeType;
    std::vector<PedestrianNode*> places;
    for (const SceneObject* root : roots) {
        for (PedestrianNode* node : root->GetAllInChildren<PedestrianNode>()) {
            const PedestrianNodeType type = node->pedestrianNodeType;
            bool isLoose = type == Sit || type == Idle || type == TalkArea;
            node->IterateConnectedNodes([&](PedestrianNode&) { isLoose = false; });
            if (isLoose) places.push_back(node);
        }
    }
    return places;
}

}  // namespace city
