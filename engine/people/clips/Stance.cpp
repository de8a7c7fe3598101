/*
 * Turns a stance, which says where hips, wrists and ankles are and how the parts of the body are
 * turned as seen from the object, into a turn for each bone relative to its parent. Solve does the
 * trunk first and then fits each limb between its joint and its end. Record samples a stance over
 * time into the tracks of a motion, and PoseAt reads a pose back from them.
 */
#include "engine/people/clips/Stance.h"

#include "engine/animation/Reach.h"

namespace engine {

namespace {

using enum Bone;
using skeleton::OffsetOf;

// Shoulder and Solve both use this, and they have to agree: otherwise arms would be solved from a
// place where the shoulder is not.
Quat SpineOf(const Stance& stance) { return Slerp(FromEuler(stance.Pelvis), FromEuler(stance.Chest), 0.55f); }

struct LimbTurns {
    Quat Upper;  // seen from the object
    Quat Hinge;
};

// The knee or the elbow points as nearly to `pole` as it can.
LimbTurns SolveLimb(Limb limb, const Vec3& way, const Vec3& pole, float upper, float lower) {
    const float degrees = HingeAngle(limb, upper, lower, Length(way));
    const Quat hinge = AngleAxis(degrees, Right);
    // `end` is where the limb ends with its upper bone straight down and the hinge bent. The angle
    // of `end` from straight down is turned back below, so that the end of the limb, not the upper
    // bone, lies along `way`. The sign of `front` differs because a knee bends forwards and an
    // elbow backwards.
    const Vec3 along = Normalized(way), end = -Up * upper + hinge * -Up * lower;
    const Vec3 front = (pole - along * Dot(pole, along)) * (limb == Limb::RightFoot ? 1.0f : -1.0f);
    return {LookRotation(front, -along) * AngleAxis(std::atan2(end.z, -end.y) * RadiansToDegrees, Right), hinge};
}

}  // namespace

Vec3 Stance::Shoulder(BodySide side) const {
    return Hips + FromEuler(Pelvis) * OffsetOf(Spine) + SpineOf(*this) * OffsetOf(Bone::Chest) +
           FromEuler(Chest) * OffsetOf(OnSide(side, RightUpperArm));
}

Vec3 Stance::HipJoint(BodySide side) const { return Hips + FromEuler(Pelvis) * OffsetOf(OnSide(side, RightThigh)); }

// A bent arm turns in a little, so that the hand comes before the body.
Stance::Arm SwungArm(const Stance& stance, BodySide side, float swing, float spread, float bend) {
    const Quat upper = AngleAxis(stance.Chest.y, Up) * AngleAxis(-swing, Right) * AngleAxis(spread * SignOf(side), Forward) *
                       AngleAxis(-0.11f * bend * SignOf(side), Up);
    const Vec3 reach = -Up * skeleton::UpperArm + AngleAxis(-bend, Right) * -Up * skeleton::Forearm;
    // The arm is given as a place for the wrist and a direction for the elbow, from which Solve
    // finds the turns. The hand's turn grows with the bend: at 17 it is about -17 degrees, at 86
    // about 4, mirrored on the left or right by SignOf.
    return {stance.Shoulder(side) + upper * reach,
            upper * AngleAxis(-bend / 2, Right) * -Forward,
            {0, (0.3f * bend - 22) * SignOf(side), 0}};
}

Stance::Arm HangingArm(const Stance& stance, BodySide side) { return SwungArm(stance, side, -4, 8, 17); }

Stance::Leg StandingLeg(BodySide side) {
    return {{0.1f * SignOf(side), skeleton::AnkleHeight, -0.02f}, {0, 7 * SignOf(side), 0}};
}

BodyPose Solve(const Stance& stance) {
    const Quat pelvis = FromEuler(stance.Pelvis), spine = SpineOf(stance), chest = FromEuler(stance.Chest);
    const Quat head = FromEuler(stance.Head), neck = Slerp(chest, head, 0.45f);
    BodyPose pose{.Hips = stance.Hips};
    pose.Turns[Hips] = pelvis;
    // The turns so far are seen from the object; the conjugate of the parent's takes the parent
    // out of each.
    pose.Turns[Spine] = Conjugate(pelvis) * spine;
    pose.Turns[Chest] = Conjugate(spine) * chest;
    pose.Turns[Neck] = Conjugate(chest) * neck;
    pose.Turns[Head] = Conjugate(neck) * head;
    for (const BodySide side : BothSides) {
        const auto turn = [&](Bone right) -> Quat& { return pose.Turns[OnSide(side, right)]; };
        const Stance::Arm& arm = stance.Arms[static_cast<size_t>(side)];
        const LimbTurns armTurns =
            SolveLimb(Limb::RightHand, arm.Wrist - stance.Shoulder(side), arm.Elbow, skeleton::UpperArm, skeleton::Forearm);
        turn(RightUpperArm) = Conjugate(chest) * armTurns.Upper;
        // The hand takes this share out again, so its own direction stays the same: of 40 degrees
        // the forearm gets 18 and the wrist 22.
        const Quat twist = AngleAxis(arm.Hand.y * 0.45f, Up);  // shared with the forearm, or the wrist would wring thin
        turn(RightForearm) = armTurns.Hinge * twist;
        turn(RightHand) = Conjugate(twist) * FromEuler(arm.Hand);

        const Stance::Leg& leg = stance.Legs[static_cast<size_t>(side)];
        const Vec3 way = leg.Ankle - stance.HipJoint(side);
        // For a leg straight down this points forwards, turned by 0.7 of the way from the pelvis
        // to the foot: a pelvis at 0 and a foot at 10 give 7 degrees.
        const Vec3 knee = Cross(way, AngleAxis(Lerp(stance.Pelvis.y, leg.Foot.y, 0.7f), Up) * Right);
        const LimbTurns legTurns = SolveLimb(Limb::RightFoot, way, knee, skeleton::Thigh, skeleton::Shin);
        turn(RightThigh) = Conjugate(pelvis) * legTurns.Upper;
        turn(RightShin) = legTurns.Hinge;
        // Taking thigh and shin out keeps the foot at its given angles, however the leg is bent.
        turn(RightFoot) = Conjugate(legTurns.Upper * legTurns.Hinge) * FromEuler(leg.Foot);
        turn(RightToes) = AngleAxis(-leg.Toes, Right);
    }
    return pose;
}

Quat AimInHand() { return AngleAxis(90, Right); }

BodyPose RelaxedPose() {
    Stance stance;
    for (const BodySide side : BothSides) {
        stance.ArmOn(side) = HangingArm(stance, side);
        stance.LegOn(side) = StandingLeg(side);
    }
    return Solve(stance);
}

void Record(Motion& motion, const std::function<Stance(float)>& stance, bool isGrounded) {
    for (const Bone bone : AllBones) motion.Tracks.push_back({std::string(skeleton::NameOf(bone)), Channel::Turn});
    motion.Tracks.push_back({std::string(skeleton::NameOf(Hips)), Channel::Place});
    if (!isGrounded) motion.Tracks.push_back({"", Channel::Field, "Person.groundSpot"});
    // Values must be appended in the order in which the tracks were added above. The last step is
    // included, so a sample falls on the very end of the motion.
    for (int step = 0; step <= motion.Steps(); ++step) {
        const BodyPose pose = Solve(stance(motion.Seconds * (static_cast<float>(step) / static_cast<float>(motion.Steps()))));
        for (const Quat& turn : pose.Turns) motion.Append(ValueOf(turn));
        motion.Append(Vec4(pose.Hips, 0));
        if (!isGrounded) motion.Append(Vec4(0));
    }
}

BodyPose PoseAt(const Motion& motion, double normalizedTime) {
    static const BodyPose relaxed = RelaxedPose();
    // Bones without a track keep their relaxed turn, and tracks that name no bone are passed over.
    BodyPose pose = relaxed;
    const Motion::Moment moment = motion.At(normalizedTime);
    for (size_t i = 0; i < motion.Tracks.size(); ++i) {
        const Track& track = motion.Tracks[i];
        const auto bone = std::ranges::find(AllBones, track.Object, skeleton::NameOf);
        if (bone == AllBones.end()) continue;
        if (track.Drives == Channel::Turn) pose.Turns[*bone] = Normalized(TurnOf(moment[i]));
        if (track.Drives == Channel::Place && *bone == Hips) pose.Hips = Vec3(moment[i]);
    }
    return pose;
}

}  // namespace engine
