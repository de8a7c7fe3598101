#pragma once

#include "city/run/FacetPart.h"

namespace city {

// A triangle of a road, with the facets on which it lies above other ground.
struct RoadTriangle {
    FlatTriangle Corners;
    std::span<const Vec3> Points;  // of the road: they say how high it lies
    std::vector<Facet> Above;
};

// What carries a road above other ground. All triangles are clockwise, seen from the front.
struct Bridges {
    static constexpr float Thickness = 0.5f;  // metres

    std::vector<Facet> Decks, Undersides, Parapets;

    // The parts of roads that lie on one facet of a deck may overlap.
    void AddDeck(const Facet& facet, std::span<const Ring> parts);
    // Along the edges of these roads, where no other one goes on. They are all of a tile.
    void AddParapets(std::span<const RoadTriangle> roads);
};

float RoadHeightNear(std::span<const Vec3> points, Vec2 place);

}  // namespace city
