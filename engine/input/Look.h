#pragma once

#include "engine/base/Maths.h"

namespace engine {

class Input;

// By how many degrees to the right and up the mouse turns a view in this frame: the same in all scenes, at the speed and in the
// direction that the player has set.
Vec2 LookMotion(const Input& input);
// The same for the pad's right stick, in degrees a second. Near its middle it is slow, so that one can aim.
Vec2 StickLook(const Input& input);
Vec2 LookTurn(const Input& input, float seconds);  // by either, in this frame

}  // namespace engine
