#pragma once

#include "engine/render/Placement.h"

#include <array>
#include <string_view>

// The one skeleton of all people, so that every clip fits everybody. Its measures are those of somebody 1.75 m tall who
// stands at the origin and faces along z; other heights scale the whole. While no bone is turned, all limbs hang straight down.
namespace engine {

enum class Bone : uint8_t {
    Hips,
    Spine,
    Chest,
    Neck,
    Head,
    LeftUpperArm,
    LeftForearm,
    LeftHand,
    LeftThigh,
    LeftShin,
    LeftFoot,
    LeftToes,
    RightUpperArm,
    RightForearm,
    RightHand,
    RightThigh,
    RightShin,
    RightFoot,
    RightToes
};
inline constexpr size_t BoneCount = static_cast<size_t>(Bone::RightToes) + 1;

// An array with one value for each bone.
template <typename T>
struct PerBone : std::array<T, BoneCount> {
    using std::array<T, BoneCount>::operator[];
    constexpr T& operator[](Bone bone) { return (*this)[static_cast<size_t>(bone)]; }
    constexpr const T& operator[](Bone bone) const { return (*this)[static_cast<size_t>(bone)]; }
};

inline constexpr PerBone<Bone> AllBones = [] {  // parents first
    PerBone<Bone> all{};
    for (size_t i = 0; i < BoneCount; ++i) all[i] = static_cast<Bone>(i);
    return all;
}();

enum class BodySide : uint8_t { Left, Right };
inline constexpr std::array BothSides{BodySide::Left, BodySide::Right};
constexpr float SignOf(BodySide side) { return side == BodySide::Left ? -1 : 1; }  // along x
inline constexpr int BonesOfASide = static_cast<int>(Bone::RightUpperArm) - static_cast<int>(Bone::LeftUpperArm);
// The counterpart of a bone of the right side.
constexpr Bone OnSide(BodySide side, Bone right) {
    return side == BodySide::Left && right >= Bone::RightUpperArm ? static_cast<Bone>(static_cast<int>(right) - BonesOfASide)
                                                                  : right;
}

namespace skeleton {

inline constexpr float Height = 1.75f;
inline constexpr float HipsHeight = 0.96f, ShoulderHeight = 1.405f, AnkleHeight = 0.08f;
inline constexpr float Shoulder = 0.17f;  // from the middle to the joint, for whom the clips are made
inline constexpr float UpperArm = 0.29f, Forearm = 0.245f, Thigh = 0.42f, Shin = 0.42f;
// Along the sole from below the ankle: a foot rolls over these.
inline constexpr float Heel = -0.06f, Ball = 0.13f, ToeTip = 0.205f;

std::string_view NameOf(Bone bone);  // of its scene object
Bone ParentOf(Bone bone);            // the hips' is the hips
// Seen from the parent, and from the origin. Only the shoulders differ from person to person.
Vec3 OffsetOf(Bone bone, float shoulder = Shoulder);
Vec3 PositionOf(Bone bone, float shoulder = Shoulder);

}  // namespace skeleton

// Where the hips are, and how each bone is turned in its parent.
struct BodyPose {
    Vec3 Hips{0, skeleton::HipsHeight, 0};
    PerBone<Quat> Turns;
};

struct Motion;
BodyPose RelaxedPose();                                        // that of a template: standing, with the arms down
BodyPose PoseAt(const Motion& motion, double normalizedTime);  // relaxed where the motion says nothing

}  // namespace engine
