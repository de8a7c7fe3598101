/*
 * Turns shapes, patches and holes into Detour tiles with the help of Recast. The constructor
 * splits the source into parts with bounds, lowest first; Build picks those that touch a tile and
 * its border, makes triangles of them and passes these to a Voxels of its own. There the order
 * counts: fill, paint the patches, keep away from walls, paint the holes, make polygons. Build
 * changes nothing in the builder, which is why calls can run side by side.
 */
#include "engine/navigation/meshes/TileBuilder.h"

#include <recastnavigation/DetourNavMesh.h>
#include <recastnavigation/DetourNavMeshBuilder.h>
#include <recastnavigation/Recast.h>

#include <glm/common.hpp>

namespace engine::navigation {

namespace {

constexpr float CellHeight = 0.05f;
// Inside out, so that the first point included sets both ends. Left as it is, it is not finite and
// touches nothing from above.
constexpr SolidBounds Nowhere{{INFINITY, INFINITY, INFINITY}, {-INFINITY, -INFINITY, -INFINITY}};

using Kind = PhysicsShape::Kind;
using Triangle = std::array<Vec3, 3>;

// Recast keeps 0 for what is too steep. NotWalkable is an area like the others until the voxels are complete, so that it
// wins over the ground that it lies on.
unsigned char IdOf(NavArea area) { return static_cast<unsigned char>(static_cast<int>(area) + 1); }

void Include(SolidBounds& bounds, const Vec3& point) { bounds = {glm::min(bounds.Min, point), glm::max(bounds.Max, point)}; }

// Heights are ignored, and bounds that merely share an edge count as touching.
bool TouchFromAbove(const SolidBounds& a, const SolidBounds& b) {
    return a.Min.x <= b.Max.x && a.Min.z <= b.Max.z && a.Max.x >= b.Min.x && a.Max.z >= b.Min.z;
}

SolidBounds BoundsOf(const NavSource::Patch& patch) {
    SolidBounds bounds = Nowhere;
    // The second coordinate of an outline is the world's z. An empty outline stays Nowhere, so
    // Build does not paint it.
    for (const Vec2 point : patch.Outline) Include(bounds, {point.x, 0, point.y});
    return bounds;
}

Solid Placed(const Solid& solid, const RigidTransform& place) {
    // A rigid transform has no scale, so half size and radius carry over unchanged.
    return {place.ToWorld(solid.Center), place.Rotation * solid.Rotation, solid.Half, solid.Radius};
}

// Broken ones are left out.
std::vector<Triangle> TrianglesOf(const NavSource::Shape& shape, size_t first, size_t count) {
    const CollisionMesh& mesh = *shape.Form.Mesh();
    std::vector<Triangle> triangles;
    for (size_t i = first; i < first + count; ++i) {
        // Three indexes make a triangle: number 64 begins at index 192.
        const auto indexes = std::span(mesh.Triangles).subspan(i * 3, 3);
        if (std::ranges::max(indexes) >= mesh.Vertices.size()) continue;
        const auto at = [&](int corner) { return shape.Place.ToWorld(mesh.Vertices[indexes[corner]]); };
        const Triangle corners{at(0), at(1), at(2)};
        // One sum tests nine numbers: a NaN or infinity in any of them survives the additions, and
        // opposite infinities add up to NaN.
        if (std::isfinite(LengthSquared(corners[0] + corners[1] + corners[2]))) triangles.push_back(corners);
    }
    return triangles;
}

// A prism around a solid: a box, with its upright edges cut off where the solid is round.
std::vector<Triangle> HullOf(const Solid& solid) {
    // Half is the core without its rounding, so the radius is added on every axis.
    const Vec3 half = solid.Half + solid.Radius;
    // This makes a regular octagon around a circle. With radius 1 the cut is 0.586, which leaves
    // corners at 0.414 to either side of the middle and edges 0.828 long.
    const float cut = solid.Radius * (2 - std::sqrt(2.0f));
    std::vector<Vec3> ring;
    for (const auto& [x, z] : {std::pair{1.0f, 1.0f}, {-1.0f, 1.0f}, {-1.0f, -1.0f}, {1.0f, -1.0f}}) {
        const Vec3 onSide(x * half.x, 0, z * (half.z - cut)), onEnd(x * (half.x - cut), 0, z * half.z);
        // The order of the two points alternates from corner to corner, so that the ring runs
        // round without crossing itself. Without a cut both points coincide and one is enough.
        ring.push_back(x == z ? onSide : onEnd);
        if (cut > 0) ring.push_back(x == z ? onEnd : onSide);
    }
    const auto at = [&](size_t i, float side) {
        // The remainder joins the last side to the first point.
        return solid.Center + solid.Rotation * (ring[i % ring.size()] + Up * (side * half.y));
    };
    std::vector<Triangle> hull;
    for (size_t i = 0; i < ring.size(); ++i) {
        hull.push_back({at(i, -1), at(i + 1, -1), at(i + 1, 1)});
        hull.push_back({at(i, -1), at(i + 1, 1), at(i, 1)});
        // Top and bottom are fans from point 0, which have their first triangle at i = 2. A box
        // gets 8 triangles for its sides and 4 for its ends, an octagon 16 and 12.
        if (i < 2) continue;
        for (const float side : {-1.0f, 1.0f}) hull.push_back({at(0, side), at(i - 1, side), at(i, side)});
    }
    return hull;
}

// The piece of a plane within the bounds. A wall has none.
std::vector<Triangle> PieceOfPlane(const Solid& plane, const SolidBounds& bounds) {
    const Vec3 normal = plane.Rotation * Up;
    // Leaves out planes steeper than about 84 degrees and those that face down, and keeps the
    // division below away from zero.
    if (normal.y < 0.1f) return {};
    const auto at = [&](float x, float z) {
        // The plane's equation solved for y: with the normal (0.6, 0.8, 0), a point 4 m further
        // along x lies 4 * 0.6 / 0.8 = 3 m lower.
        return Vec3(x, plane.Center.y - Dot(Flat(Vec3(x, 0, z) - plane.Center), normal) / normal.y, z);
    };
    const Vec3 &low = bounds.Min, &high = bounds.Max;
    return {{at(low.x, low.z), at(high.x, low.z), at(high.x, high.z)},
            {at(low.x, low.z), at(high.x, high.z), at(low.x, high.z)}};
}

// Triangles that lie together. Those of a hull have solid matter between them.
struct Surface {
    std::vector<Triangle> Triangles;
    NavArea Area = NavArea::Walkable;
    bool IsHull = false;

