#pragma once

#include "engine/base/Maths.h"

#include <functional>
#include <memory>

namespace engine {

class Object;
class SceneObject;

enum class Ease : uint8_t { Linear, OutQuad, InOutQuad, OutCirc, OutElastic };

struct TweenTiming {
    static constexpr int Forever = -1;

    float Seconds = 0;  // with 0 the tween ends inside the call that starts it
    Ease Easing = Ease::OutQuad;
    int Loops = 1;          // each begins at the start again
    bool RealTime = false;  // goes on while the game is paused
    std::function<void()> OnComplete;
};

// Keeps hold of a started tween.
class Tween {
public:
    struct State;
    Tween() = default;
    explicit Tween(std::weak_ptr<State> state) : state_(std::move(state)) {}
    bool Running() const;
    void Stop();  // where it is, without completing

private:
    std::weak_ptr<State> state_;
};

// Changes something over time. `apply` gets the eased share of the way: 0 inside this call, then more at the beginning of
// each frame, and exactly 1 at the end. A tween ends with its owner, but goes on while that is inactive.
//
//     StartTween(*this, image->fill, 1.0f, {.Seconds = 0.3f}, [this](float fill) { image->fill = fill; });
Tween StartTween(const Object& owner, TweenTiming timing, std::function<void(float)> apply);

Color Lerp(const Color& a, const Color& b, float t);

// Numbers, vectors, colours and rotations, which take the shorter way.
template <typename T, typename Apply>
Tween StartTween(const Object& owner, T from, T to, TweenTiming timing, Apply apply) {
    return StartTween(owner, std::move(timing), [=](float t) mutable {
        if (t == 1) apply(to);
        else if constexpr (std::is_same_v<T, Quat>) apply(Slerp(from, to, t));
        else if constexpr (std::is_same_v<T, Color>) apply(Lerp(from, to, t));
        else apply(static_cast<T>(from + (to - from) * t));
    });
}

Tween CallLater(const Object& owner, float seconds, std::function<void()> call);
Tween CallLaterInRealTime(const Object& owner, float seconds, std::function<void()> call);
// Without completing them. For a scene object, those of its components too.
void StopTweens(const Object& owner);

// These begin where the object is, and the object owns them.
Tween TweenLocalPosition(SceneObject& object, const Vec3& to, TweenTiming timing);
Tween TweenLocalRotation(SceneObject& object, const Quat& to, TweenTiming timing);
Tween TweenLocalScale(SceneObject& object, const Vec3& to, TweenTiming timing);
Tween TweenTurn(SceneObject& object, const Vec3& degrees, TweenTiming timing);           // about its own axes; also whole turns
Tween TweenJump(SceneObject& object, const Vec3& to, float height, TweenTiming timing);  // one arc, to a point of the world

// Swings die away and end where they began. The easing shapes each single swing.
struct Swinging {
    int Vibrato = 10;       // swings a second
    float Elasticity = 1;   // of a punch: how far it swings to the other side, from 0 to 1
    float Randomness = 90;  // of a shake: degrees by which a swing may miss the opposite direction
};
Tween PunchScale(SceneObject& object, const Vec3& punch, const Swinging& swinging, TweenTiming timing);
Tween ShakeRotation(SceneObject& object, float degrees, const Swinging& swinging, TweenTiming timing);

}  // namespace engine
