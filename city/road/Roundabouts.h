#pragma once

// Small one-way rings.
namespace city {

class RoadParent;

// Who drives on a roundabout goes first, and nobody walks across it: its pieces have no room for those who would wait at a
// light or for people. So its junctions lose their lights, and keep the crosswalks over their side streets only. Junctions that
// lie on none any more get all back.
void UpdateRoundabouts(const RoadParent& roads);

}  // namespace city
