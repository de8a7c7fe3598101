/*
 * Describes a placeable road tile and works out what depends on its rotation, while its view
 * tints, hides and re-dresses the renderers. Complete fills in missing references from the same
 * object and tells whether the tile can be placed, so it belongs before any use of them. The view
 * remembers its current tint state and its original materials, and both decide what later calls
 * do.
 */
#include "city/demos/tiles/RuntimeRoadTile.h"

#include "city/demos/tiles/RuntimeSegment.h"
#include "city/road/PositionHelper.h"
#include "engine/base/Log.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"

namespace city::tiles {

ASSET(TileSettings) { field("tileSize", &TileSettings::tileSize).Range(1, 1000).Unit("m"); }

COMPONENT(RuntimeRoadTileView) {
    field("renders", &RuntimeRoadTileView::renders)
        .Help("The first one is the road, of which ghosts and icons are made. None: all of its object");
    field("Preview", &RuntimeRoadTileView::Preview).Help("Its tints let the ground shine through");
}

COMPONENT(RuntimeRoadTile) {
    using T = RuntimeRoadTile;
    field("tileSettings", &T::tileSettings);
    field("runtimeSegment", &T::runtimeSegment);
    field("runtimeRoadTileView", &T::runtimeRoadTileView);
    field("cellSize", &T::cellSize).Range(1, 100).Help("Cells along its own x and z");
    field("PrefabType", &T::PrefabType);
    field("ConnectionFlags", &T::ConnectionFlags).Help("The sides with road: 1 left, 2 top, 4 right, 8 bottom, or their sum");
    field("RecalculationType", &T::RecalculationType)
        .Help("1 takes the shape that fits its neighbours, 2 shapes them, 4 is shaped by them, or a sum. For single cells");
    field("ID", &T::ID).Hidden();
    field("Variant", &T::Variant).Hidden();
    field("Page", &T::Page).Hidden();
}

void RuntimeRoadTileView::FindRenders() {
    renders.clear();
    for (MeshRenderer* render : Owner().GetAllInChildren<MeshRenderer>()) renders.emplace_back(render);
}

void RuntimeRoadTileView::SwitchVisibleState(bool isVisible) {
    for (const Ref<MeshRenderer>& render : renders) render->SetEnabled(isVisible);
}

void RuntimeRoadTileView::SwitchAvailableState(bool available) {
    constexpr float PreviewAlpha = 200 / 255.0f;
    // Stores the new state and stops if it is the old one. Renderers that join the list later
    // therefore keep their own tint until the state changes.
    if (std::exchange(currentAvailable_, available) == available) return;
    // Refused tiles are see-through in any case, at about 0.78; available ones only with Preview
    // set, and otherwise opaque.
    const Color tint = available ? Rgb(0xFFFFFF, Preview ? PreviewAlpha : 1) : Rgb(0xFF0000, PreviewAlpha);
    for (const Ref<MeshRenderer>& render : renders) render->values[StandardValue::BaseColor] = tint;
}

void RuntimeRoadTileView::SetMaterial(Material& material) {
    // Only the first call after a reset records the materials. A second SetMaterial would
    // otherwise save the temporary one as the original.
    const bool isFirst = sourceMaterials_.empty();
    for (const Ref<MeshRenderer>& render : renders) {
        if (isFirst) sourceMaterials_.emplace_back(render->SharedMaterial());
        render->SetMaterial(material);
    }
}

void RuntimeRoadTileView::ResetMaterial() {
    // Matches materials to renderers by index, so the list must keep its order and length between
    // SetMaterial and here.
    for (size_t i = 0; i < sourceMaterials_.size(); ++i) renders[i]->SetMaterial(*sourceMaterials_[i]);
    // Emptying it lets the next SetMaterial record again, and makes a second reset do nothing.
    sourceMaterials_.clear();
}

bool RuntimeRoadTile::Complete() {
    if (!runtimeSegment) runtimeSegment = Owner().Get<RuntimeSegment>();
    if (!runtimeRoadTileView) runtimeRoadTileView = Owner().Get<RuntimeRoadTileView>();
    // Searches only if the list is empty, so that one filled by hand keeps its choice and its
    // first entry, the road.
    if (runtimeRoadTileView && runtimeRoadTileView->renders.empty()) runtimeRoadTileView->FindRenders();
    // A view is not required: a tile without one can be placed, and SwitchVisibleState then does
    // nothing.
    if (tileSettings && runtimeSegment) return true;
    Log::Error("{}: this road tile cannot be placed. Give it {}", Name(), tileSettings ? "a RuntimeSegment" : "tileSettings");
    return false;
}

Int2 RuntimeRoadTile::CellSizeAt(const Quat& rotation) const {
    // An odd number of quarter turns swaps the sides: 2 by 1 cells become 1 by 2, and after a half
    // turn they are 2 by 1 again.
    return FlagUtils::QuarterTurnsOf(rotation) % 2 ? Int2(cellSize.y, cellSize.x) : cellSize;
}

ConnectDirection RuntimeRoadTile::FlagsAt(const Quat& rotation) const {
    // Works from the given rotation and not from the object's own, so a ghost can ask its template
    // about a turn that the template itself has not made.
    return FlagUtils::ShiftFlags(ConnectionFlags, FlagUtils::QuarterTurnsOf(rotation));
}

Int2 RuntimeRoadTile::LeftBottom() const {
    return PositionHelper::GetLeftBottomCellFromObjectPosition(Owner().Position(), CurrentCellSize(), TileSize());
}

void RuntimeRoadTile::SwitchVisibleState(bool isVisible) const {
    if (runtimeRoadTileView) runtimeRoadTileView->SwitchVisibleState(isVisible);
}

}  // namespace city::tiles
