#pragma once

#include "city/run/RoadSurface.h"
#include "engine/physics/PhysicsShape.h"
#include "engine/render/Mesh.h"

namespace city {

using FlatTriangle = std::array<Vec2, 3>;
// One of the two triangles of a cell. Hills are made of them.
using Facet = std::array<Vec3, 3>;

// From the ground up; each has a mesh of its own.
enum class Coat : uint8_t { Ground, Pavements, Asphalt, Count };
using TileLook = std::array<Mesh, static_cast<size_t>(Coat::Count)>;

// Where the shape of a road is seen. Elsewhere, the ground between the roads has the outlines of a flat city.
enum class SeenAt : uint8_t { AllPlaces, OnAndBelowBridges, OnBridges };

// A flat shape that is laid onto the hills.
struct Cover {
    std::span<const Vec3> Points;  // of a road: they say how high it lies. None: the ground between the roads
    Color Tint;
    engine::Surface Is;
    Coat In;
    bool IsStreet;  // neither paint nor rails, nor ground that one can build on
    SeenAt Seen = SeenAt::AllPlaces;
};
struct FlatPiece {
    FlatTriangle Corners;
    uint32_t Of;  // the number of its cover
};

// A square of hills. Roads, pavements and grass follow the same facets, so that the upper one covers the lower. The
// heights at its edges are those that its neighbours find for themselves, so tiles can be laid in any order.
class HillTile {
public:
    HillTile(int x, int y, std::vector<uint32_t> pieces) : x_(x), y_(y), pieces_(std::move(pieces)) {}

    static std::pair<int, int> IndexAt(Vec2 place);
    // Calls visit(x, y) for the tiles whose heights a triangle has a say in.
    static void EachAround(const FlatTriangle& triangle, const std::function<void(int x, int y)>& visit);

    void Lay(std::span<const Cover> covers, std::span<const FlatPiece> pieces, const RoadSurface& roads);
    TileLook MakeLook(std::span<const Cover> covers, std::span<const FlatPiece> pieces, const RoadSurface& roads) const;

    const PhysicsShape& Firm() const { return firm_; }
    std::span<const Facet> BridgesFromBelow() const { return bridgesFromBelow_; }  // undersides and parapets
    std::optional<float> HeightAt(Vec2 place) const;                               // of the lowest ground there
    std::optional<float> HeightUnder(const Vec3& feet) const;                      // of the ground or deck nearest to them
    bool HasBridge(Vec2 place) const;

private:
    class Laying;
    struct Deck {
        uint32_t Above;  // the facet of the ground that it bridges
        Facet On;
    };

    int x_, y_;
    std::vector<uint32_t> pieces_;  // that touch it or its edges, by number
    PhysicsShape firm_;
    std::vector<uint32_t> ends_;  // of the triangles of `firm_` on each facet
    std::vector<Deck> decks_;     // in the order of the facets
    std::vector<Facet> bridgesFromBelow_;

    size_t FacetAt(Vec2 place) const;
    std::span<const Deck> DecksAbove(size_t facet) const;
    template <typename Visit>
    void EachGroundAt(Vec2 place, const Visit& visit) const;
};

}  // namespace city
