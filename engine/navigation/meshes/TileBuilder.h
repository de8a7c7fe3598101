#pragma once

#include "engine/navigation/NavMesh.h"

#include <recastnavigation/DetourAlloc.h>

namespace engine::navigation {

// A polygon's number has 22 bits for its tile and its place in that.
inline constexpr int MostPolygonsInTile = (1 << 22) / NavMesh::MostTiles;

struct TileIndex {
    int X = 0, Z = 0;
    friend auto operator<=>(const TileIndex&, const TileIndex&) = default;
};

struct BuiltTile {
    std::unique_ptr<unsigned char, decltype(&dtFree)> Data{nullptr, dtFree};  // null: nobody can walk there
    int Size = 0;
    bool Failed = false;
};

// A box seen from above: the rectangle around it that lies along its flattest axis.
struct Footprint {
    explicit Footprint(const Solid& box);

    Vec3 Along, Across;
    float HalfLength, HalfWidth, HalfHeight;
};

// Turns a source into tiles: voxels, then regions, their outlines, and polygons. Any number of threads may build at once.
class TileBuilder {
public:
    TileBuilder(NavSource source, const NavMeshSettings& settings);

    float TileSize() const { return cellSize_ * static_cast<float>(tileCells_); }
    // Around all that a hole changes, in the tiles that it lies in and at the borders of their neighbours.
    SolidBounds ReachOf(const Solid& hole) const;
    BuiltTile Build(TileIndex tile, std::span<const Solid> holes) const;

private:
    // A shape, or a run of the triangles of one.
    struct Part {
        SolidBounds Bounds;
        size_t Shape = 0, FirstTriangle = 0, TriangleCount = 0;
    };
    class Voxels;

    void AddParts(size_t shape);
    int BorderCells() const;
    NavSource::Patch PatchOf(const Solid& hole) const;

    NavSource source_;
    NavMeshSettings settings_;
    float cellSize_;
    int tileCells_;
    std::vector<Part> parts_;  // the lowest first
    std::vector<SolidBounds> patchBounds_;
};

}  // namespace engine::navigation
