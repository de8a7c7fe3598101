/*
 * Bends and swings a two-bone limb so that its end comes to a goal. Reach first sets the hinge, so
 * that the limb is as long as the way to the goal, then turns the upper bone to point there, and
 * last restores or sets the turn of the end.
 */
#include "engine/animation/Reach.h"

#include <algorithm>

namespace engine {

namespace {

Quat ShortestArc(const Vec3& from, const Vec3& to) {
    const Vec3 a = Normalized(from), b = Normalized(to);
    const float w = 1 + Dot(a, b);
    // A w of 1 + cosine beside the cross product is the half-angle quaternion, once normalized.
    // For opposite directions the cross product vanishes, so an axis is chosen.
    return w < 1e-6f ? AngleAxis(180, Right) : Normalized(Quat(w, Cross(a, b)));
}

}  // namespace

float HingeAngle(Limb limb, float upperLength, float lowerLength, float distance) {
    constexpr float Sharpest = 155;
    // By the law of cosines. Two bones of 0.5 and a distance of 0.5 give (0.25 - 0.5) / 0.5 =
    // -0.5, which is 120 degrees; from a distance of 1 on the limb is straight.
    const float cosine =
        (distance * distance - upperLength * upperLength - lowerLength * lowerLength) / (2 * upperLength * lowerLength);
    const float degrees = cosine < 1 ? std::min(std::acos(std::max(cosine, -1.0f)) * RadiansToDegrees, Sharpest) : 0;
    return limb == Limb::LeftFoot || limb == Limb::RightFoot ? degrees : -degrees;
}

void Reach(Limb limb, SceneObject& end, const LimbGoal& goal) {
    SceneObject* lower = end.Parent();
    SceneObject* upper = lower ? lower->Parent() : nullptr;
    const std::optional<Vec3> wanted = goal.Target ? goal.Target->Position() : goal.Position;
    if (!upper || !wanted || !std::isfinite(LengthSquared(*wanted))) return;

    const float weight = std::min(goal.Weight, 1.0f);
    // Read before a bone moves, since the later steps need the limb as the clips left it.
    const Vec3 root = upper->Position(), middle = lower->Position(), tip = end.Position(), to = Lerp(tip, *wanted, weight);
    const Quat turn =
        goal.Target && goal.TurnsLikeTarget ? Slerp(end.Rotation(), goal.Target->Rotation(), weight) : end.Rotation();
    const Vec3 along = lower->LocalRotation() * Up;
    const float bent = std::atan2(along.z, along.y) * RadiansToDegrees;
    const float needed = HingeAngle(limb, Distance(root, middle), Distance(middle, tip), Distance(root, to));
    // Only the difference is turned, as the clips may have bent the joint already.
    lower->SetLocalRotation(AngleAxis(needed - bent, Right) * lower->LocalRotation());
    // First back onto the line on which the limb lay, so that the hinge does not swing round when it bends much.
    const Quat swing = ShortestArc(tip - root, to - root) * ShortestArc(end.Position() - root, tip - root);
    upper->SetRotation(swing * upper->Rotation());
    // Last, because both bones above have carried the end along.
    end.SetRotation(turn);
}

}  // namespace engine
