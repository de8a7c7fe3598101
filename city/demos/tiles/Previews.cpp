/*
 * Draws the road meshes of tile templates as ghosts, anew in each frame. PreviewService copies the
 * material once for each Kind in OnCreate and shares that copy among the ghosts of the kind.
 * OnCreate must therefore run before CreatePreview, since a ghost reads its material's colour when
 * it is made.
 */
#include "city/demos/tiles/Previews.h"

#include "city/road/PositionHelper.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"

namespace city::tiles {

COMPONENT(PreviewService) {
    field("previewMaterial", &PreviewService::previewMaterial).Help("A see-through one");
    field("renderLayer", Named<Layers::Names>(&PreviewService::renderLayer));
}

PreviewMesh::PreviewMesh(RuntimeRoadTile& prefab, std::shared_ptr<Material> material)
    : Prefab(prefab), material_(std::move(material)), alpha_(material_->BaseColor().A) {}

Int2 PreviewMesh::LeftBottom() const {
    return PositionHelper::GetLeftBottomCellFromObjectPosition(Position, CurrentCellSize(), Prefab->TileSize());
}

void PreviewMesh::SwitchAvailableState(bool available) {
    Color color = available ? AvailableColor : NotAvailableColor;
    // Keeps the opacity read at construction, as the alpha of the two colours would replace it.
    // Ghosts made after a tint thus still read the right one.
    color.A = alpha_;
    material_->Set(StandardValue::BaseColor, color);
}

void PreviewMesh::Draw(int layer) const {
    // A template without a view or renderers has no mesh to draw, so its ghost stays unseen.
    if (!IsVisible || !Prefab || !Prefab->runtimeRoadTileView || Prefab->runtimeRoadTileView->renders.empty()) return;
    DrawThisFrame({.Mesh = Prefab->runtimeRoadTileView->renders.front()->SharedMesh(),
                   .Material = material_->Id(),
                   .Place = Placement::Of(Position, Rotation),
                   .Layer = layer});
}

void PreviewService::OnCreate() {
    for (std::shared_ptr<Material>& material : materials_) material = Material::Find(previewMaterial).Copy();
}

PreviewMesh& PreviewService::CreatePreview(RuntimeRoadTile& prefab, Kind kind, const Vec3& position, const Quat& rotation) {
    // Held by pointer, so the returned reference outlives growth of the list, until
    // DestroyPreview.
    PreviewMesh& preview =
        *previews_.emplace_back(std::make_unique<PreviewMesh>(prefab, materials_[static_cast<size_t>(kind)]));
    preview.Position = position;
    preview.Rotation = rotation;
    return preview;
}

void PreviewService::DestroyPreview(const PreviewMesh& preview) {
    // Found by address; a ghost that is not in the list changes nothing.
    std::erase_if(previews_, [&](const std::unique_ptr<PreviewMesh>& own) { return own.get() == &preview; });
}

void PreviewService::OnLateFrame() {
    for (const std::unique_ptr<PreviewMesh>& preview : previews_) preview->Draw(renderLayer);
}

}  // namespace city::tiles
