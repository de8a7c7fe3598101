#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <optional>
#include <span>
#include <vector>

namespace engine {
class SceneObject;
}

// Small one-way rings.
namespace city {

class RoadParent;
class RoadSegmentCreator;
class TrafficNode;

inline constexpr float LongestRoundabout = 400;  // metres round it

// Of a closed line, whose last point leads on to the first.
struct RingSize {
    float Length = 0, Area = 0;  // the area is negative where the line leads round with the clock, as seen from above
};
RingSize SizeOfRing(std::span<const Vec3> line);

// Who drives on a roundabout goes first, and nobody walks across it: its pieces have no room for those who would wait at a
// light or for people. So its junctions lose their lights, and keep the crosswalks over their side streets only. Junctions that
// lie on none any more get all back.
void UpdateRoundabouts(const RoadParent& roads);

// Seen from a junction: where the ring comes to it, and where it goes on.
struct RoundaboutRing {
    TrafficNode *Entry, *Exit;
    std::vector<Vec3> Line;
    std::vector<const RoadSegmentCreator*> Junctions;
};

std::optional<RoundaboutRing> FindRoundabout(const RoadSegmentCreator& junction);

// The line round each roundabout, once for each of its junctions.
std::vector<std::vector<Vec3>> FindRoundabouts(std::span<SceneObject* const> roots);

// In a city that is about to run: nobody appears on an island that only a street leads away from.
void EmptyIslands(const RoadParent& roads);

}  // namespace city
