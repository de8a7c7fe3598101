#pragma once

#include "city/ground/FootprintGrid.h"
#include "city/ground/Outline.h"

#include <map>
#include <span>

namespace engine {
class DrawList;
}

namespace city {

// What the lanes say of the height around them: of the roads, and of the hills between them. Several threads may read it.
class RoadSurface {
public:
    static constexpr float Clearance = 3;  // metres between roads that lie above each other

    struct Piece {
        Vec3 From, To;
        uint32_t Lane = 0;

        Vec3 NearestTo(Vec2 place) const;
    };

    explicit RoadSurface(const DrawList& roads);
    float Lowest() const { return lowest_; }

    // The same for places that lie close together, so that the lanes around them are looked up only once.
    class Around {
    public:
        Around(const RoadSurface& roads, const Extent& places);

        // Moving least squares: a plane through the nearest points of all lanes around, where near ones count most. Roads that
        // lie far above or below `level` there are others. Where no road is near, the ground is as low as the lowest one.
        float HeightAt(Vec2 place, float level) const;
        // The same on a road. Others that it crosses on a bridge don't tilt it, not even where it comes down to them.
        float HeightOnRoad(Vec2 place, float level) const;
        // Of the road beside it, or of one that passes below that. Without any, the height around is the same seen from
        // everywhere.
        float LevelBeside(Vec2 place) const;

    private:
        float HeightAt(Vec2 place, float level, std::span<const uint32_t> leftOut) const;

        const RoadSurface* roads_;
        std::vector<Piece> near_, beside_;
    };

private:
    std::vector<Piece> PiecesNear(const Extent& extent) const;
    void FindBridges();

    std::vector<Piece> pieces_;
    FootprintGrid grid_;
    std::map<uint32_t, std::vector<uint32_t>> bridges_;  // the lanes that each one crosses far above or below them
    float lowest_ = INFINITY;
};

}  // namespace city
