#include "engine/navigation/paths/Pathfinder.h"

#include <recastnavigation/DetourCommon.h>
#include <recastnavigation/DetourNode.h>

#include <queue>

namespace engine::navigation {

namespace {

struct Polygon {
    const dtMeshTile* Tile = nullptr;
    const dtPoly* Own = nullptr;

    Vec3 Corner(int index) const { return AsVec3(&Tile->verts[Own->verts[index % Own->vertCount] * 3]); }
    Vec3 Middle() const {
        Vec3 sum = Zero;
        for (int i = 0; i < Own->vertCount; ++i) sum += Corner(i);
        return sum / static_cast<float>(Own->vertCount);
    }
};

Polygon PolygonOf(const dtNavMesh& mesh, dtPolyRef number) {
    Polygon polygon;
    mesh.getTileAndPolyByRefUnsafe(number, &polygon.Tile, &polygon.Own);
    return polygon;
}

// Calls visit(neighbour, one end, other end) for each edge that leads on. At the border of a tile, that may be a piece of one.
template <typename F>
void ForPortals(const dtNavMesh& mesh, dtPolyRef number, const dtQueryFilter& filter, F&& visit) {
    constexpr unsigned char WithinTile = 0xFF;
    const Polygon polygon = PolygonOf(mesh, number);
    for (unsigned i = polygon.Own->firstLink; i != DT_NULL_LINK; i = polygon.Tile->links[i].next) {
        const dtLink& link = polygon.Tile->links[i];
        if (!(PolygonOf(mesh, link.ref).Own->flags & filter.getIncludeFlags())) continue;
        const Vec3 one = polygon.Corner(link.edge), other = polygon.Corner(link.edge + 1);
        if (link.side == WithinTile) visit(link.ref, one, other);
        else visit(link.ref, Lerp(one, other, link.bmin / 255.0f), Lerp(one, other, link.bmax / 255.0f));
    }
}

// The point of an edge through which the way between two points is shortest, on whichever sides of it they lie.
Vec3 BestCrossing(const Vec3& from, const Vec3& to, const Vec3& one, const Vec3& other) {
    const Vec3 edge = Flat(other - one);
    const float fromAside = std::abs(Cross(edge, from - one).y), toAside = std::abs(Cross(edge, to - one).y);
    if (edge == Zero) return one;
    const Vec3 onLine = fromAside > 0 ? Lerp(from, to, fromAside / (fromAside + toAside)) : from;
    return Lerp(one, other, std::clamp(Dot(onLine - one, edge) / LengthSquared(edge), 0.0f, 1.0f));
}

}  // namespace

dtQueryFilter DetourFilter(const NavFilter& filter) {
    constexpr float Dearest = 1e6f;
    dtQueryFilter made;
    made.setIncludeFlags(static_cast<unsigned short>(filter.Areas & AllNavAreas));
    // Below 1, the distance to the destination would overestimate the rest of the way, and A* would miss the best one.
    for (size_t area = 0; area < NavAreaCount; ++area)
        made.setAreaCost(static_cast<int>(area), filter.Costs[area] >= 1 ? std::min(filter.Costs[area], Dearest) : 1);
    return made;
}

Pathfinder::Pathfinder(const dtNavMesh& mesh) : mesh_(mesh) {
    constexpr int MostNodes = 16384;
    if (dtStatusFailed(query_.init(&mesh, MostNodes))) throw std::bad_alloc();
}

// Most points lie on the mesh, so the search begins with a small box.
std::optional<Spot> Pathfinder::Nearest(const Vec3& point, float reach, const dtQueryFilter& filter) const {
    constexpr float FirstReach = 0.5f, LongestReach = 2000, EdgeOfTheWorld = 1e7f;
    if (!(Length(point) < EdgeOfTheWorld) || !(reach >= 0)) return {};
    reach = std::min(reach, LongestReach);
    for (float within = std::min(FirstReach, reach);; within = std::min(within * 4, reach)) {
        const Vec3 half(within);
        Spot spot;
        query_.findNearestPoly(&point.x, &half.x, &filter, &spot.Polygon, &spot.Position.x);
        if (spot.Polygon && Distance(spot.Position, point) <= within) return spot;
        if (within == reach) return {};
    }
}

Route Pathfinder::Find(const Spot& from, const Vec3& to, const dtQueryFilter& filter) const {
    const std::optional<Spot> end = Nearest(to, Navigation::DestinationReach, filter);
    if (!end) return {};
    Route route = Search(from, *end, filter);
    if (route.Polygons.back() != end->Polygon) {
        query_.closestPointOnPoly(route.Polygons.back(), &end->Position.x, &route.End.x, nullptr);
        route.Status = NavPathStatus::Partial;
    }
    Straighten(route, from.Position, filter);
    return route;
}

// A* over polygons. Detour's own measures from the middle of one edge to that of the next, which across large polygons is so
// far from the truth that it takes the longer side of a car. This one crosses each edge where the way to the end is shortest.
Route Pathfinder::Search(const Spot& from, const Spot& end, const dtQueryFilter& filter) const {
    dtNodePool& nodes = *query_.getNodePool();
    nodes.clear();
    using Entry = std::pair<float, dtNode*>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> open;
    Route route{.End = end.Position, .Status = NavPathStatus::Complete};

    // Within a polygon, the way goes from `pos`. `cost` is that of the way there, and `total` adds the estimate for the rest.
    const auto reach = [&](const Spot& at, float cost, const dtNode* parent) {
        dtNode* node = nodes.getNode(at.Polygon);
        if (!node) return void(route.IsCutShort = true);
        const float rest = Distance(at.Position, end.Position) * (at.Polygon == end.Polygon ? CostOf(at.Polygon, filter) : 1);
        if (node->flags == DT_NODE_CLOSED || (node->flags == DT_NODE_OPEN && node->total <= cost + rest)) return;
        dtVcopy(node->pos, &at.Position.x);
        node->cost = cost, node->total = cost + rest, node->pidx = nodes.getNodeIdx(parent), node->flags = DT_NODE_OPEN;
        open.emplace(node->total, node);
    };
    reach(from, 0, nullptr);
    const dtNode* last = open.top().second;
    float nearest = INFINITY;
    while (!open.empty() && nearest >= 0) {
        dtNode& node = *open.top().second;
        open.pop();
        if (node.flags == DT_NODE_CLOSED) continue;
        node.flags = DT_NODE_CLOSED;
        const float gap = node.id == end.Polygon ? -1 : GapTo(node.id, end.Position);
        if (gap < nearest) nearest = gap, last = &node;

        const Vec3 here = AsVec3(node.pos);
        const float cost = CostOf(node.id, filter);
        ForPortals(mesh_, node.id, filter, [&](dtPolyRef next, const Vec3& one, const Vec3& other) {
            const Vec3 crossing = BestCrossing(here, end.Position, one, other);
            reach({next, crossing}, node.cost + Distance(here, crossing) * cost, &node);
        });
    }

    for (; last; last = nodes.getNodeAtIdx(last->pidx)) route.Polygons.push_back(last->id);
    std::ranges::reverse(route.Polygons);
    if (route.Polygons.size() > LongestRoute) route.Polygons.resize(LongestRoute), route.IsCutShort = true;
    route.IsCutShort &= route.Polygons.back() != end.Polygon;
    return route;
}

float Pathfinder::CostOf(dtPolyRef polygon, const dtQueryFilter& filter) const {
    return filter.getAreaCost(PolygonOf(mesh_, polygon).Own->getArea());
}

float Pathfinder::GapTo(dtPolyRef polygon, const Vec3& point) const {
    Vec3 nearest;
    query_.closestPointOnPolyBoundary(polygon, &point.x, &nearest.x);
    nearest.y = PolygonOf(mesh_, polygon).Corner(0).y;
    return Distance(nearest, point);
}

std::vector<Vec3> Pathfinder::Corners(const Vec3& from, const Vec3& end, std::span<const dtPolyRef> polygons) const {
    std::vector<Vec3> corners(polygons.size() + 2);
    int count = 0;
    query_.findStraightPath(&from.x, &end.x, polygons.data(), static_cast<int>(polygons.size()), &corners[0].x, nullptr,
                            nullptr, &count, static_cast<int>(corners.size()));
    // A way along the edge of a polygon has corners at which it does not turn.
    std::vector<Vec3> turns;
    for (int i = 1; i + 1 < count; ++i) {
        const Vec3 before = turns.empty() ? from : turns.back();
        if (Length(Cross(NormalizedSafe(corners[i + 1] - before), corners[i] - before)) > 0.005f) turns.push_back(corners[i]);
    }
    turns.push_back(end);
    return turns;
}

// The search enters each polygon at one point only, so its routes may still bend at the corner of a tile, in the open.
void Pathfinder::Straighten(Route& route, Vec3 from, const dtQueryFilter& filter) const {
    std::vector<dtPolyRef>& polygons = route.Polygons;
    for (size_t begin = 0; begin + 1 < polygons.size();) {
        TakeShortcut(route, begin, from, filter);
        Vec3 corners[3];
        dtPolyRef entered[3] = {};
        int count = 0;
        query_.findStraightPath(&from.x, &route.End.x, &polygons[begin], static_cast<int>(polygons.size() - begin),
                                &corners[0].x, nullptr, entered, &count, 3);
        if (count < 3) return;
        begin = static_cast<size_t>(std::find(polygons.begin() + begin + 1, polygons.end(), entered[1]) - polygons.begin());
        // A ray from the very corner would leave the mesh as often as not.
        if (begin < polygons.size()) from = Lerp(corners[1], PolygonOf(mesh_, entered[1]).Middle(), 0.002f);
    }
}

bool Pathfinder::TakeShortcut(Route& route, size_t begin, const Vec3& from, const dtQueryFilter& filter) const {
    constexpr int MostCorners = 5, LongestRay = 128;
    Vec3 corners[MostCorners];
    int count = 0;
    query_.findStraightPath(&from.x, &route.End.x, &route.Polygons[begin], static_cast<int>(route.Polygons.size() - begin),
                            &corners[0].x, nullptr, nullptr, &count, MostCorners);
    for (int corner = count - 1; corner >= 2; --corner) {
        dtPolyRef straight[LongestRay];
        int length = 0;
        float share = 0;
        Vec3 normal;
        query_.raycast(route.Polygons[begin], &from.x, &corners[corner].x, &filter, &share, &normal.x, straight, &length,
                       LongestRay);
        if (share <= 0.99f) continue;
        // A ray that ends on the line between two polygons stops in the near one, while the route may know only the other.
        const dtPolyRef beside =
            NeighbourAt(corners[corner], straight[length - 1], std::span(route.Polygons).subspan(begin + 1));
        if (beside && length < LongestRay) straight[length++] = beside;
        if (Splice(route, begin, {straight, static_cast<size_t>(length)}, filter)) return true;
    }
    return false;
}

// The one of these polygons that shares the edge on which the point lies. 0: none does.
dtPolyRef Pathfinder::NeighbourAt(const Vec3& point, dtPolyRef polygon, std::span<const dtPolyRef> among) const {
    constexpr float OnTheEdge = 0.01f;  // metres
    dtPolyRef found = 0;
    ForPortals(mesh_, polygon, dtQueryFilter(), [&](dtPolyRef next, const Vec3& one, const Vec3& other) {
        float share = 0;
        const bool isHere = dtDistancePtSegSqr2D(&point.x, &one.x, &other.x, share) < OnTheEdge * OnTheEdge;
        if (isHere && std::ranges::find(among, next) != among.end()) found = next;
    });
    return found;
}

// Replaces the route from `begin` to the last polygon that it shares with the straight way.
bool Pathfinder::Splice(Route& route, size_t begin, std::span<const dtPolyRef> straight, const dtQueryFilter& filter) const {
    std::vector<dtPolyRef>& polygons = route.Polygons;
    const auto first = polygons.begin() + begin;
    const auto last =
        std::find_first_of(polygons.rbegin(), std::reverse_iterator(first), straight.begin(), straight.end()).base();
    if (last - first < 2) return false;
    straight = {straight.begin(), std::ranges::find(straight, last[-1]) + 1};
    const std::span<const dtPolyRef> old(first, last);

    const auto costOf = [&](dtPolyRef polygon) { return CostOf(polygon, filter); };
    if (std::ranges::equal(straight, old) || polygons.size() - old.size() + straight.size() > LongestRoute ||
        costOf(std::ranges::max(straight, {}, costOf)) > costOf(std::ranges::min(old, {}, costOf)))
        return false;
    polygons.insert(polygons.erase(first, last), straight.begin(), straight.end());
    return true;
}

}  // namespace engine::navigation
