#pragma once

#include "engine/people/Throw.h"
#include "engine/scene/SceneObject.h"

// What becomes of people who fall limp, in the city and among players.
namespace engine {

class Person;

void ThrowLimp(const SceneObject& person, const Throw& how);

// The dead go when nobody has looked for a while, and those farther off after two minutes. This is one of them, until it is
// destroyed. Of too many, the oldest and farthest have to go first.
class LyingBody {
public:
    static constexpr size_t Most = 100;

    explicit LyingBody(const SceneObject& body);
    ~LyingBody();
    LyingBody(const LyingBody&) = delete;
    LyingBody& operator=(const LyingBody&) = delete;

    bool MayGo();  // ask it in each frame

private:
    Vec3 Place() const;

    Ref<const SceneObject> limb_;  // the object itself stays where it fell
    double since_ = 0, lastSeen_ = 0, nextLook_ = 0;
    bool isOneTooMany_ = false;
};

// For somebody limp who is about to get up elsewhere: his body stays behind in that scene, on this peer alone, and goes as a
// LyingBody does.
void LeaveBody(const Person& person, Scene& scene);

}  // namespace engine
