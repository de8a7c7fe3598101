/*
 * Makes a dog's scene objects from one table of joints. The table gives a parent and a resting
 * place in the dog's space for the middle and right bones, and the left ones are mirrored from it.
 * Build hangs a scaled body under the owner, gives it one object for each bone, then adds the
 * skinned renderer, and last lets an animator on the owner bind to what now exists.
 */
#include "engine/people/Dog.h"

#include "engine/animation/Animator.h"
#include "engine/people/dogs/DogSkeleton.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(Dog) {
    field("height", &Dog::height).Range(0.2, 1).Unit("m").Help("From the ground to its back");
    field("coat", &Dog::coat).Help("The fur's own brown and cream are multiplied by this");
    field("body", &Dog::body_).Hidden();
    field.Parts<&Dog::Build>();
}

namespace dog {

std::string_view NameOf(DogBone bone) { return detail::ChoicesOfEnum<DogBone>()[static_cast<size_t>(bone)]; }

// Counts on the enum: the left bones stand right before the right ones, in the same order.
// RightPaw is 23 and a side has 10 bones, so it gives 13, LeftPaw. Lower values come back as they
// are.
DogBone OnLeft(DogBone right) {
    constexpr int BonesOfASide = static_cast<int>(DogBone::RightEar) - static_cast<int>(DogBone::LeftEar);
    return right < DogBone::RightEar ? right : static_cast<DogBone>(static_cast<int>(right) - BonesOfASide);
}

namespace {

struct Joint {
    DogBone Parent;
    Vec3 Position;
};

Joint JointOf(DogBone bone) {
    using enum DogBone;
    switch (bone) {
        case Hips:
            return {Hips, {0, 0.475f, -0.2f}};
        case Spine:
            return {Hips, {0, 0.485f, -0.06f}};
        case Chest:
            return {Spine, {0, 0.47f, 0.1f}};
        case Neck:
            return {Chest, {0, 0.52f, 0.23f}};
        case Head:
            return {Neck, {0, 0.655f, 0.34f}};
        case TailRoot:
            return {Hips, {0, 0.5f, -0.325f}};
        case Tail:
            return {TailRoot, {0, 0.535f, -0.42f}};
        case TailTip:
            return {Tail, {0, 0.6f, -0.49f}};
        case RightEar:
            return {Head, {0.046f, 0.727f, 0.352f}};
        case RightShoulder:
            return {Chest, {0.05f, 0.52f, 0.15f}};
        case RightUpperArm:
            return {RightShoulder, {0.068f, 0.415f, 0.215f}};
        case RightForearm:
            return {RightUpperArm, {0.07f, 0.295f, 0.125f}};
        case RightWrist:
            return {RightForearm, {0.068f, 0.105f, 0.148f}};
        case RightPaw:
            return {RightWrist, {0.068f, PawHeight, 0.165f}};
        case RightThigh:
            return {Hips, {0.062f, 0.455f, -0.24f}};
        case RightShin:
            return {RightThigh, {0.07f, 0.3f, -0.16f}};
        case RightHock:
            return {RightShin, {0.068f, 0.165f, -0.315f}};
        case RightHindPaw:
            return {RightHock, {0.068f, PawHeight, -0.28f}};
        default:
            break;
    }
    // Left bones end up here. LeftShin, 15, asks for 25, RightShin, and mirrors its x; a parent in
    // the middle, such as Chest, stays itself.
    constexpr int BonesOfASide = static_cast<int>(RightEar) - static_cast<int>(LeftEar);
    const Joint right = JointOf(static_cast<DogBone>(static_cast<int>(bone) + BonesOfASide));
    return {OnLeft(right.Parent), right.Position * Vec3(-1, 1, 1)};
}

}  // namespace

DogBone ParentOf(DogBone bone) { return JointOf(bone).Parent; }
Vec3 PositionOf(DogBone bone) { return JointOf(bone).Position; }

}  // namespace dog

void Dog::Build() {
    // While a body is set nothing is made again, so a later change of height or coat does not
    // reach it from here.
    if (body_) return;
    Stage& stage = GetStage();
    const float scale = height / dog::Height;
    body_ = stage.Create("Body", &Owner());
    body_->SetLayer(Owner().Layer());
    body_->SetLocalScale(Vec3(scale));
    PerDogBone<SceneObject*> bones{};
    for (size_t i = 0; i < DogBoneCount; ++i) {
        const auto bone = static_cast<DogBone>(i);
        const DogBone parent = dog::ParentOf(bone);
        const bool isRoot = parent == bone;
        // The enum lists each parent before its children, so the parent's object is already in the
        // array.
        bones[i] = &stage.Create(std::string(dog::NameOf(bone)), isRoot ? body_.Get() : bones[parent]);
        bones[i]->SetLayer(Owner().Layer());
        // No bone is turned at rest, so a plain difference is the local place: Head gets (0,
        // 0.135, 0.11) from Neck.
        bones[i]->SetLocalPosition(dog::PositionOf(bone) - (isRoot ? Zero : dog::PositionOf(parent)));
    }
    SkinnedRenderer& renderer = body_->Add<SkinnedRenderer>();
    renderer.mesh = DogMesh;
    renderer.tint = coat;
    // Comes last, since the bones must exist before the animator binds to them.
    if (Animator* animator = Owner().Get<Animator>()) animator->stride = scale, animator->Rebind();
}

}  // namespace engine
