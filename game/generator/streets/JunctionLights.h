#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <array>

namespace game {

// What hangs on a light post: how high, and which way it looks.
struct LightHead {
    float Height;
    float Yaw;
    bool IsForWalkers;
};
// On the mesh "CarsLight", at a road that comes from the south, and on "WalkersLight".
inline constexpr std::array<LightHead, 2> CarsLightHeads{{{3, 180, false}, {2.1f, 270, true}}};
inline constexpr std::array<LightHead, 1> WalkersLightHeads{{{2.1f, 0, true}}};

// The posts stand on either side of such a road, and of a crossing between two junctions. x on either side, and z.
inline constexpr float LightPostBeside = 4.7f, LightPostBefore = -10.5f, CrossingPostBeyond = 2.2f;

}  // namespace game
