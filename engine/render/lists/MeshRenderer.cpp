/*
 * Brings mesh renderers into a MeshList and bakes them into components of entities. A drawer goes
 * through the shown renderers, has DraftFor set up mesh, material, tint and values, and adds the
 * draft at the object's place; Bake writes the same settings to an entity. Both prefer
 * sharedMaterial_ to the material's name. sharedMaterial_ is what is drawn, keptMaterial_ keeps it
 * alive, and ownsMaterial_ tells whether it is a copy for this renderer alone, so the three change
 * together in SetMaterial and OwnMaterial.
 */
#include "engine/render/MeshRenderer.h"

#include "engine/baking/Baking.h"
#include "engine/baking/SubScene.h"
#include "engine/entities/Transforms.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/lists/DrawnComponents.h"
#include "engine/render/lists/DrawnEntities.h"
#include "engine/render/materials/ValueFields.h"
#include "engine/render/meshes/Libraries.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(MeshRenderer) {
    field("mesh", &MeshRenderer::mesh);
    field("material", &MeshRenderer::material).Help("None: the colours of the mesh");
    field("tint", &MeshRenderer::tint).Help("The colour of its painted parts");
    field("values", &MeshRenderer::values).Help("Named values of this one alone");
    field("sharedMaterial", &MeshRenderer::sharedMaterial_).Hidden();  // so that copies of the object have it too
}

namespace {

constexpr Color Unpainted{1, 1, 1, 1};

void NoteNames(const MeshRenderer& renderer) {
    NoteName(renderer.mesh);
    NoteName(renderer.material);
}

// An entity outlives the renderer that it was baked from.
struct KeptCopies {
    std::shared_ptr<Material> OfMaterial;
    std::optional<MeshCopy> OfMesh;
};

Placement InParent(const SceneObject& object) {
    return Placement::Of(object.LocalPosition(), object.LocalRotation(), object.LocalScale());
}

// Siblings mostly follow each other, so the place of the last parent is kept.
class Placer {
public:
    Placement PlaceOf(const SceneObject& object) {
        if (!object.Parent()) return InParent(object);
        // The exchange stores the new parent and yields the old one, so a hundred siblings in a
        // row climb their ancestors once. The place is not renewed while the parent stays the
        // same, so a Placer must not be kept while parents move.
        if (std::exchange(parent_, object.Parent()) != object.Parent()) ofParent_ = Placement::Of(*parent_);
        return ofParent_.ToWorld(InParent(object));
    }

private:
    const SceneObject* parent_ = nullptr;
    Placement ofParent_;
};

bool IsLeftOut(const SceneObject& object, const Viewpoint& from) {
    return std::ranges::any_of(from.LeavesOut,
                               [&](const SceneObject* each) { return &object == each || object.IsBelow(*each); });
}

class MeshRenderers : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene&) override {
        // The placer lies in the function itself, hence mutable, and starts empty at each filling,
        // so no place from an earlier one is used.
        ForShown<MeshRenderer>(list, /*grain=*/256, [&, placer = Placer()](const MeshRenderer& renderer) mutable {
            constexpr float Longest = 10;  // metres: of a bus
            const Placement place = placer.PlaceOf(renderer.Owner());
            InstanceDraft draft = renderer.DraftFor(list);
            if (IsLeftOut(renderer.Owner(), list.From())) [[unlikely]]
                draft.LeaveOutOfPicture();
            if (list.OpensAround(place.Position, Longest)) draft.SetObject(renderer.Owner());
            draft.SetWhole(renderer.whole);
            draft.AddAt(place);
        });
    }
};
SCENE_DRAWER(MeshRenderers);

// What is left of an object's place when that of its entity is taken away. None when they are the same.
std::optional<Placement> StretchOf(const SceneObject& object, const LocalToWorld& entity) {
    if (entity.Scale == 0) return std::nullopt;
    // Undoes the entity's rotation and scale. An unrotated object scaled by (2, 1, 1) on an
    // unrotated entity of scale 1 keeps X = (2, 0, 0), which is 1 away from Right, so it gets a
    // stretch; differences up to 0.001 count as rounding.
    Placement stretch = Placement::Of(Zero, Conjugate(entity.Rotation), Vec3(1 / entity.Scale)).ToWorld(Placement::Of(object));
    stretch.Position = Zero;
    const float difference = Distance(stretch.X, Right) + Distance(stretch.Y, Up) + Distance(stretch.Z, Forward);
    return difference > 1e-3f ? std::optional(stretch) : std::nullopt;
}

}  // namespace

BAKER(MeshRenderer) { authoring.Bake(baker); }

