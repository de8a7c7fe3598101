/*
 * Draws a mesh that is bent by the scene objects serving as its bones. Bind finds an object for
 * each bone by name and remembers the result; Pose turns their current places into one placement
 * per bone; AddTo hands these to the MeshList along with material, tint and named values. Pose
 * relies on a Bind that succeeded, as it reads the first bone unasked.
 */
#include "engine/render/SceneView.h"
#include "engine/render/Skinning.h"
#include "engine/render/lists/DrawnComponents.h"
#include "engine/render/materials/ValueFields.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

COMPONENT(SkinnedRenderer) {
    field("mesh", &SkinnedRenderer::mesh);
    field("material", &SkinnedRenderer::material).Help("None: the colours of the mesh");
    field("tint", &SkinnedRenderer::tint).Help("The colour of its painted parts");
    field("values", &SkinnedRenderer::values).Help("Named values of this one alone");
    field("skeleton", &SkinnedRenderer::skeleton).Help("The bones lie below it; none: below this object");
}

namespace {

class SkinnedRenderers : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene&) override {
        ForShown<SkinnedRenderer>(list, /*grain=*/16, [&](const SkinnedRenderer& renderer) { renderer.AddTo(list); });
    }
};
SCENE_DRAWER(SkinnedRenderers);

}  // namespace

bool SkinnedRenderer::Bind() const {
    SceneObject& top = skeleton ? *skeleton : Owner();
    const MeshId id = MeshNamed(mesh);
    const auto exists = [](const BoundBone& bone) { return static_cast<bool>(bone.Object); };
    // The earlier search still holds only if the mesh, the top object and each bone are the same
    // and still exist.
    if (id == boundId_ && !boundMesh_.expired() && boundSkeleton_ == &top && std::ranges::all_of(bones_, exists)) return true;

    // Cleared first, so that a search that fails halfway is not taken for a complete one next
    // time.
    boundMesh_.reset();
    bones_.clear();
    if (!Meshes::Has(id)) NoteName(mesh);
    const Meshes::Entry* entry = Meshes::Find(id);
    if (!entry) return false;
    for (const MeshBone& bone : entry->Shape.Bones) {
        SceneObject* object = top.FindBelow(bone.Name);
        if (!object) {
            WarnOnce(fmt::format("{}: the mesh {} needs a bone '{}' below {}", Name(), mesh, bone.Name, top.Name()));
            return false;
        }
        // Looks only among the bones bound so far, so a parent's index is always below its
        // child's. A bone whose parent object is not among them gets -1.
        const auto parent = std::ranges::find(bones_, Ref(object->Parent()), &BoundBone::Object);
        bones_.push_back(
            {object, parent == bones_.end() ? -1 : static_cast<int>(parent - bones_.begin()), SkinPlacement(bone, {})});
    }
    if (bones_.empty()) {
        WarnOnce(fmt::format("{}: the mesh {} has no bones. Draw it with a MeshRenderer", Name(), mesh));
        return false;
    }
    boundMesh_ = entry->weak_from_this();
    boundId_ = id;
    boundSkeleton_ = top;
    return true;
}

std::vector<Placement> SkinnedRenderer::PosedBones() const {
    std::vector<Placement> posed;
    if (!Bind()) return posed;
    for (const BoundBone& bone : bones_) posed.push_back(Placement::Of(*bone.Object));
    return posed;
}

// The instance goes with the first bone, so that its bounds follow a ragdoll that flies from its object. `skin` is seen from
// the instance, whose place is returned.
Placement SkinnedRenderer::Pose(std::span<Placement> skin) const {
    for (const BoundBone& bone : bones_) __builtin_prefetch(&bone.Object->LocalRotation());  // they lie all over the memory
    const Placement place = Placement::Of(*bones_[0].Object).ToWorld(bones_[0].FromMesh);
    // The instance lies at bone 0 times FromMesh, so seen from there the bone itself is at the
    // inverse of FromMesh.
    skin[0] = bones_[0].FromMesh.Inverse();
    for (size_t i = 1; i < bones_.size(); ++i) {
        const SceneObject& object = *bones_[i].Object;
        const int parent = bones_[i].Parent;
        // No bone to build on, so its place in the world is brought into the instance's space.
        if (parent < 0) skin[i] = place.Inverse().ToWorld(Placement::Of(object));
        else skin[i] = skin[parent].ToWorld(Placement::Of(object.LocalPosition(), object.LocalRotation(), object.LocalScale()));
    }
    // Only after all bones are placed: children build on the bare placement of their parent,
    // without its FromMesh. Bone 0 comes out as no change at all.
    for (size_t i = 0; i < bones_.size(); ++i) skin[i] = skin[i].ToWorld(bones_[i].FromMesh);
    return place;
}

void SkinnedRenderer::AddTo(MeshList& list) const {
    if (!Bind()) return;
    // Kept between calls, so that not every renderer allocates; Pose overwrites all of it.
    thread_local std::vector<Placement> skin;
    skin.resize(bones_.size());
    const Placement place = Pose(skin);
    InstanceDraft draft(list, boundId_, MaterialNamed(material));
    if (draft.HasToWarn()) NoteName(material);
    if (tint != Color{1, 1, 1, 1}) draft.Paint(tint);
    for (const auto& [name, value] : values) draft.Set(name, value);
    draft.SetObject(*bones_[0].Object);
    draft.AddAt(place, skin);
}

}  // namespace engine
