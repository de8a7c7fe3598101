#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

namespace game {

// The measures of the city's edge, in metres. Outwards they count from the middle of the outermost street.
struct CityEdge {
    static constexpr float HalfBlock = 40;
    static constexpr float HalfGap = 10, HalfEdge = HalfBlock - HalfGap;  // along the edge: gaps stand between edges
    static constexpr float Wall = 7;                                      // behind half a street and its pavement
    static constexpr float WallHeight = 2.8f, WallThickness = 0.4f;
    static constexpr float HalfRiver = 24, HalfBridge = 6, ParapetHeight = 0.75f;
    static constexpr float HalfGate = 3;                          // in the gap where a street meets the wall
    static constexpr float RiverGate = 27, HalfRiverGate = 2.2f;  // on both banks, where the river leaves the city
    static constexpr float Far = 2100;                            // more than one sees from where an aeroplane turns back
    static constexpr float GroveRadius = 16;
    static constexpr int TreesInGrove = 16;
    struct Tree {
        Vec3 Position;
        float Scale;
        bool IsLinden;  // else a fir
    };
    static Tree TreeInGrove(int index);
    static constexpr float MoleHeight = 1.4f;
    static constexpr float Shore = 34, HalfPier = 2.5f, PierEnd = 70;
};

}  // namespace game
