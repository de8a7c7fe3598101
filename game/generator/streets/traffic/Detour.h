#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <algorithm>
#include <vector>

namespace game {

// How a car drives round something that stands in its way, from where it stands until it is on its lane again. All of it is
// known before the car sets out, so that nobody meets it on the way.
struct Detour {
    static constexpr float Part = 0.25f;  // metres from pose to pose

    struct Pose {
        Vec3 BackAxle, Way;        // the place of the one, and where the car looks
        float Gained = 0;          // metres of its lane since the start
        bool IsBackwards = false;  // the car reverses to get there
        float Gap = 0;             // metres to the nearest thing, as far as ObstacleMap looks
        float OverKerb = 0;        // metres by which a corner stands beyond it
    };

    std::vector<Pose> Poses;
    size_t Taken = 0;  // so many need a place that is not on its lane
    float Driven = 0;  // metres

    bool IsOver() const { return Driven >= Length(); }
    float Length() const { return Part * static_cast<float>(Poses.size() - 1); }
    const Pose& Next() const { return Poses[std::min(static_cast<size_t>(Driven / Part) + 1, Poses.size() - 1)]; }
    float UntilOtherGear() const;  // metres; Endless if it needs none
    Pose After(float distance) const;
};

}  // namespace game