    SolidBounds Bounds() const {
        SolidBounds bounds = Nowhere;
        for (const Triangle& triangle : Triangles)
            for (const Vec3& corner : triangle) Include(bounds, corner);
        return bounds;
    }
};

}  // namespace

Footprint::Footprint(const Solid& box) {
    const Vec3 axes[] = {box.Rotation * Right, box.Rotation * Up, box.Rotation * Forward};
    const auto halfAlong = [&](const Vec3& direction) {
        // Each axis of the box adds its half size times the cosine of its angle to the direction,
        // whatever the sign.
        return Dot(glm::abs(Vec3(Dot(axes[0], direction), Dot(axes[1], direction), Dot(axes[2], direction))), box.Half);
    };
    // Three perpendicular axes cannot all be upright, so the flattest one has a horizontal part
    // that can be normalized.
    Along = Normalized(Flat(*std::ranges::min_element(axes, {}, [](const Vec3& axis) { return std::abs(axis.y); })));
    Across = Cross(Up, Along);
    // Swapped before the sizes are taken, so HalfLength is not less than HalfWidth.
    if (halfAlong(Across) > halfAlong(Along)) std::swap(Along, Across);
    HalfLength = halfAlong(Along), HalfWidth = halfAlong(Across), HalfHeight = halfAlong(Up);
}

// One tile and a border around it, on its way from surfaces to polygons. Each step is false when Recast gives up.
class TileBuilder::Voxels {
public:
    // A radius of 0.5 m gives cells of 0.25 m and a border of 5, so a tile of 128 cells becomes a
    // grid of 138. Headroom is rounded up and the step to the nearest voxel: a height of 1.83 m
    // takes 37 voxels, a step of 0.4 m takes 8.
    Voxels(const TileBuilder& builder, const SolidBounds& bounds)
        : settings_(builder.settings_),
          bounds_(bounds),
          cell_(builder.cellSize_),
          border_(builder.BorderCells()),
          cells_(builder.tileCells_ + 2 * border_),
          headroom_(static_cast<int>(std::ceil(settings_.Height / CellHeight))),
          step_(static_cast<int>(std::lround(settings_.StepHeight / CellHeight))),
          leastNormalY_(std::cos(settings_.MaxSlope * DegreesToRadians)) {
        // Heights are rounded up to the top of their voxel. With this origin, a round height lies just below one.
        bounds_.Min.y = (std::floor(bounds.Min.y / CellHeight) - 1.99f) * CellHeight;
        bounds_.Max.y += 1;
    }

