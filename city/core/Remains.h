#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <optional>

// What a fight leaves behind goes when nobody looks, and not before one's eyes.
namespace city {

// How far away the camera sees that ball. None: it has it not in its picture, or too far away to make it out.
std::optional<float> DistanceIfLookedAt(const Vec3& place, float radius);

// Somebody who lies there dead, until this is destroyed. Of too many, the oldest and farthest have to go first.
class LyingBody {
public:
    static constexpr size_t Most = 100;

    explicit LyingBody(const SceneObject& body);
    ~LyingBody();
    LyingBody(const LyingBody&) = delete;
    LyingBody& operator=(const LyingBody&) = delete;

    bool MayGo();  // whether nobody has looked for a while. Ask it in each frame

private:
    Vec3 Place() const;

    Ref<const SceneObject> limb_;  // the object itself stays where it fell
    double since_ = 0, lastSeen_ = 0, nextLook_ = 0;
    bool isOneTooMany_ = false;
};

}  // namespace city
