#pragma once

#include "engine/base/Maths.h"
#include "engine/script/lines/Steps.h"

#include <optional>

namespace engine::script {

class Words;

// Somewhere on the screen: "Connect", 640 360, or 50% 50%.
struct Place {
    std::optional<std::string> Element;
    Vec2 Pixels{0, 0}, Share{0, 0};  // the point is their sum

    static Place Read(Words& words);
};

// Brings the mouse there in one frame. With `toPress`, it waits until the element can be pressed.
Step PointAt(Place place, bool toPress);
// Moves the mouse, or a finger that is down, there over several frames, as a drag needs it.
Step GlideTo(Place place, std::optional<int> finger = std::nullopt);
// Puts a finger down there, or glides there if it is down.
Step TouchAt(Place place, int finger);

}  // namespace engine::script
