/*
 * Gives the resting pose of the skeleton: a bone's parent, its offset from that parent, and its
 * position as the sum of offsets down from the hips. One table holds the middle and right bones; a
 * left bone is read from its right counterpart, with x mirrored.
 */
#include "engine/people/Skeleton.h"

#include "engine/scene/FieldTypes.h"

namespace engine::skeleton {

namespace {

struct Link {
    Bone Parent;
    Vec3 Offset;
};

Link LinkOf(Bone bone, float shoulder) {
    using enum Bone;
    switch (bone) {
        case Hips:
            return {Hips, {0, HipsHeight, 0}};
        case Spine:
            return {Hips, {0, 0.11f, 0}};
        case Chest:
            return {Spine, {0, 0.16f, 0}};
        case Neck:
            return {Chest, {0, 0.25f, -0.015f}};
        case Head:
            return {Neck, {0, 0.09f, 0.01f}};
        case RightUpperArm:
            return {Chest, {shoulder, ShoulderHeight - 1.23f, -0.01f}};
        case RightForearm:
            return {RightUpperArm, {0, -UpperArm, 0}};
        case RightHand:
            return {RightForearm, {0, -Forearm, 0}};
        case RightThigh:
            // HipsHeight cancels out once the hips' own offset is added, so this joint lies at
            // AnkleHeight + Shin + Thigh.
            return {Hips, {0.09f, AnkleHeight + Shin + Thigh - HipsHeight, 0}};
        case RightShin:
            return {RightThigh, {0, -Thigh, 0}};
        case RightFoot:
            return {RightShin, {0, -Shin, 0}};
        case RightToes:
            return {RightFoot, {0, -AnkleHeight, Ball}};
        default:
            break;
    }
    // Relies on the enum listing each left bone exactly BonesOfASide before its right one.
    const Link right = LinkOf(static_cast<Bone>(static_cast<int>(bone) + BonesOfASide), shoulder);
    return {OnSide(BodySide::Left, right.Parent), right.Offset * Vec3(-1, 1, 1)};
}

}  // namespace

std::string_view NameOf(Bone bone) { return detail::ChoicesOfEnum<Bone>()[static_cast<size_t>(bone)]; }

Bone ParentOf(Bone bone) { return LinkOf(bone, Shoulder).Parent; }

Vec3 OffsetOf(Bone bone, float shoulder) { return LinkOf(bone, shoulder).Offset; }

Vec3 PositionOf(Bone bone, float shoulder) {
    const Link link = LinkOf(bone, shoulder);
    // The hips are their own parent, so without this test the recursion would never end.
    return bone == Bone::Hips ? link.Offset : PositionOf(link.Parent, shoulder) + link.Offset;
}

}  // namespace engine::skeleton
