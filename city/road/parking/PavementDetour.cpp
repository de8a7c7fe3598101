/*
 * Leads walkers around a row of parking nodes and later puts the pavement back. MakeDetour picks
 * the nearest walkway, moves both of its ends away from the row, switches off the nodes it passes
 * on the way and joins the two ends to the row. What it switched off or added is kept in the
 * PavementDetour, which CloseDetour needs to undo the work. Rows of one segment can share pavement
 * nodes, so closing one detour has to look at the others.
 */
#include "city/road/parking/PavementDetour.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/SceneObject.h"

namespace city {
namespace {

constexpr float Reach = 11;  // metres; a pavement further away is that of the other side
constexpr float Margin = 8;  // metres before and after the row in which walkers swing out

Vec3 PlaceOf(const PedestrianNode& node) { return node.Owner().Position(); }

bool IsPavement(const PedestrianNode& from, const PedestrianNode& to) {
    const bool isCrosswalk = from.GetCrosswalk() && from.GetCrosswalk() == to.GetCrosswalk();
    return !isCrosswalk && from.HasConnection(&to) && from.pedestrianNodeType == PedestrianNodeType::Default &&
           to.pedestrianNodeType == PedestrianNodeType::Default;
}

// The walkway of the segment that passes nearest to the point, in the given direction.
PavementDetour FindPavement(const SceneObject& segment, const Vec3& point, const Vec3& direction) {
    PavementDetour nearest;
    // Shrinks with each hit, so that the nearest walkway is left at the end. The limit itself is
    // outside: a pavement at exactly 11 m is not taken.
    float reach = Reach;
    for (PedestrianNode* from : segment.GetAllInChildren<PedestrianNode>()) {
        from->IterateConnectedNodes([&](PedestrianNode& to) {
            if (!to.Owner().IsBelow(segment) || !IsPavement(*from, to)) return;
            const std::vector<Vec3> line{PlaceOf(*from), PlaceOf(to)};
            const float distance = Distance(PathHelper::NearestPoint(line[0], line[1], point), point);
            // The direction also settles which node becomes From and which To, so that From lies
            // towards the first node of the row and To towards the last.
            if (distance >= reach || Dot(line[1] - line[0], direction) <= 0) return;
            reach = distance;
            nearest = {.From = from, .To = to};
        });
    }
    return nearest;
}

// The node after this one for a walker who comes from `previous`. Null unless there is exactly one.
PedestrianNode* NextOf(const PedestrianNode& node, const PedestrianNode& previous) {
    std::vector<PedestrianNode*> next;
    node.IterateConnectedNodes([&](PedestrianNode& other) {
        if (&other != &previous && node.HasConnection(&other)) next.push_back(&other);
    });
    return next.size() == 1 ? next[0] : nullptr;
}

// Walkers keep to the pavement until shortly before the row. Gives the node there, or null if the end of the detour is near.
PedestrianNode* AddNodeBeforeRow(RoadSegmentCreator& segment, PedestrianNode& end, PedestrianNode& next, const Vec3& rowEnd,
                                 const Vec3& away) {
    constexpr float Shortest = 3;
    // The new node goes 11 m from the row, and this keeps it at least 3 m from the end as well. An
    // end 20 m away gets one, 9 m in front of it; an end 10 m away serves as it is.
    if (Dot(PlaceOf(end) - rowEnd, away) < Margin + 2 * Shortest) return nullptr;
    PedestrianNode* node = segment.crosswalks.CreatePedestrianNode();
    if (!node) return nullptr;
    node->Owner().SetPosition(PathHelper::NearestPoint(PlaceOf(end), PlaceOf(next), rowEnd + away * (Margin + Shortest)));
    segment.crosswalks.cornerPedestrianNodes.push_back(node);
    // Puts the node into the stretch between the two. Left in place, the old connection would lead
    // past it.
    end.RemoveConnection(&next);
    end.AddConnection(node);
    node->AddConnection(&next);
    return node;
}

void RemoveFromPavement(RoadSegmentCreator& segment, PedestrianNode& node) {
    // Collected first, because they can no longer be found once the node is disconnected.
    std::vector<PedestrianNode*> neighbours;
    node.IterateConnectedNodes([&](PedestrianNode& other) { neighbours.push_back(&other); });
    node.Disconnect();
    // Closes the gap only where the node had one neighbour on each side. With any other number the
    // neighbours stay apart.
    if (neighbours.size() == 2) neighbours[0]->AddConnection(neighbours[1]);
    std::erase(segment.crosswalks.cornerPedestrianNodes, &node);
    DestroyNow(&node.Owner());
}

}  // namespace

PavementDetour MakeDetour(RoadSegmentCreator& segment, PedestrianNode& first, PedestrianNode& last, const Vec3& direction) {
    PavementDetour detour = FindPavement(segment.Owner(), (PlaceOf(first) + PlaceOf(last)) * 0.5f, direction);
    if (!detour.From) return detour;

    // Each end draws back until it is clear of the row.
    const auto drawBack = [&](Ref<PedestrianNode>& end, PedestrianNode* previous, const Vec3& rowEnd, const Vec3& away) {
        // Only corner nodes of this segment are passed over. An end that is not in that list
        // stays, even if it lies beside the row.
        while (std::ranges::count(segment.crosswalks.cornerPedestrianNodes, end) &&
               Dot(PlaceOf(*end) - rowEnd, away) < Margin) {
            PedestrianNode* next = NextOf(*end, *previous);
            // At a fork or a dead end there is no single way on, so the end stays here, though it
            // may be nearer than the margin.
            if (!next) break;
            previous = end.Get();
            detour.Bypassed.push_back(std::exchange(end, next));
            // Switched off, not destroyed, since CloseDetour wakes the same nodes again.
            detour.Bypassed.back()->Owner().SetActive(false);
        }
        if (PedestrianNode* node = AddNodeBeforeRow(segment, *end, *previous, rowEnd, away))
            end = detour.Added.emplace_back(node);
    };
    PedestrianNode* from = detour.From.Get();
    drawBack(detour.From, detour.To.Get(), PlaceOf(first), -direction);
    // The To end must know which neighbour lies towards the row. If nodes were bypassed at the
    // From end, that is still the original From, now inactive; otherwise it is the present From,
    // which may be a node that was just added.
    drawBack(detour.To, detour.Bypassed.empty() ? detour.From.Get() : from, PlaceOf(last), direction);

    // Without a bypassed node between them, the ends are still joined directly, and walkers could
    // go straight on past the row.
    if (detour.Bypassed.empty()) detour.From->RemoveConnection(detour.To.Get());
    detour.From->AddConnection(&first);
    detour.To->AddConnection(&last);
    return detour;
}

void CloseDetour(RoadSegmentCreator& segment, const PavementDetour& detour, std::span<const ParkingLineData> others) {
    // Has to come before the added nodes are removed: an added end needs its other neighbour
    // again, so that the two beside it can be joined.
    if (detour.Bypassed.empty() && detour.From) detour.From->AddConnection(detour.To.Get());
    for (const Ref<PedestrianNode>& node : detour.Bypassed) {
        if (node) node->Owner().SetActive(true);
    }
    for (const Ref<PedestrianNode>& node : detour.Added) {
        const auto needs = [&](const ParkingLineData& line) {
            return line.Detour.From == node || line.Detour.To == node || std::ranges::count(line.Detour.Bypassed, node);
        };
        // A node stays if another row starts, ends or bypasses there. This row must not be among
        // the others, or its own ends would count as needed.
        if (node && std::ranges::none_of(others, needs)) RemoveFromPavement(segment, *node);
    }
}

}  // namespace city
