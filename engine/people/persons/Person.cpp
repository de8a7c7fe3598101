/*
 * Builds the body of a person from its recipe: a tree of bone objects, an anchor in the right
 * hand, the skinned mesh, the ragdoll and the animator. Afterwards the animator and the ragdoll
 * take turns at moving the same bones, and SetLimp hands them from one to the other.
 */
#include "engine/people/Person.h"

#include "engine/animation/Animator.h"
#include "engine/people/clips/Stance.h"
#include "engine/people/persons/Ragdoll.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(Person) {
    field("recipe", &Person::recipe);
    field("groundSpot", &Person::groundSpot).Range(0, 1).Help("How dark the ground is below");
    field("body", &Person::body_).Hidden();
    field("handAnchor", &Person::handAnchor_).Hidden();
    field("bones", &Person::bones_).Hidden();
    field.Parts<&Person::Build>();
}

void Person::Build() {
    constexpr Vec3 Palm{-0.022f, -0.085f, 0};
    if (!recipe) return;
    const std::string& mesh = recipe->NearMesh();  // a body that came from a file needs it too
    if (body_) return;
    Stage& stage = GetStage();
    body_ = stage.Create("Body", &Owner());
    body_->SetLocalScale(Vec3(recipe->Scale()));

    bones_.clear();
    // BoneObject looks bones up by their enum value, so AllBones must follow the enum's order, and
    // a parent must come before its children.
    for (const Bone bone : AllBones) {
        SceneObject& parent = bone == Bone::Hips ? *body_ : BoneObject(skeleton::ParentOf(bone));
        bones_.emplace_back(stage.Create(std::string(skeleton::NameOf(bone)), &parent))->SetLayer(Owner().Layer());
    }
    // Must come before AddRagdoll, whose joints count their limits from this pose.
    Relax();
    handAnchor_ = stage.Create("HandAnchor", &BoneObject(Bone::RightHand));
    handAnchor_->SetLocalPosition(Palm);
    handAnchor_->SetLocalRotation(AimInHand());
    // Undoes the scale of the body, so that what is held keeps its own size: 1.1 * (1 / 1.1) = 1.
    handAnchor_->SetLocalScale(Vec3(1 / recipe->Scale()));

    body_->SetLayer(Owner().Layer());

    body_->Add<SkinnedRenderer>().mesh = mesh;
    AddRagdoll(*this);
    Animator* animator = Owner().Get<Animator>();
    (animator ? *animator : Owner().Add<Animator>()).stride = recipe->Scale();
    // An animator that was there before the bones has to find them now; one just added needs no
    // such call.
    if (animator) animator->Rebind();
}

void Person::Relax() {
    const BodyPose pose = RelaxedPose();
    for (const Bone bone : AllBones) {
        BoneObject(bone).SetLocalPosition(bone == Bone::Hips ? pose.Hips : skeleton::OffsetOf(bone, ShoulderOf(*recipe)));
        BoneObject(bone).SetLocalRotation(pose.Turns[bone]);
    }
}

SceneObject& Person::BoneObject(Bone bone) const {
    const auto index = static_cast<size_t>(bone);
    return *(index < bones_.size() ? bones_[index] : nullptr);
}

SkinnedRenderer& Person::Renderer() const { return *Ref(body_->Get<SkinnedRenderer>()); }

SkinnedRenderer& Person::AddOutfit(const PersonRecipe& outfit) {
    SceneObject& object = GetStage().Create(outfit.Name(), &*body_);
    // An outfit starts hidden, and is worn once its object is activated.
    object.SetActive(false);
    object.SetLayer(body_->Layer());
    SkinnedRenderer& renderer = object.Add<SkinnedRenderer>();
    renderer.mesh = outfit.NearMesh();
    // It hangs on the same bones as the body, so it follows each pose without a skeleton of its
    // own.
    renderer.skeleton = body_;
    return renderer;
}

void Person::SetLimp(bool limp) {
    // Off before physics takes over, or both would move the bones.
    if (Animator* animator = Owner().Get<Animator>()) animator->SetEnabled(!limp);
    SwitchRagdoll(*this, limp);
    if (!limp) Relax();  // physics has moved the bones, and clips only turn them
}

}  // namespace engine
