#pragma once

#include "engine/people/PersonLook.h"
#include "engine/people/Skeleton.h"
#include "engine/scene/Assets.h"

namespace engine {

class SkinnedRenderer;

// A person as content: content/People/PassersBy/Ada.asset.
class PersonRecipe final : public SettingsAsset, public PersonLook {
public:
    // The names of its meshes, which are made on first use; later changes of the fields don't count. Both have the far look.
    const std::string& NearMesh() const;
    std::string CrowdMesh() const { return NearMesh() + "/crowd"; }

    float Scale() const { return Height / skeleton::Height; }
    // For Skin: where the bones of this person lie in a pose, at true size.
    PerBone<Placement> BonesIn(const BodyPose& pose) const;
    // An object with a Person and an Animator that has no controller yet. Made on first use.
    SceneObject& Template() const;

private:
    mutable std::string nearMesh_;
    mutable Ref<SceneObject> template_;
};

// Gives its object the body of a recipe, when it is loaded or at `Build`:
//
//     the object, with an Animator
//       Body, scaled to the person's height, with the SkinnedRenderer
//         Hips, and the other bones. Eleven have a capsule, which is off, and a kinematic body: the ragdoll
//           HandAnchor, in the right hand and at true size. What hangs on it aims along z
class Person final : public Component {
public:
    Ref<PersonRecipe> recipe;
    float groundSpot = 1;  // how dark the ground is below; clips of jumping and driving take it away

    void Build();  // for code that added the component; nothing when there is a body already

    // They throw NoneReference before there is a body.
    SceneObject& BoneObject(Bone bone) const;
    SceneObject& HandAnchor() const { return *handAnchor_; }
    SkinnedRenderer& Renderer() const;
    bool HasBody() const { return static_cast<bool>(body_); }

    // A further look on the same bones, and so of the same height. Its object is inactive until somebody switches to it.
    SkinnedRenderer& AddOutfit(const PersonRecipe& outfit);

    // Switches the animator off and lets the ragdoll fall from the pose it has; or puts the animator back in charge.
    void SetLimp(bool limp);

private:
    friend void DescribeFields(FieldList<Person>&);
    void Relax();
    Ref<SceneObject> body_, handAnchor_;
    std::vector<Ref<SceneObject>> bones_;
};

}  // namespace engine
