#pragma once

#include "engine/scene/SceneObject.h"

// What becomes of people who fall limp, in the city and among players.
namespace engine {

class Person;

// How fast the feet and the head of somebody go as he falls. All between them goes along. Whoever gets none sinks to whichever
// side he leans, so he would lie differently on each screen.
struct Throw {
    Vec3 Feet{0, 0, 0}, Head{0, 0, 0};  // m/s

    // Cars pass through people, so this is what takes them along: feet first, and over the bonnet. They get the speed of the
    // car and no more, and that of a very fast one only in part.
    static Throw ByCar(const Vec3& velocity);
    // Whoever jumps out of a car rolls on beside it.
    static Throw OutOfCar(const Vec3& velocity);
    // The others take the way that the shot or the blast goes.
    static Throw ByShot(const Vec3& way);
    static Throw ByBlast(const Vec3& way);

    friend bool operator==(const Throw&, const Throw&) = default;
};
void ThrowLimp(const SceneObject& person, const Throw& how);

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

// For somebody limp who is about to get up elsewhere: his body stays behind in that scene, on this peer alone, and goes as a
// LyingBody does.
void LeaveBody(const Person& person, Scene& scene);

}  // namespace engine
