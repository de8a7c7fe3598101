#pragma once

#include "engine/navigation/Navigation.h"

#include <recastnavigation/DetourNavMeshQuery.h>

#include <span>

namespace engine::navigation {

inline constexpr int LongestRoute = 1024;  // polygons

inline Vec3 AsVec3(const float* xyz) { return {xyz[0], xyz[1], xyz[2]}; }

struct Spot {
    dtPolyRef Polygon = 0;
    Vec3 Position{0, 0, 0};
};

// The polygons that a path leads through, and where it ends in the last one.
struct Route {
    std::vector<dtPolyRef> Polygons;
    Vec3 End{0, 0, 0};
    NavPathStatus Status = NavPathStatus::Invalid;
    bool IsCutShort = false;  // the search ran out of room: from the end, another one gets further
};

dtQueryFilter DetourFilter(const NavFilter& filter);

// Searches one mesh.
class Pathfinder {
public:
    explicit Pathfinder(const dtNavMesh& mesh);

    dtNavMeshQuery& Query() { return query_; }

    std::optional<Spot> Nearest(const Vec3& point, float reach, const dtQueryFilter& filter) const;
    Route Find(const Spot& from, const Vec3& to, const dtQueryFilter& filter) const;
    // Without the start.
    std::vector<Vec3> Corners(const Vec3& from, const Vec3& end, std::span<const dtPolyRef> polygons) const;
    // Leaves out the next corners of a route, where there is a straight way past them that is no dearer. `from` lies in the
    // polygon at `begin`. False when nothing has changed.
    bool TakeShortcut(Route& route, size_t begin, const Vec3& from, const dtQueryFilter& filter) const;

private:
    Route Search(const Spot& from, const Spot& end, const dtQueryFilter& filter) const;
    dtPolyRef NeighbourAt(const Vec3& point, dtPolyRef polygon, std::span<const dtPolyRef> among) const;
    bool Splice(Route& route, size_t begin, std::span<const dtPolyRef> straight, const dtQueryFilter& filter) const;
    void Straighten(Route& route, Vec3 from, const dtQueryFilter& filter) const;
    float CostOf(dtPolyRef polygon, const dtQueryFilter& filter) const;
    float GapTo(dtPolyRef polygon, const Vec3& point) const;

    const dtNavMesh& mesh_;
    dtNavMeshQuery query_;
};

}  // namespace engine::navigation
