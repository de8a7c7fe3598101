#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

namespace engine {
class SceneObject;
}

namespace game {

// Something presses on a car of the traffic.
struct Shove {
    Vec3 Point, Way;  // where and whereto
    float Seconds;
    float Speed = 0;  // m/s of something that runs into it; 0 if it only presses
};

// A car of the traffic rolls or slides before whatever shoves it. The result is the velocity of that point, which is zero for
// other objects, and where it can't go further.
Vec3 ShoveTraffic(const SceneObject& car, const Shove& shove);

}  // namespace game
