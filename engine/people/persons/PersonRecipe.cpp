/*
 * Describes how a person looks, and turns that into things to draw. Meshes are made and registered
 * when NearMesh is first called, and the template when it is first asked for; both are then kept.
 * BonesIn works out where a pose puts the bones without creating any objects.
 */
#include "engine/people/Person.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

ASSET(PersonRecipe) {
    using T = PersonLook;
    field("sex", &T::Sex);
    field("height", &T::Height).Range(1.5, 2).Unit("m");
    field("build", &T::Build).Range(0, 1).Help("0 is slim, 1 is heavy");
    field("age", &T::Age).Range(16, 100).Help("The old stoop a little, and go grey");
    field("skin", &T::Skin);
    field("hair", &T::Hair);
    field("hairColor", &T::HairColor);
    field("facialHair", &T::FacialHair);
    field("glasses", &T::Glasses);
    field("top", &T::Top);
    field("topColor", &T::TopColor);
    field("underColor", &T::UnderColor).Help("Of the shirt that an open top shows");
    field("tie", &T::Tie);
    field("legs", &T::Legs);
    field("legColor", &T::LegColor);
    field("tights", &T::Tights).Help("Below a skirt or shorts");
    field("shoes", &T::Shoes);
    field("shoeColor", &T::ShoeColor);
    field("headwear", &T::Headwear);
    field("headwearColor", &T::HeadwearColor);
    field("bag", &T::Bag);
    field("bagColor", &T::BagColor);
    field("tinted", &T::Tinted).Help("The colour of this garment is multiplied by the renderer's tint");
}

const std::string& PersonRecipe::NearMesh() const {
    // A name that is set also means that all six meshes are registered.
    if (!nearMesh_.empty()) return nearMesh_;
    // A recipe without a path gets its instance id in the name, so that two with equal names do
    // not replace each other's meshes.
    nearMesh_ = Path().empty() ? fmt::format("People/{}#{}", Name(), InstanceId()) : Path();
    PersonMeshes meshes = MakeMeshes(*this);
    const MeshId near = MeshNamed(nearMesh_), crowd = MeshNamed(CrowdMesh());
    Meshes::Add(near, std::move(meshes.Near));
    Meshes::Add(crowd, std::move(meshes.Crowd));
    // Near and crowd share their far and tiny meshes. The first of each pair must copy, as the
    // second moves the data away.
    Meshes::Add(FarMesh(near), meshes.Far);
    Meshes::Add(FarMesh(crowd), std::move(meshes.Far));
    Meshes::Add(TinyMesh(near), meshes.Tiny);
    Meshes::Add(TinyMesh(crowd), std::move(meshes.Tiny));
    return nearMesh_;
}

PerBone<Placement> PersonRecipe::BonesIn(const BodyPose& pose) const {
    PerBone<Placement> placed;
    placed[Bone::Hips] = Placement::Of(pose.Hips * Scale(), pose.Turns[Bone::Hips], Vec3(Scale()));
    // The hips, first in the list, are placed already. Parents come before children, and the scale
    // is handed down from the hips: at 1.1, an offset of 0.4 m becomes 0.44 m.
    for (const Bone bone : std::span(AllBones).subspan(1)) {
        const Placement local = Placement::Of(skeleton::OffsetOf(bone, ShoulderOf(*this)), pose.Turns[bone]);
        placed[bone] = placed[skeleton::ParentOf(bone)].ToWorld(local);
    }
    return placed;
}

SceneObject& PersonRecipe::Template() const {
    if (template_) return *template_;
    template_ = Stage::Current().CreateTemplate(Name());
    Person& person = template_->Add<Person>();
    // Set before Build, which does nothing without a recipe.
    person.recipe = const_cast<PersonRecipe*>(this);
    person.Build();
    return *template_;
}

}  // namespace engine
