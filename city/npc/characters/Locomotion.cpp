/*
 * Turns a wish to go and an aim into a velocity, a rotation and the blends for the animator, one
 * step at a time. Walk does the work and keeps its memory in AnimatorMovementComponent: the gait
 * reached, the shove still to fade, and the place and speed of the last step, from which it tells
 * how far the character really got. GaitShown and StrideRate read that state for the animation.
 * RestsFromTrying and AnotherWay use HeadwayComponent instead, to let someone who is stuck pause
 * and then try another direction.
 */
#include "city/npc/Locomotion.h"

#include "engine/base/Damping.h"

namespace city {

namespace {

constexpr float SlowestGait = 0.3f, StandingGait = 0.1f;        // blends, where 1 is a run
constexpr float GaitRate = 5, StopRate = 20, HeadwayRate = 10;  // per second
constexpr float WalkingSpeed = 1.8f, SpeedOfClips = 4;          // m/s
constexpr float BackwardShare = 0.7f, Haste = 1.2f;
constexpr float ShoveTime = 1, LeastShove = 0.05f;  // s; m/s
constexpr float BackwardFrom = 1.1f;                // right angles between the aim and the way

// From one direction on the ground to another, in right angles; positive against the clock, seen from above.
float AngleBetween(const Vec3& from, const Vec3& to) {
    // Heights are dropped first. A direction without length on the ground gives 0, and the clamp
    // keeps rounding from pushing acos out of its range.
    const float lengths = std::sqrt(LengthSquared(Flat(from)) * LengthSquared(Flat(to)));
    if (lengths < 1e-15f) return 0;
    const float angle = std::acos(std::clamp(Dot(Flat(from), Flat(to)) / lengths, -1.0f, 1.0f)) * RadiansToDegrees / 90;
    return from.x * to.z - from.z * to.x >= 0 ? angle : -angle;
}

float SpeedOf(float gait, float runningSpeed, bool backward, float speedFactor) {
    const float share = std::clamp(speedFactor * Haste, 0.0f, 1.0f) * (backward ? BackwardShare : 1);
    // With a running speed of 5 and a factor of 1, a full backward gait gives 5 * 0.7 = 3.5 m/s,
    // and half a gait lies midway between 1.8 and that, 2.65.
    return Lerp(WalkingSpeed, runningSpeed * std::clamp(share, SlowestGait, 1.0f), std::min(std::abs(gait), 1.0f));
}

bool IsZero(const Vec3& v) { return LengthSquared(v) < 1e-10f; }

}  // namespace

// Someone held up by an obstacle is shown nearly standing, though the gait itself stays up.
float GaitShown(const AnimatorMovementComponent& gait) { return gait.CurrentForwardLerp * gait.Headway; }

Vec3 ShotOf(const InputComponent& input) {
    // The caught direction counts only while there is still a wish to shoot.
    const bool hasCaught = input.CaughtDirection != Zero && input.ShootDirection != Zero;
    return hasCaught ? input.CaughtDirection : input.ShootDirection;
}

float StrideRate(const AnimatorMovementComponent& gait) {
    // For a running speed of 6 the clips play at 1.5 times their rate in a full run, and at 1.25
    // in half a gait.
    return Lerp(1, gait.RunningSpeed / SpeedOfClips, std::min(std::abs(GaitShown(gait)), 1.0f));
}

bool RestsFromTrying(HeadwayComponent& headway, const Vec3& place, bool wantsToGo, float seconds) {
    constexpr float Progress = 0.3f;               // metres: people step aside slowly
    constexpr float Patience = 0.8f, Rest = 1.2f;  // s
    constexpr int LongestRest = 3;                 // times that
    // Real progress forgets the earlier rests as well.
    if (Distance(Flat(place), Flat(headway.Place)) > Progress) headway = {.Place = place};
    const bool rests = headway.Seconds > Patience;
    // Once a rest has begun, its clock runs on even if nothing is wanted, or the rest would not
    // end.
    if (!rests && !wantsToGo) headway.Seconds = 0;
    else headway.Seconds += seconds;
    // Rests last 1.2 s, 2.4 s, then 3.6 s each time.
    if (headway.Seconds > Patience + Rest * static_cast<float>(std::min(headway.Rests + 1, LongestRest)))
        headway = {.Place = place, .Rests = headway.Rests + 1};
    return rests;
}

Vec3 AnotherWay(const HeadwayComponent& headway, const Vec3& way) {
    constexpr float Aside = 75;  // degrees
    if (headway.Rests == 0) return way;
    // The sides alternate: after the first rest 75 degrees one way, after the second the other.
    return AngleAxis(headway.Rests % 2 == 1 ? Aside : -Aside, Up) * way;
}

// The share of its last step that nothing has kept it from.
static float HeadwayOf(const AnimatorMovementComponent& gait, const Vec3& place, float seconds) {
    const float wanted = gait.WantedSpeed * seconds;
    return wanted > 0 ? std::min(Distance(Flat(place), Flat(gait.Place)) / wanted, 1.0f) : 1;
}

LocomotionStep Walk(const LocomotionRequest& request, AnimatorMovementComponent& gait) {
    // This must come before Place and WantedSpeed are overwritten below, for it compares the last
    // step's wish with the ground covered.
    const float headway = HeadwayOf(gait, request.Place, request.Seconds);
    gait.Headway = Lerp(gait.Headway, headway, std::clamp(HeadwayRate * request.Seconds, 0.0f, 1.0f));
    const Vec3 aim = Flat(request.Aim), way = Flat(request.Way);
    float side = AngleBetween(aim, way);
    const bool backward = std::abs(side) > BackwardFrom;
    // For one who walks backward the side is measured from the back: a way 1.5 right angles off
    // the aim becomes 0.5.
    if (backward) side = AngleBetween(-aim, way);

    LocomotionStep step;
    const Vec3 facing = !IsZero(aim) ? aim : !IsZero(way) ? way : Flat(request.Facing);
    if (!IsZero(facing)) step.Rotation = LookRotation(facing);

    float current = gait.CurrentForwardLerp, target = 0;
    if (!IsZero(way)) {
        const float strength = Length(way);
        target = backward ? std::clamp(-strength, -1.0f, -SlowestGait) : std::clamp(strength, SlowestGait, 1.0f);
        if (current * target < 0) current = -current;  // a turn on the spot is no stop
        // The gait before this step decides, so from a stand the first step only starts the blend
        // and the body moves later.
        if (std::abs(current) > StandingGait)
            step.Velocity = way * SpeedOf(current, gait.RunningSpeed, backward, request.SpeedFactor);
    }
    if (!IsZero(gait.Shove)) {
        step.Velocity += gait.Shove;
        gait.Shove *= 1 - DampedShare(ShoveTime, request.Seconds);
        // Damping alone would never quite reach zero.
        if (Length(gait.Shove) < LeastShove) gait.Shove = Zero;
    }
    const float rate = target == 0 ? StopRate : GaitRate;
    gait.CurrentForwardLerp = Lerp(current, target, std::clamp(rate * request.Seconds, 0.0f, 1.0f));
    gait.TargetForwardLerp = target;
    gait.CurrentSideLerp = std::clamp(side, -1.0f, 1.0f);
    gait.Place = request.Place;
    gait.WantedSpeed = Length(step.Velocity);
    return step;
}

}  // namespace city
