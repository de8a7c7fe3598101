#pragma once

#include "engine/animation/AnimationClip.h"

#include <optional>

// The two kinds of clip that move the skeleton. Their measures are those of Skeleton.h.
namespace engine {

// One stride of a walk or a run, worked out from its speed and style. It begins with the left foot below the body, as all of
// them do, and has the event "OnFootstep" where a foot lands.
class GaitClip final : public AnimationClip {
public:
    float speed = 1.4f;  // from 2.4 m/s on it is a run
    float heading = 0;   // degrees from where the person faces to where they go; 90 is to the right
    // The style: 1 is usual for all but the lean.
    float cadence = 1, armSwing = 1, bounce = 1, sway = 1, width = 1;
    float lean = 0;  // degrees further forward

private:
    Motion Make() const override;
};

class PoseClip;

// A key pose, seen from the person's object. It says how it differs from the first key of the clip that it is `Like`, or from
// the relaxed stand. Turns are degrees: forward, to the right, and leaning to the left.
struct KeyPose {
    float Time = 0;
    Ref<PoseClip> Like;  // none: what its clip says
    std::optional<Vec3> Hips;
    std::optional<Vec3> Pelvis, Chest, Head;    // turns
    std::optional<Vec3> LeftHand, RightHand;    // where the wrists are; none: the arm hangs
    std::optional<Vec3> LeftElbow, RightElbow;  // the way that they point
    std::optional<Vec3> LeftAim, RightAim;      // the turn of what the hand would hold; none: the wrist is straight
    std::optional<Vec3> LeftFoot, RightFoot;    // where the ankles are
    std::optional<Vec3> LeftFootTurn, RightFootTurn;
    SourceLine Line;
};

// A few key poses, eased. Hands and feet move along their own paths, so a foot that two keys agree on stays planted.
class PoseClip final : public AnimationClip {
public:
    float seconds = 1;
    bool loop = false;
    Ref<PoseClip> like;
    float late = 0.06f;    // seconds by which hands and head follow the rest
    int breaths = 0;       // in one pass
    bool grounded = true;  // off: no dark spot lies below the person meanwhile
    std::vector<KeyPose> keys;

private:
    Motion Make() const override;
};

}  // namespace engine
