#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Object.h"
#include "game/Game.h"

#include <span>
#include <vector>

namespace game {

class WaypointRoute;

// A route as cars read it. Other lanes are named by their index.
struct Lane {
    struct Neighbour {
        int Other;
        float Clear;  // metres of the other lane after which a car there is out of the way
    };

    Ref<WaypointRoute> Route;
    std::vector<Vec3> Points;   // at even distances
    std::vector<float> Speeds;  // at each point: what its bends allow, and those that follow on this lane
    float Length = 0;
    bool IsInJunction = false;  // where lanes cross
    std::vector<int> Next;
    // Of the same object: lanes that cross this one, that begin where it begins, and that end where it ends.
    std::vector<Neighbour> Crossing, Forks;
    std::vector<int> Joins;

    Vec3 PointAt(float distance) const;  // beyond its ends it goes straight on
    float SpeedAt(float distance) const;
};

// Of all routes that cars can reach from some.
std::vector<Lane> LanesFrom(std::span<WaypointRoute* const> routes);

}  // namespace game
