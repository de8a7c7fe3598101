#pragma once

#include "game/Game.h"

namespace game {

// What a car's mesh says about it. Metres from its origin, along it.
struct CarShape {
    float Length = 4.5f, Width = 1.8f, Height = 1.5f;
    float Front = 2.25f;                       // its bumper
    float FrontAxle = 1.4f, BackAxle = -1.4f;  // the outermost ones
    float WheelRadius = 0.33f;
};

}  // namespace game