void MeshRenderer::Bake(Baker& baker) const {
    const SceneObject& object = baker.Object();
    // Copies of a template may go anywhere. What stands in a scene moves only if another of its components wants that.
    const Entity entity = baker.Self(object.IsTemplate() ? Place::Moving : Place::Fixed);
    EntityManager& entities = baker.Entities();
    NoteNames(*this);
    const MaterialId materialId = sharedMaterial_ ? sharedMaterial_->Id() : MaterialNamed(material);
    baker.Add(entity, MeshReference{.Mesh = SharedMesh(), .Material = materialId});
    if (keptMaterial_ || ownMesh_) baker.Add(entity, KeptCopies{keptMaterial_, ownMesh_});
    // A disabled renderer is baked all the same, with its reference switched off, so this has to
    // follow the Add of MeshReference.
    if (!Enabled()) entities.Switch<MeshReference>(entity, false);
    if (tint != Unpainted) baker.Add(entity, MeshTint{tint});
    if (object.Layer() != 0) baker.Add(entity, MeshLayer{object.Layer()});
    if (const auto stretch = StretchOf(object, entities.Get<LocalToWorld>(entity))) baker.Add(entity, MeshStretch{*stretch});
    for (const auto& [name, value] : values) {
        // Inside the loop, so that a renderer without values gets no buffer.
        baker.Add<MeshValue>(entity);
        entities.Buffer<MeshValue>(entity).Add({.Name = name, .Value = value});
    }
    if (!object.IsTemplate() && !SubScene::Holds(object)) baker.Add<DrawnByItsObject>(entity);
}

// Climbs to `within` or to the root and joins the places on the way back. The result is relative
// to `within`; when that is null or no ancestor, it is the place in the world.
Placement Placement::Of(const SceneObject& object, const SceneObject* within) {
    if (&object == within) return {};
    const Placement local = InParent(object);
    return object.Parent() ? Of(*object.Parent(), within).ToWorld(local) : local;
}

Material& MeshRenderer::SharedMaterial() const { return sharedMaterial_ ? *sharedMaterial_ : Material::Find(material); }

void MeshRenderer::SetMaterial(Material& shared) {
    // Has to come before keptMaterial_ changes: ownership lasts only if the renderer's own copy is
    // set once more.
    ownsMaterial_ = ownsMaterial_ && &shared == keptMaterial_.get();
    sharedMaterial_ = shared;
    // Null for a material that no shared_ptr holds; its owner then has to keep it alive while the
    // renderer uses it.
    keptMaterial_ = shared.weak_from_this().lock();
}

Material& MeshRenderer::OwnMaterial() {
    if (!ownsMaterial_) SetMaterial(*SharedMaterial().Copy());
    // Has to follow SetMaterial, which clears the flag for a new material. Later calls return the
    // same copy until another material is set.
    ownsMaterial_ = true;
    return *keptMaterial_;
}

// The copy of a renderer holds on to the material of the original.
void MeshRenderer::OnPlaceChanged() {
    if (sharedMaterial_) SetMaterial(*sharedMaterial_);
}

MeshId MeshRenderer::SharedMesh() const {
    const MeshId named = MeshNamed(mesh);
    // The own copy counts only while `mesh` still names what it was made from. After a change it
    // is ignored here, and replaced by the next OwnMesh.
    return ownMesh_ && ownMesh_->Original() == named ? ownMesh_->Id() : named;
}

MeshId MeshRenderer::OwnMesh() {
    if (!ownMesh_ || ownMesh_->Original() != MeshNamed(mesh)) ownMesh_.emplace(MeshNamed(mesh));
    return ownMesh_->Id();
}

MeshBounds MeshRenderer::Bounds() const {
    const Meshes::Entry* entry = Meshes::Find(SharedMesh());
    return Placement::Of(Owner()).ToWorld(entry ? entry->Bounds : MeshBounds());
}

bool MeshRenderer::IsVisible() const {
    if (!IsShown(*this) || !Meshes::Has(SharedMesh())) return false;
    const MeshBounds bounds = Bounds();
    // Tests a sphere around the bounds, so something just outside the picture, or behind a wall,
    // may count as visible.
    const auto sees = [&](const SceneCamera* camera) {
        return camera && HasLayer(camera->cullingMask, Owner().Layer()) &&
               ViewVolume(camera->View().ViewProjection()).Touches(bounds.Center, bounds.Radius);
    };
    return sees(SceneCamera::Main(GetStage())) || std::ranges::any_of(SceneCamera::WithTarget(GetStage()), sees);
}

InstanceDraft MeshRenderer::DraftFor(MeshList& list) const {
    const Material* shared = sharedMaterial_.Get();
    InstanceDraft draft =
        shared ? InstanceDraft(list, SharedMesh(), *shared) : InstanceDraft(list, SharedMesh(), MaterialNamed(material));
    if (draft.HasToWarn()) NoteNames(*this);
    if (tint != Unpainted) draft.Paint(tint);
    for (const auto& [name, value] : values) draft.Set(name, value);
    return draft;
}

}  // namespace engine
