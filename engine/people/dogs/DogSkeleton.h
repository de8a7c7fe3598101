#pragma once

#include "engine/people/Dog.h"

#include <array>
#include <string_view>

// The skeleton of all dogs, in metres: one whose back is 0.55 m high stands on the origin and looks along z.
namespace engine {

enum class DogBone : uint8_t {
    Hips,
    Spine,
    Chest,
    Neck,
    Head,
    TailRoot,
    Tail,
    TailTip,
    LeftEar,
    LeftShoulder,
    LeftUpperArm,
    LeftForearm,
    LeftWrist,
    LeftPaw,
    LeftThigh,
    LeftShin,
    LeftHock,
    LeftHindPaw,
    RightEar,
    RightShoulder,
    RightUpperArm,
    RightForearm,
    RightWrist,
    RightPaw,
    RightThigh,
    RightShin,
    RightHock,
    RightHindPaw
};
inline constexpr size_t DogBoneCount = static_cast<size_t>(DogBone::RightHindPaw) + 1;

// An array with one value for each bone.
template <typename T>
struct PerDogBone : std::array<T, DogBoneCount> {
    using std::array<T, DogBoneCount>::operator[];
    constexpr T& operator[](DogBone bone) { return (*this)[static_cast<size_t>(bone)]; }
    constexpr const T& operator[](DogBone bone) const { return (*this)[static_cast<size_t>(bone)]; }
};

namespace dog {

inline constexpr float Height = 0.55f;
inline constexpr float PawHeight = 0.03f;  // of the joint above its sole

std::string_view NameOf(DogBone bone);  // of its scene object
DogBone ParentOf(DogBone bone);         // the hips' is the hips
Vec3 PositionOf(DogBone bone);          // while it stands, and no bone is turned
DogBone OnLeft(DogBone right);          // the counterpart of a bone of the right side; the middle ones are their own

}  // namespace dog

// A skinned mesh named "Dog".
inline constexpr std::string_view DogMesh = "Dog";

}  // namespace engine
