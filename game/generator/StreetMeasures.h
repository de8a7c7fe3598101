#pragma once

namespace game {

// What blocks, road pieces and the city's edge agree on, in metres. The ground is one plane of pavement at height 0. Road
// pieces lay asphalt, kerbs and markings upon it as decals, so that there is a street exactly where one is needed. What stands
// on a block keeps clear of its streets and their pavements.
struct StreetMeasures {
    static constexpr float PointDistance = 40;  // between neighbouring border points, along a street
    static constexpr float HalfWidth = 4;       // from the middle of a street to its kerb: one lane each way
    static constexpr float KerbRadius = 3;      // at a corner
    static constexpr float PavementWidth = 3;
    static constexpr float PieceReach = 12;  // from a border point to where its piece ends and a connecting road begins
};

}  // namespace game
