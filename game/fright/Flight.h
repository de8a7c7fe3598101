#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

// What somebody who takes fright runs from, and where to.
class Flight {
public:
    bool Notice(const Vec3& danger, float reach);  // true when it is news
    void Forget() { dangers_.clear(); }
    // As far from all of it as one gets in some seconds, or where he is.
    Vec3 FindWayOut(const SceneObject& who) const;

private:
    struct Danger {
        Vec3 Place;
        float Reach;  // metres in which it frightens
    };
    float ClearanceOf(const Vec3& from, const Vec3& to) const;  // metres from the way to the nearest danger

    std::vector<Danger> dangers_;  // the latest one is the last
};

}  // namespace game