    bool Fill(std::span<const Surface> surfaces) {
        rcHeightfield solid;
        if (!rcCreateHeightfield(&context_, solid, cells_, cells_, &bounds_.Min.x, &bounds_.Max.x, cell_, CellHeight))
            return false;
        for (const Surface& surface : surfaces)
            if (!(surface.IsHull ? AddHull(surface, solid) : AddTriangles(surface, solid))) return false;
        // This filter can make spans walkable again, so it runs before the two that take away
        // ledges and places with too little headroom. NotWalkable still has an id of its own here
        // and is not mistaken for a step to climb.
        rcFilterLowHangingWalkableObstacles(&context_, step_, solid);
        rcFilterLedgeSpans(&context_, headroom_, step_, solid);
        rcFilterWalkableLowHeightSpans(&context_, headroom_, solid);
        if (!rcBuildCompactHeightfield(&context_, headroom_, step_, solid, ground_)) return false;
        // From here on NotWalkable is the same as a wall, and KeepAwayFromWalls keeps its distance
        // from it too.
        std::replace(ground_.areas, ground_.areas + ground_.spanCount, IdOf(NavArea::NotWalkable), RC_NULL_AREA);
        return true;
    }

    bool KeepAwayFromWalls() {
        // Rounded up to whole cells: a radius of 1.2 m with cells of 0.5 m takes away 3.
        return rcErodeWalkableArea(&context_, static_cast<int>(std::ceil(settings_.Radius / cell_)), ground_);
    }

    // A scanline fill: the outlines of a city have too many corners to be tested against every cell.
    void Paint(const NavSource::Patch& patch) {
        std::vector<int> crossings;
        for (int z = 0; z < cells_; ++z) {
            // The row runs through the middle of the cells.
            const float row = bounds_.Min.z + (static_cast<float>(z) + 0.5f) * cell_;
            crossings.clear();
            // Starting from the last corner closes the outline. It needs at least one corner,
            // which Build ensures through the bounds.
            Vec2 a = patch.Outline.back();
            for (const Vec2 b : patch.Outline) {
                // A corner exactly on the row counts as below it, so crossings come in pairs, and
                // a level edge is skipped before it could divide by zero. The half cell makes the
                // middle decide: with cells of 1 m, a crossing at 2.3 starts at cell 2, one at 2.6
                // at cell 3.
                if ((a.y > row) != (b.y > row))
                    crossings.push_back(CellAt(Lerp(a.x, b.x, (row - a.y) / (b.y - a.y)) - bounds_.Min.x + cell_ / 2));
                a = b;
            }
            std::ranges::sort(crossings);
            // The inside lies between the first and second crossing, the third and fourth, and so
            // on: 3, 7, 9, 12 paint cells 3 to 6 and 9 to 11.
            for (size_t i = 0; i + 1 < crossings.size(); i += 2)
                for (int x = crossings[i]; x < crossings[i + 1]; ++x) Paint(ground_.cells[x + z * cells_], patch);
        }
    }

    BuiltTile MakePolygons(TileIndex tile) {
        constexpr int LeastIsland = 8 * 8, LeastRegion = 20 * 20, LongestEdge = 60;  // in cells
        constexpr float OutlineError = 1.2f, CellsBetweenHeights = 6;
        rcContourSet outlines;
        rcPolyMesh polygons;
        // The deleter also frees it on the early returns.
        const std::unique_ptr<rcPolyMeshDetail, decltype(&rcFreePolyMeshDetail)> heights(rcAllocPolyMeshDetail(),
                                                                                         rcFreePolyMeshDetail);
        if (!rcBuildDistanceField(&context_, ground_) ||
            !rcBuildRegions(&context_, ground_, border_, LeastIsland, LeastRegion) ||
            !rcBuildContours(&context_, ground_, OutlineError, LongestEdge, outlines))
            return {.Failed = true};
        // Nothing to walk on is a valid result, an empty tile, and not a failure.
        if (outlines.nconts == 0) return {};
        // More polygons than a polygon's number has room for make the tile fail.
        if (!rcBuildPolyMesh(&context_, outlines, DT_VERTS_PER_POLYGON, polygons) || polygons.npolys > MostPolygonsInTile ||
            !rcBuildPolyMeshDetail(&context_, polygons, ground_, cell_ * CellsBetweenHeights, CellHeight, *heights))
            return {.Failed = true};
        return polygons.npolys == 0 ? BuiltTile() : Pack(tile, polygons, *heights);
    }

private:
    // Clamped before the conversion, so far-off places land on the rim. The result may be cells_
    // itself, which serves as an exclusive end.
    int CellAt(float metres) const { return static_cast<int>(std::clamp(metres / cell_, 0.0f, static_cast<float>(cells_))); }

