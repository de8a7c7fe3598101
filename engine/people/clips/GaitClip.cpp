#include "engine/animation/Keyframes.h"
#include "engine/people/PersonClips.h"
#include "engine/people/clips/Stance.h"
#include "engine/scene/Describe.h"

namespace engine {

ASSET(GaitClip) {
    field.Base<AnimationClip>();
    field("speed", &GaitClip::speed).Range(0.3, 8).Unit("m/s").Help("From 2.4 on it is a run");
    field("heading", &GaitClip::heading).Range(-180, 180).Unit("degrees").Help("90 is to the right, 180 backwards");
    field("cadence", &GaitClip::cadence).Range(0.8, 2).Help("Above 1 the steps are quicker and shorter");
    field("armSwing", &GaitClip::armSwing).Range(0, 2);
    field("bounce", &GaitClip::bounce).Range(0, 2);
    field("sway", &GaitClip::sway).Range(0, 3).Help("Of the hips");
    field("width", &GaitClip::width).Range(0.7, 2).Help("Between the feet");
    field("lean", &GaitClip::lean).Range(-15, 30).Unit("degrees");
}

namespace {

using namespace skeleton;

float Ease(float value, float from, float to) {
    return Hermite(0.0f, 0.0f, 1.0f, 0.0f, std::clamp((value - from) / (to - from), 0.0f, 1.0f));
}
float Sine(float turns) { return std::sin(2 * Pi * turns); }
float Cosine(float turns) { return std::cos(2 * Pi * turns); }

// Up and down, once for each step.
struct Wave {
    float Middle = 0, Amplitude = 0, Delay = 0;
    float At(float phase) const { return Middle + Amplitude * Cosine(2 * (phase - Delay)); }
};

// A phase counts strides: at 0 the left foot is in the middle of its time on the ground, at 0.5 the right one. Going backwards
// is going forwards with the time reversed, which sets the toes down first.
class Gait {
public:
    explicit Gait(const GaitClip& clip)
        : style_(clip),
          runs_(clip.speed >= 2.4f),
          isReversed_(std::abs(clip.heading) > 100),
          course_(isReversed_ ? clip.heading - std::copysign(180.0f, clip.heading) : clip.heading),
          sideways_(std::abs(course_) / 90) {
        const float usual =
            runs_ ? 0.86f - 0.04f * clip.speed : 1.02f * std::pow(1.4f / clip.speed, clip.speed > 1.4f ? 0.66f : 0.5f);
        seconds_ = usual / clip.cadence * (isReversed_ ? 0.84f : 1 - 0.16f * sideways_);
        stride_ = clip.speed * seconds_;
        duty_ = runs_ ? (0.56f + 0.06f * clip.speed) / (clip.speed * usual) : 0.66f - 0.05f * clip.speed;
        if (runs_ && !isReversed_) duty_ *= 1 - 0.18f * sideways_;  // or the long reach would pull the hips into a crouch
        hips_ = RiseOfHips();
    }

    float Seconds() const { return seconds_; }
    float Footfall(BodySide side) const { return seconds_ * (side == BodySide::Left ? 1 - duty_ / 2 : 0.5f - duty_ / 2); }

    Stance At(float time) const {
        const float phase = time / seconds_ * (isReversed_ ? -1 : 1);
        Stance stance = Trunk(phase, hips_.At(phase));
        for (const BodySide side : BothSides) {
            stance.LegOn(side) = Leg(side, phase);
            stance.ArmOn(side) = Arm(stance, side, phase);
        }
        return stance;
    }

private:
    static float OwnPhase(BodySide side, float phase) { return side == BodySide::Left ? phase : phase + 0.5f; }
    // From 0 where the foot lands; it leaves the ground at `duty_`.
    float SinceFootfall(BodySide side, float phase) const {
        const float since = OwnPhase(side, phase) + duty_ / 2;
        return since - std::floor(since);
    }
    Quat Course() const { return AngleAxis(course_, Up); }
    float PelvisYaw() const { return course_ * 0.58f; }
    // Going sideways, one hip joint is ahead of the other along the course, and its foot steps as far ahead.
    float LeadOf(BodySide side) const {
        return (AngleAxis(PelvisYaw() - course_, Up) * OffsetOf(OnSide(side, Bone::RightThigh))).z;
    }
    float FootYaw(BodySide side) const { return course_ * 0.72f + SignOf(side) * (runs_ ? 3.0f : 6.0f); }

