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
        Vec3 Across{0, 0, 0};  // a row of the fit in HeightBetween

        Vec3 NearestTo(Vec2 place) const {
            const Vec2 from = FromAbove(From), along = FromAbove(To) - from;
            const float square = Dot(along, along);
            return square > 0 ? Lerp(From, To, std::clamp(Dot(place - from, along) / square, 0.0f, 1.0f)) : From;
        }
    };

    explicit RoadSurface(const DrawList& roads);
    float Lowest() const { return lowest_; }

    // The same for places that lie close together, so that the lanes around them are looked up only once.
    class Around {
    public:
        Around(const RoadSurface& roads, const Extent& places);

        // The height of a road that lies at about `level` there. Roads far above or below don't tilt it, and neither do roads
        // that it crosses on a bridge, not even where it comes down to them.
        float HeightOnRoad(Vec2 place, float level) const;
        // The height of the ground between the roads. Beside a road that passes below another it rises as an embankment.
        float HeightOfGround(Vec2 place) const;

    private:
        std::vector<uint32_t> LanesCrossedAt(Vec2 place, float level) const;
        // Moving least squares: a plane through the nearest points of all lanes that count, near ones most. Where no road is
        // near, the ground is as low as the lowest one.
        template <typename Counts>
        float HeightBetween(Vec2 place, float level, const Counts& counts) const;

        const RoadSurface* roads_;
        std::vector<Piece> near_;
        std::vector<Piece> bridged_;  // of lanes that cross others on a bridge, or below one
    };

private:
    struct Crossed {
        uint32_t Lane;
        bool IsAbove;

        bool operator==(const Crossed&) const = default;
    };

    std::vector<Piece> PiecesNear(const Extent& extent) const;
    void FindBridges();

    std::vector<Piece> pieces_;
    FootprintGrid grid_;
    std::map<uint32_t, std::vector<Crossed>> bridges_;  // the lanes that each one crosses far above or below them
    float lowest_ = INFINITY;
};

}  // namespace city
