#pragma once

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Component.h"

#include <string>

namespace engine {

class Baker;
class InstanceDraft;
class MeshList;

// Gives its object a mesh, which is drawn while this is on and the object is active. Baked, the object's entity gets a
// MeshReference; that is drawn in the object's place for templates and below a SubScene.
class MeshRenderer final : public Component {
public:
    std::string mesh;
    std::string material;  // none: the colours of the mesh
    Color tint{1, 1, 1, 1};
    NamedValues values;  // of this one alone: values["_Steering"] = 0.3f;
    uint32_t whole = 0;  // see InstanceDraft::SetWhole

    // The material that it is drawn with: a change shows on all that share it.
    Material& SharedMaterial() const;
    void SetMaterial(Material& shared);  // in place of the named one; a copy lives as long as it is used here
    Material& OwnMaterial();             // on first use a copy, which goes with the renderer

    MeshId SharedMesh() const;
    MeshId OwnMesh();  // on first use a copy, which goes with the renderer; see Meshes::MoveVertices

    MeshBounds Bounds() const;  // in the world
    bool IsVisible() const;     // it is in the view of a camera that is on, hidden by something or not

    // For drawers: its look, without a place.
    InstanceDraft DraftFor(MeshList& list) const;

    void Bake(Baker& baker) const;
    void OnPlaceChanged() override;

private:
    friend void DescribeFields(FieldList<MeshRenderer>&);
    Ref<Material> sharedMaterial_;
    std::shared_ptr<Material> keptMaterial_;
    bool ownsMaterial_ = false;
    std::optional<MeshCopy> ownMesh_;
};

}  // namespace engine