    // The hip of the forward leg leads, the shoulders turn against it, and the head stays level.
    Stance Trunk(float phase, float height) const {
        const float lean =
            style_.lean + (runs_ ? 4 + 1.9f * style_.speed : 1.6f * style_.speed) * (isReversed_ ? 0.2f : 1 - 0.5f * sideways_);
        const float twist = -Sine(phase) * (runs_ ? 7 : 4 * style_.speed), list = Cosine(phase - 0.08f) * style_.sway;
        Stance stance;
        stance.Hips = Up * height + Course() * Right * (-list * (runs_ ? 0.008f : 0.018f));
        stance.Pelvis = {lean * 0.7f, PelvisYaw() + twist, -3 * list};
        stance.Chest = {lean + (runs_ ? 1.5f : 0.6f) * Cosine(2 * phase - 0.1f),
                        course_ * 0.25f - twist * (runs_ ? 1.4f : 0.8f), 0.8f * list};
        stance.Head = {lean * 0.2f, 0, 0};
        return stance;
    }

    // The highest that the hips can be above a planted foot, at even steps through its time on the ground.
    std::vector<Vec2> Ceiling() const {
        constexpr int Steps = 100;
        const float reach = (Thigh + Shin) * (runs_ ? 0.992f : 0.997f);
        std::vector<Vec2> ceiling;  // phase, height
        for (const BodySide side : BothSides) {
            for (int step = 0; step <= Steps; ++step) {
                const float share = static_cast<float>(step) / Steps, phase = OwnPhase(side, duty_ * (share - 0.5f));
                const Vec3 way = Trunk(phase, 0).HipJoint(side) - Planted(side, share).Ankle;
                ceiling.emplace_back(phase, std::sqrt(std::max(reach * reach - LengthSquared(Flat(way)), 0.1f)) - way.y);
            }
        }
        return ceiling;
    }

    // A runner sinks into the standing leg. A walker vaults over it, on the wave that keeps the knees straightest.
    Wave RiseOfHips() const {
        const std::vector<Vec2> ceiling = Ceiling();
        const auto fitted = [&](float amplitude, float delay) {
            const Wave wave{0, amplitude, delay};
            float middle = HipsHeight;
            for (const Vec2 limit : ceiling) middle = std::min(middle, limit.y - wave.At(limit.x));
            return Wave{middle, amplitude, delay};
        };
        if (runs_) return fitted(-0.032f * style_.bounce, -0.02f);
        Wave best = fitted(0, 0);
        for (float amplitude = 0.004f; amplitude < 0.03f; amplitude += 0.003f) {
            for (float delay = -0.05f; delay < 0.08f; delay += 0.01f)
                best = std::ranges::max(best, fitted(amplitude, delay), {}, &Wave::Middle);
        }
        return fitted(best.Amplitude * style_.bounce, best.Delay);
    }

    // While `share` goes from 0 to 1 the ground carries the foot back. It lands on the heel, rolls flat, and pushes off over
    // the ball; whichever of the two it turns about stays where it is.
    Stance::Leg Planted(BodySide side, float share) const {
        const float landing = runs_ ? 7 : 10 + 5 * std::min(style_.speed, 1.8f),
                    leaving = runs_ ? 56 : 28 + 16 * std::min(style_.speed, 1.8f);
        const float flatUntil = runs_ ? 0.25f : 0.45f;
        const float rising = std::max(share - flatUntil, 0.0f) / (1 - flatUntil);
        const float pitch = leaving * rising * rising - landing * (1 - Ease(share, -0.03f, runs_ ? 0.2f : 0.25f));
        const float lane = SignOf(side) * style_.width * ((runs_ ? 0.062f : 0.072f) + 0.03f * sideways_);
        const Vec3 flat = Course() * Vec3(lane, 0, stride_ * duty_ * ((runs_ ? 0.35f : 0.405f) - share) - 0.02f + LeadOf(side));
        const Vec3 pivot = Forward * (pitch < 0 ? Heel : Ball), turn(pitch, FootYaw(side), 0);
        return {flat + AngleAxis(turn.y, Up) * pivot + FromEuler(turn) * (Up * AnkleHeight - pivot), turn,
                std::max(pitch, 0.0f)};
    }

