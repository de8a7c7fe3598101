#pragma once

#include "engine/scene/SceneObject.h"

// What becomes of people who fall limp, in the city and among players.
namespace engine {

class Person;

// Cars pass through people, so this is what takes along whoever they run over: feet first, and over the bonnet. It gives him
// the speed of the car and no more, and that of a very fast one only in part.
void ThrowByCar(const SceneObject& person, const Vec3& carVelocity);

// The dead go when nobody looks, and not before one's eyes. This is one of them, until it is destroyed. Of too many, the oldest
// and farthest have to go first.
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

// For somebody limp who is about to get up elsewhere: his body stays behind, on this peer alone, and goes as a LyingBody does.
void LeaveBody(const Person& person);

}  // namespace engine
