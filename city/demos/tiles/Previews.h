#pragma once

#include "city/demos/tiles/RuntimeRoadTile.h"

#include <memory>

namespace city::tiles {

// The ghost of a tile: no scene object, but the road of a template that is drawn at a place.
class PreviewMesh {
public:
    PreviewMesh(RuntimeRoadTile& prefab, std::shared_ptr<Material> material);

    Ref<RuntimeRoadTile> Prefab;
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    bool IsVisible = true;
    Color AvailableColor{1, 1, 1, 1}, NotAvailableColor{1, 0, 0, 1};  // as opaque as the material was

    Int2 CurrentCellSize() const { return Prefab->CellSizeAt(Rotation); }
    Int2 LeftBottom() const;
    ConnectDirection CurrentFlags() const { return Prefab->FlagsAt(Rotation); }
    void SwitchAvailableState(bool available);  // also tints the other ghosts of its kind
    void Draw(int layer) const;                 // in this frame

private:
    std::shared_ptr<Material> material_;
    float alpha_;
};

// Draws all ghosts that it has made and not destroyed.
class PreviewService : public Component {
public:
    enum class Kind : uint8_t { Placed, Neighbour };  // the tile that would be placed, or one that would change for it

    std::string previewMaterial;  // see-through; each kind of ghost has a copy
    int renderLayer = 0;

    PreviewMesh& CreatePreview(RuntimeRoadTile& prefab, Kind kind, const Vec3& position = Zero,
                               const Quat& rotation = Identity);
    void DestroyPreview(const PreviewMesh& preview);
    size_t Count() const { return previews_.size(); }

    void OnCreate() override;
    void OnLateFrame() override;

private:
    std::vector<std::unique_ptr<PreviewMesh>> previews_;
    std::shared_ptr<Material> materials_[2];  // by Kind
};

}  // namespace city::tiles