    bool AddTriangles(const Surface& surface, rcHeightfield& field) {
        return std::ranges::all_of(surface.Triangles, [&](const Triangle& corners) {
            const auto& [a, b, c] = corners;
            // The sign of the normal is dropped because windings differ: both ends of a hull run
            // the same way round. Steep triangles are still added, without an area, so that they
            // block.
            const bool isFlat = std::abs(NormalizedSafe(Cross(b - a, c - a)).y) >= leastNormalY_;
            return rcRasterizeTriangle(&context_, &a.x, &b.x, &c.x, isFlat ? IdOf(surface.Area) : RC_NULL_AREA, field, step_);
        });
    }

    // Recast only knows surfaces, and would find room to walk inside a house. So a hull gets voxels of its own first, and
    // each of their columns is added as one span.
    bool AddHull(const Surface& hull, rcHeightfield& solid) {
        const SolidBounds around = hull.Bounds();
        // The extra cell takes in the one that the hull's far side reaches into. Clamping cuts the
        // hull to this grid, and with nothing left there is nothing to add.
        const int x0 = CellAt(around.Min.x - bounds_.Min.x), width = CellAt(around.Max.x - bounds_.Min.x + cell_) - x0;
        const int z0 = CellAt(around.Min.z - bounds_.Min.z), depth = CellAt(around.Max.z - bounds_.Min.z + cell_) - z0;
        if (width <= 0 || depth <= 0) return true;
        // Starts on a whole cell and at the same height as the main grid, so that columns and span
        // heights can be copied over as they are.
        const Vec3 low = bounds_.Min + Vec3(x0, 0, z0) * cell_;
        const Vec3 high = low + Vec3(width, 0, depth) * cell_ + Up * (bounds_.Max.y - low.y);
        rcHeightfield own;
        if (!rcCreateHeightfield(&context_, own, width, depth, &low.x, &high.x, cell_, CellHeight) || !AddTriangles(hull, own))
            return false;
        for (int i = 0; i < width * depth; ++i) {
            // Spans are linked from the bottom up. A floor at 10 to 11 and a roof at 40 to 41
            // become one span from 10 to 41, with the area of the roof.
            const rcSpan *bottom = own.spans[i], *top = bottom;
            if (!bottom) continue;
            while (top->next) top = top->next;
            if (!rcAddSpan(&context_, solid, x0 + i % width, z0 + i / width, bottom->smin, top->smax, top->area, step_))
                return false;
        }
        return true;
    }

    void Paint(const rcCompactCell& column, const NavSource::Patch& patch) {
        // The spans of a column are neighbours in the array: index 100 and count 2 mean 100 and
        // 101.
        for (unsigned i = column.index; i < column.index + column.count + 0u; ++i) {
            const float height = bounds_.Min.y + ground_.spans[i].y * CellHeight;
            // Ground that is already closed stays closed, and the height limits spare floors above
            // and below the patch.
            if (ground_.areas[i] == RC_NULL_AREA || height < patch.Low || height > patch.High) continue;
            ground_.areas[i] = patch.Area == NavArea::NotWalkable ? RC_NULL_AREA : IdOf(patch.Area);
        }
    }

