#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <vector>

namespace game {

// How a car drives round something that stands in its way, from where it stands until it is on its lane again. All of it is
// known before the car sets out, so that nobody meets it on the way.
struct Detour {
    static constexpr float Part = 0.25f;  // metres from pose to pose

    struct Pose {
        Vec3 BackAxle, Way;  // the place of the one, and where the car looks
        float Gained;        // metres of its lane since the start
    };

    std::vector<Pose> Poses;
    size_t Taken = 0;   // so many need a place that is not on its lane
    int Reversing = 0;  // so many poses lead backwards first
    float Driven = 0;   // metres

    bool IsOver() const { return Driven >= Length(); }
    bool Reverses() const { return Driven < Part * static_cast<float>(Reversing); }
    float Length() const { return Part * static_cast<float>(Poses.size() - 1); }
    Pose After(float distance) const;
};

}  // namespace game
