#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <array>

namespace game {

// The lights at the road that comes from the south: where their heads are, and which way they look.
struct LightHead {
    Vec3 Position;
    float Yaw;
    bool IsForWalkers;
};
inline constexpr float LightPostBeside = 4.7f, LightPostBefore = -10.5f;  // x on either side, and z
inline constexpr std::array<LightHead, 3> LightHeads{{{{LightPostBeside, 3, LightPostBefore}, 180, false},
                                                      {{LightPostBeside, 2.1f, LightPostBefore}, 270, true},
                                                      {{-LightPostBeside, 2.1f, LightPostBefore}, 90, true}}};

// The same at a crossing between two junctions, of a street along z.
inline constexpr std::array<LightHead, 2> CrossingHeads{
    {{{LightPostBeside, 2.1f, 2.2f}, 270, true}, {{-LightPostBeside, 2.1f, -2.2f}, 90, true}}};

}  // namespace game