    // The foot leaves and lands at about the speed of the ground. A runner's heel kicks up behind.
    Stance::Leg Swinging(BodySide side, float share) const {
        constexpr float Instant = 0.01f;
        const Stance::Leg from = Planted(side, 1), to = Planted(side, 0);
        const float perSwing = (1 - duty_) / duty_ / Instant;
        const Vec3 leaving = (from.Ankle - Planted(side, 1 - Instant).Ankle) * perSwing * (runs_ ? 0.6f : 1);
        const Vec3 landing = Flat(Planted(side, Instant).Ankle - to.Ankle) * perSwing * (runs_ ? 0.4f : 0.7f);
        const float kick = runs_ ? 0.052f * style_.speed * (isReversed_ ? 0.4f : 1 - 0.5f * sideways_) : 0;
        const float arc = std::sin(Pi * share);

        Stance::Leg leg{Hermite(from.Ankle, leaving * Vec3(1, 0.6f, 1), to.Ankle, landing, share), to.Foot,
                        from.Toes * (1 - Ease(share, 0, 0.3f))};
        leg.Ankle.y += kick * std::sin(Pi * (share + 0.3f * share * (1 - share)));
        leg.Foot.x = Hermite(from.Foot.x, runs_ ? 240.0f : 90.0f, to.Foot.x, runs_ ? -30.0f : 10.0f, share);
        leg.Ankle.y = std::max(leg.Ankle.y, DepthOfSole(leg) + 0.022f * arc);
        return leg;
    }

    // From the ankle down to the lowest point.
    static float DepthOfSole(const Stance::Leg& leg) {
        const Quat foot = AngleAxis(leg.Foot.x, Right);
        const Vec3 heel = foot * Vec3(0, -AnkleHeight, Heel), ball = foot * Vec3(0, -AnkleHeight, Ball);
        const Vec3 tip = ball + AngleAxis(leg.Foot.x - leg.Toes, Right) * Forward * (ToeTip - Ball);
        return -std::min({heel.y, ball.y, tip.y});
    }

    Stance::Leg Leg(BodySide side, float phase) const {
        const float since = SinceFootfall(side, phase);
        return since < duty_ ? Planted(side, since / duty_) : Swinging(side, (since - duty_) / (1 - duty_));
    }

    // An arm is forward while the leg of its side is back, and the forearm follows a little late.
    Stance::Arm Arm(const Stance& stance, BodySide side, float phase) const {
        const float own = OwnPhase(side, phase), vigour = style_.armSwing * (isReversed_ ? 0.6f : 1 - 0.5f * sideways_);
        const float forward = Sine(own - (runs_ ? 0.02f : 0)) * vigour, following = Sine(own - 0.06f) * vigour;
        if (runs_) return SwungArm(stance, side, -14 + (16 + 5 * style_.speed) * forward, 13, 86 + 16 * following);
        return SwungArm(stance, side, -5 + 11 * style_.speed * forward, 8.5f, 12 + 7.5f * style_.speed * (1 + following));
    }

    const GaitClip& style_;
    const bool runs_, isReversed_;
    const float course_;    // degrees, within a quarter turn of forward
    const float sideways_;  // from 0 to 1
    float seconds_, stride_;
    float duty_;  // the share of a stride that a foot is on the ground
    Wave hips_;
};

}  // namespace

Motion GaitClip::Make() const {
    const Gait gait(*this);
    Motion motion{.Seconds = gait.Seconds(), .Loops = true, .Travel = AngleAxis(heading, Up) * Forward * speed};
    Record(motion, [&](float time) { return gait.At(time); });
    for (const BodySide side : BothSides) motion.Events.push_back({"OnFootstep", gait.Footfall(side)});
    return motion;
}

}  // namespace engine
