#pragma once

#include "city/ground/CityLayout.h"

#include <memory>

namespace city {

class PedestrianNode;

enum class SpotKind : uint8_t {
    AtKerb,  // on the pavement, facing the road
    AtWall,  // on the pavement with its back to a house
    InPark,  // on a lawn, facing a path
};

struct SpotRequest {
    SpotKind Where = SpotKind::AtKerb;
    Vec2 Size{1, 1};  // metres wide (x) and deep (z); beyond 1.5 m at the kerb and 0.9 m at a wall it narrows the walkway
    std::optional<Vec3> Near;  // the free spot nearest to this; without it, spots spread over the whole city
    float Within = INFINITY;   // metres from `Near` to the kerb, wall or path at the spot
};

struct Spot {
    Vec3 Position{0, 0, 0};  // its middle
    Quat Rotation = Identity;
    Vec2 Size{0, 0};

    Footprint Area() const;
};

// Shares out a city's free ground among the rooms that furnish it, and joins what they place to the walkways. The same calls
// in the same order give the same results.
class Furnisher {
public:
    // `roots` hold the roads. Nodes that split walkways are made below `parent`. Without a layout there are no spots.
    Furnisher(const CityLayout* layout, std::span<SceneObject* const> roots, SceneObject& parent);
    ~Furnisher();

    // A spot is clear of solids, light posts, doors, the ends of crosswalks, what is kept free and all spots given before.
    // None when there is no such place left.
    std::optional<Spot> TakeSpot(const SpotRequest& request);

    // Whether a straight way leads from there to a walkway near by, and through no house.
    bool CanReachWalkway(const Vec3& place) const;
    // Joins a node that stands at its place to the nearest walkway that it can reach in a straight line, which is split there.
    // Only an ordinary node may become a part of the walkway itself. Crosswalks are never split. False, after a log line, when
    // the city has no walkway.
    bool JoinToWalkway(PedestrianNode& node);

private:
    struct Inside;
    std::unique_ptr<Inside> inside_;
};

}  // namespace city
