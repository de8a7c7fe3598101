#pragma once

#include "engine/base/Maths.h"

namespace engine {

class Input;

// The mouse's motion in this frame as far as it turns a view: at the speed, and in the direction, that the player has set.
Vec2 LookMotion(const Input& input);

}  // namespace engine
