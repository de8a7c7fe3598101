/*
 * Makes a motion from a few key poses in which any part may be left unsaid. Each key is first
 * filled up from the keys it is like, then made into a whole stance, whose vectors each go onto an
 * eased path of their own. Make reads the paths back at a given time, some of them a little late,
 * adds breathing and the bend of the toes, and lets Record solve the stances into turns of bones.
 * The paths are known by index alone, so writing and reading must use the same order.
 */
#include "engine/animation/Keyframes.h"
#include "engine/base/Log.h"
#include "engine/people/PersonClips.h"
#include "engine/people/clips/Stance.h"
#include "engine/scene/Describe.h"

namespace engine {

namespace {

using KeyPart = std::optional<Vec3> KeyPose::*;
struct PartOfKey {
    std::string_view Name;
    KeyPart Member;
    std::string_view Unit;
};
constexpr PartOfKey PartsOfKey[] = {
    {"hips", &KeyPose::Hips, "m"},
    {"pelvis", &KeyPose::Pelvis, "degrees"},
    {"chest", &KeyPose::Chest, "degrees"},
    {"head", &KeyPose::Head, "degrees"},
    {"leftHand", &KeyPose::LeftHand, "m"},
    {"leftElbow", &KeyPose::LeftElbow, ""},
    {"leftAim", &KeyPose::LeftAim, "degrees"},
    {"rightHand", &KeyPose::RightHand, "m"},
    {"rightElbow", &KeyPose::RightElbow, ""},
    {"rightAim", &KeyPose::RightAim, "degrees"},
    {"leftFoot", &KeyPose::LeftFoot, "m"},
    {"leftFootTurn", &KeyPose::LeftFootTurn, "degrees"},
    {"rightFoot", &KeyPose::RightFoot, "m"},
    {"rightFootTurn", &KeyPose::RightFootTurn, "degrees"},
};

}  // namespace

RECORD(KeyPose) {
    field("time", &KeyPose::Time).Range(0, 600).Unit("s");
    field("like", &KeyPose::Like).Help("What is not said is as in the first key of this clip");
    for (const PartOfKey& part : PartsOfKey) field(part.Name, part.Member).Range(-720, 720).Unit(part.Unit);
    field("line", &KeyPose::Line).Hidden();
}

ASSET(PoseClip) {
    field.Base<AnimationClip>();
    field("seconds", &PoseClip::seconds).Range(0.01, 600).Unit("s");
    field("loop", &PoseClip::loop);
    field("like", &PoseClip::like).Help("For all keys that name none");
    field("late", &PoseClip::late).Range(0, 0.3).Unit("s").Help("Hands and head follow the rest by this");
    field("breaths", &PoseClip::breaths).Range(0, 600).Help("In one pass");
    field("grounded", &PoseClip::grounded).Help("Off: no dark spot lies below the person meanwhile");
    field("keys", &PoseClip::keys);
}

namespace {

// The key with all that it takes from the keys that it is like.
KeyPose Completed(KeyPose key, const PoseClip& clip) {
    constexpr int LongestChain = 16;  // clips may be like each other
    const PoseClip* like = key.Like ? key.Like.Get() : clip.like.Get();
    // Goes from clip to clip, taking just the first key of each. A part once set is not
    // overwritten, so the nearest clip that names it wins. A clip without keys gives nothing, but
    // the one it is like is still followed.
    for (int count = 0; like && count < LongestChain; ++count) {
        const KeyPose first = like->keys.empty() ? KeyPose() : like->keys.front();
        for (const PartOfKey& part : PartsOfKey) {
            if (!(key.*part.Member)) key.*part.Member = first.*part.Member;
        }
        like = first.Like ? first.Like.Get() : like->like.Get();
    }
    return key;
}

// The turn on the forearm that lets a hand aim so. Its angles lie around 0, where they can be mixed.
Vec3 HandThatAims(Stance stance, BodySide side, const Vec3& aim) {
    // Solve puts part of the hand's turn into the forearm, so the hand has to be zero for the bare
    // forearm to come out. `stance` is a copy, and the caller's stays as it was.
    stance.ArmOn(side).Hand = Zero;
    const BodyPose pose = Solve(stance);
    const Quat forearm =
        FromEuler(stance.Chest) * pose.Turns[OnSide(side, Bone::RightUpperArm)] * pose.Turns[OnSide(side, Bone::RightForearm)];
    // Solves forearm * hand * AimInHand = aim for the hand. An angle of 350 then becomes -10, so
    // that mixing takes the short way.
    const Vec3 angles = ToEuler(Conjugate(forearm) * FromEuler(aim) * Conjugate(AimInHand()));
    return angles - 360.0f * glm::round(angles / 360.0f);
}

Stance StanceOf(const KeyPose& key) {
    Stance stance;
    stance.Hips = key.Hips.value_or(stance.Hips);
    stance.Pelvis = key.Pelvis.value_or(Zero);
    stance.Chest = key.Chest.value_or(Zero);
    stance.Head = key.Head.value_or(Zero);
    for (const BodySide side : BothSides) {
        const auto own = [&](KeyPart left, KeyPart right) { return key.*(side == BodySide::Left ? left : right); };
        const Stance::Leg standing = StandingLeg(side);
        stance.LegOn(side) = {own(&KeyPose::LeftFoot, &KeyPose::RightFoot).value_or(standing.Ankle),
                              own(&KeyPose::LeftFootTurn, &KeyPose::RightFootTurn).value_or(standing.Foot)};
        // The hanging arm is placed from the shoulder, so hips, pelvis and chest must be set
        // before. A key that names a hand replaces the whole arm, with the elbow pointing out,
        // down and back.
        Stance::Arm& arm = stance.ArmOn(side) = HangingArm(stance, side);
        if (const auto wrist = own(&KeyPose::LeftHand, &KeyPose::RightHand))
            arm = {*wrist, {0.22f * SignOf(side), -0.6f, -0.7f}, Zero};
        arm.Elbow = own(&KeyPose::LeftElbow, &KeyPose::RightElbow).value_or(arm.Elbow);
    }
    // Aims come last, because HandThatAims solves the arm and needs its final wrist and elbow.
    if (key.LeftAim) stance.ArmOn(BodySide::Left).Hand = HandThatAims(stance, BodySide::Left, *key.LeftAim);
    if (key.RightAim) stance.ArmOn(BodySide::Right).Hand = HandThatAims(stance, BodySide::Right, *key.RightAim);
    return stance;
}

// All that is eased from key to key. Those from `FirstLate` on follow the others.
constexpr size_t FirstLate = 7;
// The pointers lead into the caller's stance and hold only as long as it lives. The head is at
// index 7, which is FirstLate: a value put in before it has to raise that number.
auto ValuesOf(Stance& stance) {
    auto& [leftArm, rightArm] = stance.Arms;
    auto& [leftLeg, rightLeg] = stance.Legs;
    return std::array{&stance.Hips,    &stance.Pelvis,  &stance.Chest,   &leftLeg.Ankle, &leftLeg.Foot,
                      &rightLeg.Ankle, &rightLeg.Foot,  &stance.Head,    &leftArm.Wrist, &leftArm.Elbow,
                      &leftArm.Hand,   &rightArm.Wrist, &rightArm.Elbow, &rightArm.Hand};
}

std::vector<Keyframes> Paths(const PoseClip& clip) {
    std::vector<Keyframes> paths;
    const auto add = [&](const KeyPose& key) {
        Stance stance = StanceOf(Completed(key, clip));
        const auto values = ValuesOf(stance);
        paths.resize(values.size(),
                     Keyframes(Keyframes::Between::Eased, clip.loop ? std::optional(clip.seconds) : std::nullopt));
        for (size_t i = 0; i < values.size(); ++i) paths[i].Add(key.Time, Vec4(*values[i], 0));
    };
    for (const KeyPose& key : clip.keys) {
        if (key.Time <= clip.seconds) add(key);
        else {
            Log::Warning("{}: the key at {} s lies after the end, and is left out", key.Line.In(clip.Path() + ".asset"),
                         key.Time);
        }
    }
    // Without a usable key, one empty key still takes what the clip is like, and Make finds a path
    // for each value.
    if (paths.empty()) add({});
    return paths;
}

// In a clip that ends, the late parts catch up again, so that it ends in its last key.
float LateTime(const PoseClip& clip, float time) {
    if (clip.loop) return time < clip.late ? std::max(time - clip.late + clip.seconds, 0.0f) : time - clip.late;
    // The lag is 0 at both ends and greatest in the middle. Held to a quarter of the clip, it lets
    // late time run at no less than 1 - Pi / 4 of the normal pace, so it never turns back.
    return time - std::min(clip.late, clip.seconds / 4) * std::sin(Pi * time / clip.seconds);
}

}  // namespace

Motion PoseClip::Make() const {
    const std::vector<Keyframes> paths = Paths(*this);
    const auto stanceAt = [&](float time) {
        Stance stance;
        const auto values = ValuesOf(stance);
        for (size_t i = 0; i < values.size(); ++i) *values[i] = Vec3(paths[i].At(i < FirstLate ? time : LateTime(*this, time)));
        stance.Chest.x -= 0.9f * (1 - std::cos(2 * Pi * static_cast<float>(breaths) * time / seconds));
        // A foot pitched onto its ball keeps its toes level by bending them as far as it is
        // pitched. This fades out as the ankle rises from 0.15 to 0.2: at 0.175 a pitch of 30
        // bends them by 15.
        for (Stance::Leg& leg : stance.Legs)
            leg.Toes = leg.Ankle.y < 0.2f ? std::max(leg.Foot.x, 0.0f) * std::min((0.2f - leg.Ankle.y) * 20, 1.0f) : 0;
        return stance;
    };
    Motion motion{.Seconds = seconds, .Loops = loop};
    Record(motion, stanceAt, grounded);
    return motion;
}

}  // namespace engine