    // In a tile, a polygon's area is its NavArea, and its flags are that area's mask.
    BuiltTile Pack(TileIndex tile, rcPolyMesh& polygons, rcPolyMeshDetail& heights) const {
        // Undoes the + 1 of IdOf in place, so it may run just once: id 3 becomes area 2 with the
        // flag 1 << 2 = 4.
        for (int i = 0; i < polygons.npolys; ++i) polygons.flags[i] = static_cast<unsigned short>(1 << --polygons.areas[i]);
        for (int i = 0; i < heights.nverts; ++i) heights.verts[i * 3 + 1] -= CellHeight;  // Recast lifts them by that
        dtNavMeshCreateParams from{.verts = polygons.verts,
                                   .vertCount = polygons.nverts,
                                   .polys = polygons.polys,
                                   .polyFlags = polygons.flags,
                                   .polyAreas = polygons.areas,
                                   .polyCount = polygons.npolys,
                                   .nvp = polygons.nvp,
                                   .detailMeshes = heights.meshes,
                                   .detailVerts = heights.verts,
                                   .detailVertsCount = heights.nverts,
                                   .detailTris = heights.tris,
                                   .detailTriCount = heights.ntris,
                                   .tileX = tile.X,
                                   .tileY = tile.Z,
                                   .walkableHeight = settings_.Height,
                                   .walkableRadius = settings_.Radius,
                                   .walkableClimb = std::max(settings_.StepHeight, 2 * CellHeight),
                                   .cs = cell_,
                                   .ch = CellHeight};
        // These bounds are the tile's own, since Recast takes the border off when it builds the
        // contours.
        rcVcopy(from.bmin, polygons.bmin);
        rcVcopy(from.bmax, polygons.bmax);
        BuiltTile built;
        unsigned char* data = nullptr;
        built.Failed = !dtCreateNavMeshData(&from, &data, &built.Size);
        // The tile now owns the data and releases it with dtFree.
        built.Data.reset(data);
        return built;
    }

