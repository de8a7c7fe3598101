/*
 * Moves values over time on behalf of an owner. StartTween puts a shared State into the peer's
 * list and applies the first share at once; AdvanceTweens then takes the listed tweens further at
 * the beginning of a frame and clears out the ended ones. To end a tween is just to clear
 * State::Owner, and entries are erased in a single place after the walk, so callbacks may start
 * and stop tweens while the list is walked. The functions for positions, turns, punches and shakes
 * build an `apply` and hand it to StartTween.
 */
#include "engine/scene/Tween.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Guarded.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/scene/Stage.h"

#define GLM_ENABLE_EXPERIMENTAL
#include <glm/gtx/easing.hpp>

namespace engine {

struct Tween::State {
    Ref<const Object> Owner;  // none once it has ended
    const Object* Host;       // the scene object of an owner that is a component
    TweenTiming Timing;
    std::function<void(float)> Apply;
    double Elapsed = 0;
};

namespace {

PerPeer<std::vector<std::shared_ptr<Tween::State>>> tweens;

float Eased(Ease ease, float t) {
    // Both ends are exact whatever the curve gives there. In between, OutElastic also passes 1.
    if (t <= 0 || t >= 1) return std::clamp(t, 0.0f, 1.0f);
    switch (ease) {
        case Ease::OutQuad:
            return glm::quadraticEaseOut(t);
        case Ease::InOutQuad:
            return glm::quadraticEaseInOut(t);
        case Ease::OutCirc:
            return glm::circularEaseOut(t);
        case Ease::OutElastic:
            return glm::elasticEaseOut(t);
        case Ease::Linear:
            break;
    }
    return t;
}

void Advance(Tween::State& tween, float seconds) {
    constexpr double Grace = 1e-6;  // a sum of frames may fall short of its length by rounding
    const TweenTiming& timing = tween.Timing;
    tween.Elapsed += seconds;
    const double loops = tween.Elapsed / timing.Seconds;
    // With Seconds of 0 the division gave no usable number, so the length is asked first, and then
    // even Forever ends.
    const bool ends = !(timing.Seconds > 0) || (timing.Loops != TweenTiming::Forever && loops + Grace >= timing.Loops);
    // In a tween of 2 seconds, 3 seconds in, `loops` is 1.5 and the second round stands at 0.5. On
    // a whole number before the last it falls back to 0.
    const float share = ends ? 1 : Eased(timing.Easing, static_cast<float>(loops - std::floor(loops)));
    if (!RunGuarded("A tween", [&] { tween.Apply(share); })) tween.Owner = nullptr;
    // `apply` may have stopped the tween, and then nothing completes. Owner is cleared before
    // OnComplete runs, which therefore finds Running() false.
    if (!ends || !std::exchange(tween.Owner, nullptr)) return;
    if (timing.OnComplete) RunGuarded("The end of a tween", timing.OnComplete);
}

void AdvanceTweens() {
    const FrameTime& now = Stage::Current().Time.Now();
    // Those that are started meanwhile have their first turn in the next frame.
    for (size_t i = 0, count = tweens->size(); i < count; ++i) {
        // A reference to the State, not to its place in the list: a callback that starts a tween
        // may move the vector, but not what its pointers hold.
        Tween::State& tween = *(*tweens)[i];
        const float seconds = tween.Timing.RealTime ? now.UnscaledDelta : now.Delta;
        if (tween.Owner && seconds > 0) Advance(tween, seconds);
    }
    std::erase_if(*tweens, [](const auto& tween) { return !tween->Owner; });
}
AT_FRAME_POINT(Begin, -20, AdvanceTweens);

// The offsets at which the swings turn, from rest to rest. `peak` gives each one before it has died down.
template <typename Peak>
std::vector<Vec3> Swings(const Swinging& swinging, float seconds, Peak peak) {
    // 10 swings a second for 0.5 seconds give a count of 5: rest, four peaks times 1, 0.8, 0.6 and
    // 0.4, and rest again. The lower limit of 2 leaves one peak.
    const int count = static_cast<int>(std::min(std::max(2.0f, static_cast<float>(swinging.Vibrato) * seconds), 1000.0f));
    std::vector<Vec3> points{Zero};
    for (int i = 0; i < count - 1; ++i) points.push_back(peak(i) * (1 - static_cast<float>(i) / static_cast<float>(count)));
    points.push_back(Zero);
    return points;
}

Tween TweenThrough(SceneObject& object, std::vector<Vec3> points, TweenTiming timing, std::function<void(Vec3)> apply) {
    const Ease ease = std::exchange(timing.Easing, Ease::Linear);
    return StartTween(object, std::move(timing), [=](float t) {
        const float along = t * static_cast<float>(points.size() - 1);
        // With 6 points, t = 0.5 is 2.5 legs along, so the third leg is half over before its
        // easing. At t = 1 the limit keeps the last leg, with its share at 1.
        const size_t leg = std::min(static_cast<size_t>(along), points.size() - 2);
        apply(Lerp(points[leg], points[leg + 1], Eased(ease, along - static_cast<float>(leg))));
    });
}

}  // namespace

bool Tween::Running() const {
    const auto state = state_.lock();
    return state && state->Owner;
}

void Tween::Stop() {
    if (const auto state = state_.lock()) state->Owner = nullptr;
}

Tween StartTween(const Object& owner, TweenTiming timing, std::function<void(float)> apply) {
    const auto* component = dynamic_cast<const Component*>(&owner);
    const auto state = std::make_shared<Tween::State>(
        Tween::State{owner, component ? &component->Owner() : nullptr, std::move(timing), std::move(apply)});
    if (!state->Owner) return {};
    // Listed before the first `apply`, so that a StopTweens in there finds it. A tween without
    // length is never listed.
    if (state->Timing.Seconds > 0) tweens->push_back(state);
    Advance(*state, 0);
    return Tween(state);
}

Color Lerp(const Color& a, const Color& b, float t) {
    return {Lerp(a.R, b.R, t), Lerp(a.G, b.G, t), Lerp(a.B, b.B, t), Lerp(a.A, b.A, t)};
}

Tween CallLater(const Object& owner, float seconds, std::function<void()> call) {
    return StartTween(owner, {.Seconds = seconds, .OnComplete = std::move(call)}, [](float) {});
}

Tween CallLaterInRealTime(const Object& owner, float seconds, std::function<void()> call) {
    return StartTween(owner, {.Seconds = seconds, .RealTime = true, .OnComplete = std::move(call)}, [](float) {});
}

void StopTweens(const Object& owner) {
    for (const auto& tween : *tweens) {
        // Host catches the tweens of the object's components. They are just marked, since a
        // callback inside AdvanceTweens may call this.
        if (tween->Owner == &owner || tween->Host == &owner) tween->Owner = nullptr;
    }
}

Tween TweenLocalPosition(SceneObject& object, const Vec3& to, TweenTiming timing) {
    return StartTween(object, object.LocalPosition(), to, std::move(timing), [&](Vec3 now) { object.SetLocalPosition(now); });
}

Tween TweenLocalRotation(SceneObject& object, const Quat& to, TweenTiming timing) {
    return StartTween(object, object.LocalRotation(), to, std::move(timing), [&](Quat now) { object.SetLocalRotation(now); });
}

Tween TweenLocalScale(SceneObject& object, const Vec3& to, TweenTiming timing) {
    return StartTween(object, object.LocalScale(), to, std::move(timing), [&](Vec3 now) { object.SetLocalScale(now); });
}

Tween TweenTurn(SceneObject& object, const Vec3& degrees, TweenTiming timing) {
    // The angles grow instead of a Slerp between rotations, which would find no way to go for 360
    // degrees.
    return StartTween(object, Zero, degrees, std::move(timing),
                      [&object, from = object.LocalRotation()](Vec3 now) { object.SetLocalRotation(from * FromEuler(now)); });
}

Tween TweenJump(SceneObject& object, const Vec3& to, float height, TweenTiming timing) {
    timing.Easing = Ease::Linear;  // what is thrown flies a parabola in even time
    return StartTween(object, std::move(timing), [=, &object, from = object.Position()](float t) {
        // The height term is 0 at both ends and the full `height` at t = 0.5, where 4 * 0.5 * 0.5
        // = 1.
        object.SetPosition(t == 1 ? to : Lerp(from, to, t) + Up * (4 * height * t * (1 - t)));
    });
}

Tween PunchScale(SceneObject& object, const Vec3& punch, const Swinging& swinging, TweenTiming timing) {
    // With Elasticity 0.5 the peaks are 1, -0.5, 1, -0.5 times the punch, before they die down.
    const float back = -std::clamp(swinging.Elasticity, 0.0f, 1.0f);
    std::vector<Vec3> points = Swings(swinging, timing.Seconds, [&](int swing) { return swing % 2 ? punch * back : punch; });
    return TweenThrough(object, std::move(points), std::move(timing),
                        [&object, rest = object.LocalScale()](Vec3 offset) { object.SetLocalScale(rest + offset); });
}

Tween ShakeRotation(SceneObject& object, float degrees, const Swinging& swinging, TweenTiming timing) {
    RandomGenerator& random = SharedRandom();
    const auto stray = [&] { return random.NextFloat(-swinging.Randomness, swinging.Randomness); };
    float direction = random.NextFloat(0, 360);
    std::vector<Vec3> points = Swings(swinging, timing.Seconds, [&](int) {
        // A swing goes roughly opposite to the one before: with Randomness 0 from 40 to 220 to
        // 400, which is 40 again.
        direction += 180 + stray();
        return AngleAxis(stray(), Up) * AngleAxis(direction, Forward) * Right * degrees;
    });
    return TweenThrough(object, std::move(points), std::move(timing), [&object, rest = object.LocalRotation()](Vec3 turn) {
        object.SetLocalRotation(rest * FromEuler(turn));
    });
}

}  // namespace engine