    // A reference into the builder, which has to outlive the voxels.
    const NavMeshSettings& settings_;
    SolidBounds bounds_;
    const float cell_;
    // Initialized in this order: cells_ is computed from border_.
    const int border_, cells_, headroom_, step_;
    const float leastNormalY_;
    rcContext context_{false};
    // Empty until Fill has run, so the other steps come after it.
    rcCompactHeightfield ground_;
};

// The tile size is rounded to whole cells and limited to 512 of them. With a radius of 0.5 m, a
// wish for 30.1 m becomes 120 cells or 30 m, and one for 250 m becomes 128 m. TileSize() gives the
// real size.
TileBuilder::TileBuilder(NavSource source, const NavMeshSettings& settings)
    : source_(std::move(source)),
      settings_(settings),
      cellSize_(std::clamp(settings.Radius / 2, 0.05f, 0.5f)),
      tileCells_(std::clamp(static_cast<int>(std::lround(settings.TileSize / cellSize_)), 16, 512)) {
    for (size_t shape = 0; shape < source_.Shapes.size(); ++shape) AddParts(shape);
    // A span that is added later hands its area up to the span that it is merged with.
    std::ranges::stable_sort(parts_, {}, [](const Part& part) { return part.Bounds.Max.y; });
    for (const NavSource::Patch& patch : source_.Patches) patchBounds_.push_back(BoundsOf(patch));
}

void TileBuilder::AddParts(size_t index) {
    // Short runs let a tile skip the distant triangles of a large mesh: 150 triangles become runs
    // of 64, 64 and 22.
    constexpr size_t TrianglesInRun = 64;
    const NavSource::Shape& shape = source_.Shapes[index];
    const SolidBounds bounds = shape.Form.BoundsAt(shape.Place);
    // Endless to the sides, so it touches every tile, but with a top at minus infinity, which
    // sorts it before the solid ground.
    if (shape.Form.What() == Kind::Plane) return parts_.push_back({{Nowhere.Max, {INFINITY, -INFINITY, INFINITY}}, index});
    if (shape.Form.What() == Kind::None || !bounds.IsFinite()) return;
    if (!shape.Form.Mesh()) return parts_.push_back({bounds, index});

    const size_t count = shape.Form.Mesh()->Triangles.size() / 3;
    for (size_t first = 0; first < count; first += TrianglesInRun) {
        const size_t run = std::min(TrianglesInRun, count - first);
        parts_.push_back({Surface{TrianglesOf(shape, first, run)}.Bounds(), index, first, run});
    }
}

// A wall just outside the tile must still push the walkable area back inside it, so the border is
// wider than the radius.
int TileBuilder::BorderCells() const { return static_cast<int>(std::ceil(settings_.Radius / cellSize_)) + 3; }

// Half a cell more than the radius, since a cell only counts as inside when its middle is.
NavSource::Patch TileBuilder::PatchOf(const Solid& hole) const {
    const Footprint footprint(hole);
    const float margin = settings_.Radius + cellSize_ / 2;
    const auto corner = [&](float along, float across) {
        const Vec3 point = hole.Center + footprint.Along * along * (footprint.HalfLength + margin) +
                           footprint.Across * across * (footprint.HalfWidth + margin);
        return Vec2(point.x, point.z);
    };
    // The patch begins a walker's height below the hole, because nobody fits under it there: a
    // hole from 2 to 3 m and a height of 1.8 m close the ground from 0.2 to 3 m.
    return {.Outline = {corner(1, 1), corner(-1, 1), corner(-1, -1), corner(1, -1)},
            .Area = NavArea::NotWalkable,
            .Low = hole.Center.y - footprint.HalfHeight - settings_.Height,
            .High = hole.Center.y + footprint.HalfHeight};
}

SolidBounds TileBuilder::ReachOf(const Solid& hole) const {
    // The heights of these bounds mean nothing; x and z are what counts.
    const SolidBounds bounds = BoundsOf(PatchOf(hole));
    return {bounds.Min - cellSize_, bounds.Max + cellSize_};
}

BuiltTile TileBuilder::Build(TileIndex tile, std::span<const Solid> holes) const {
    // With tiles of 30 m, tile (2, -1) starts at x = 60 and z = -30.
    const Vec3 corner = Vec3(tile.X, 0, tile.Z) * TileSize();
    const float border = static_cast<float>(BorderCells()) * cellSize_;
    SolidBounds bounds{corner - border, corner + TileSize() + border};

    std::vector<Surface> surfaces;
    for (const Part& part : parts_) {
        if (!TouchFromAbove(part.Bounds, bounds)) continue;
        const NavSource::Shape& shape = source_.Shapes[part.Shape];
        const Solid box = Placed(shape.Form.Box(), shape.Place);
        if (shape.Form.What() == Kind::Plane) surfaces.push_back({PieceOfPlane(box, bounds), shape.Area});
        if (shape.Form.What() == Kind::Cylinder) {
            // HullOf adds the radius to the height as well, so it is taken off first: half heights
            // of 1 with a radius of 0.3 pass as 0.7.
            surfaces.push_back(
                {HullOf({box.Center, box.Rotation, Up * (box.Half.y - box.Half.x), box.Half.x}), shape.Area, true});
        }
        if (shape.Form.Mesh()) surfaces.push_back({TrianglesOf(shape, part.FirstTriangle, part.TriangleCount), shape.Area});
        for (const Solid& own : shape.Form.Solids()) {
            if (const Solid solid = Placed(own, shape.Place); TouchFromAbove(solid.GetBounds(), bounds))
                surfaces.push_back({HullOf(solid), shape.Area, /*IsHull=*/true});
        }
    }
    // The heights come from the surfaces that were found. With none they stay infinite, and the
    // tile is empty rather than failed.
    bounds.Min.y = INFINITY, bounds.Max.y = -INFINITY;
    for (const Surface& surface : surfaces) {
        const SolidBounds around = surface.Bounds();
        bounds.Min.y = std::min(bounds.Min.y, around.Min.y), bounds.Max.y = std::max(bounds.Max.y, around.Max.y);
    }
    if (!bounds.IsFinite()) return {};

    Voxels voxels(*this, bounds);
    if (!voxels.Fill(surfaces)) return {.Failed = true};
    for (size_t i = 0; i < patchBounds_.size(); ++i)
        if (TouchFromAbove(patchBounds_[i], bounds)) voxels.Paint(source_.Patches[i]);
    // Patches come before this step, so walkers keep their radius from closed ones. Holes come
    // after it, as PatchOf has already widened them by the radius; painted earlier, they would be
    // widened twice.
    if (!voxels.KeepAwayFromWalls()) return {.Failed = true};
    for (const Solid& hole : holes)
        if (const NavSource::Patch patch = PatchOf(hole); TouchFromAbove(BoundsOf(patch), bounds)) voxels.Paint(patch);
    return voxels.MakePolygons(tile);
}

}  // namespace engine::navigation
