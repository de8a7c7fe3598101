/*
 * Takes a chosen template from ghost to grid. UpdatePos and RotateSegment move the ghost and end
 * in OnTilePosChanged, which undoes the last preview and shows the next; PlaceSegment works out
 * the same plan again and carries it out. Reshaped turns a set of open sides into a piece and its
 * rotation, both for the new tile and, through ChangeOf, for tiles that lie there. A tile is not
 * reshaped in place but destroyed and created anew, so pointers to it end with Apply.
 */
#include "city/demos/tiles/RuntimeRoadTilePlacer.h"

#include "city/demos/tiles/RuntimeSegment.h"
#include "city/road/PositionHelper.h"
#include "engine/scene/Describe.h"

namespace city::tiles {

using namespace FlagUtils;

ASSET(TileGameSettings) {
    using T = TileGameSettings;
    field("collisionTileType", &T::collisionTileType).Label("On another tile").Help("Whether a tile can be placed on others");
    field("autoRecalcNeighbors", &T::autoRecalcNeighbors)
        .Label("Roads join")
        .Help("A tile that is placed takes the shape that joins its neighbours, and they open towards it");
    field("autoRecalcAfterDestroy", &T::autoRecalcAfterDestroy)
        .Label("Roads close")
        .Help("When a tile is removed, its neighbours close the side where it was");
    field("showRecalculatedPreviewTile", &T::showRecalculatedPreviewTile)
        .Label("Show what changes")
        .Help("The ghost shows whether it can stand, and hides what it replaces");
    field("showRecalculatedNeigbourPreviewTile", &T::showRecalculatedNeigbourPreviewTile)
        .Label("Show new shapes")
        .ShowIf("showRecalculatedPreviewTile")
        .Help("Ghosts also show the shapes that the tile and its neighbours will take");
}

COMPONENT(RuntimeRoadTilePlacer) {
    using T = RuntimeRoadTilePlacer;
    field("tilesParent", &T::tilesParent).Help("Placed tiles lie below it");
    field("gridBounds", &T::gridBounds);
    field("gridView", &T::gridView);
    field("tileGrid", &T::tileGrid);
    field("tileFactory", &T::tileFactory);
    field("previewService", &T::previewService);
    field("tileGameSettings", &T::tileGameSettings);
}

namespace {

// The number of sides settles the type except when there are two. Left and Right (1 + 4 = 5)
// turned by half give 5 again, so they make a Straight; Left and Top (1 + 2 = 3) give 12 and make
// a Turn. No sides give Default, which Reshaped takes as no piece to change to.
PrefabType PieceWith(ConnectDirection sides) {
    switch (CountFlags(sides)) {
        case 1:
            return PrefabType::DeadEnd;
        case 2:
            return sides == GetOppositeFlag(sides) ? PrefabType::Straight : PrefabType::Turn;
        case 3:
            return PrefabType::TCross;
        case 4:
            return PrefabType::Cross;
        default:
            return PrefabType::Default;
    }
}

// visit(ConnectDirection side, RuntimeRoadTile& tile), for what lies at each side of each cell, but for what is leaving.
template <typename Visit>
void EachNeighbour(const TileGrid& grid, const Footprint& area, std::span<RuntimeRoadTile* const> leaving, const Visit& visit) {
    // Cells inside the area are looked up as well, so a tile in the area that is not leaving is
    // visited too, and a tile that touches several cells is visited for each of them.
    area.Each([&](Int2 cell) {
        for (const ConnectDirection side : EachSide) {
            RuntimeRoadTile* tile = grid.TryToGetTile(cell + GetDirectionOffset(side));
            if (tile && std::ranges::find(leaving, tile) == leaving.end()) visit(side, *tile);
        }
    });
}

Footprint AreaOf(const RuntimeRoadTile& tile) { return {tile.LeftBottom(), tile.CurrentCellSize()}; }

}  // namespace

void RuntimeRoadTilePlacer::SelectTile(RuntimeRoadTile& prefab) {
    UnselectTile();
    selected_ = &previewService->CreatePreview(prefab, PreviewService::Kind::Placed);
}

void RuntimeRoadTilePlacer::UnselectTile() {
    ResetOverlappedView();
    // With no cell remembered, the next UpdatePos counts as a move even when the pointer has
    // stayed in its cell, so a newly chosen ghost gets its position.
    currentLeftBottom_.reset();
    if (selected_) previewService->DestroyPreview(*std::exchange(selected_, nullptr));
}

void RuntimeRoadTilePlacer::SetPlacingType(PlacingType newPlacingType) {
    placingType_ = newPlacingType;
    gridView->SetPlacingType(newPlacingType);
}

void RuntimeRoadTilePlacer::UpdatePos(const Vec3& position) {
    const Int2 size = selected_ ? selected_->CurrentCellSize() : Int2(1);
    const Int2 cell = PositionHelper::GetLeftBottomCellFromObjectPosition(position, size, tileGrid->TileSize());
    // To a cell in its middle: an even number of cells has none, but the lines of the grid must lie between cells.
    gridView->SetPosition(PositionHelper::TileToWorld(cell + (size - 1) / 2, tileGrid->TileSize()));
    // Moves within one cell end here, so previews are built again only when the cell changes. An
    // empty currentLeftBottom_ equals no cell.
    if (std::exchange(currentLeftBottom_, cell) == cell) return;
    if (selected_) selected_->Position = PositionHelper::GetObjectPositionFromLeftBottomCell(cell, size, tileGrid->TileSize());
    OnTilePosChanged();
}

// Needs a selected tile. The lower left cell is read before the turn and kept: a tile of 2 by 1
// cells then covers 1 by 2 from the same cell, and its centre moves.
void RuntimeRoadTilePlacer::RotateSegment() {
    // A tile that is longer than wide would otherwise stand between two cells.
    const Int2 cell = selected_->LeftBottom();
    selected_->Rotation = selected_->Rotation * GetRotation(1);
    selected_->Position =
        PositionHelper::GetObjectPositionFromLeftBottomCell(cell, selected_->CurrentCellSize(), tileGrid->TileSize());
    OnTilePosChanged();
}

bool RuntimeRoadTilePlacer::CanPlace() const {
    const bool isForbidden =
        tileGameSettings->collisionTileType == CollisionTileType::Forbid && !tileGrid->GetTiles(SelectedArea()).empty();
    return !isForbidden && gridBounds->IsAvailable(SelectedArea());
}

RuntimeRoadTilePlacer::Plan RuntimeRoadTilePlacer::PlanPlacing() const {
    RuntimeRoadTile& prefab = *selected_->Prefab;
    Plan plan{.Placed = {prefab, Flat(selected_->Position), selected_->Rotation},
              .Replaced = tileGrid->GetTiles(SelectedArea())};
    // Without this switch, or for a tile that carries no road, the plan only puts the piece as
    // chosen in place of what lies there.
    if (!tileGameSettings->autoRecalcNeighbors || prefab.ConnectionFlags == ConnectDirection::None) return plan;

    ConnectDirection joined = ConnectDirection::None;
    EachNeighbour(*tileGrid, SelectedArea(), plan.Replaced, [&](ConnectDirection side, RuntimeRoadTile& neighbour) {
        const bool opensThere = prefab.Has(RecalculationType::Self) || HasAny(selected_->CurrentFlags(), side);
        if (!opensThere || neighbour.Page != prefab.Page) return;
        joined |= side;
        if (!prefab.Has(RecalculationType::Other)) return;
        // The new tile is not in the grid yet, so FindOpenSides cannot see it and the side towards
        // it is added here. For a neighbour on the right, side is Right (4) and the neighbour
        // gains Left (1).
        const ConnectDirection sides = FindOpenSides(neighbour, plan.Replaced) | GetOppositeFlag(side);
        // A cell beside a rectangle touches just one of its cells, and Reshaped turns down larger
        // neighbours, so no neighbour gets two changes.
        if (std::optional<Change> change = ChangeOf(neighbour, sides)) plan.Neighbours.push_back(std::move(*change));
    });
    // With nothing to join, or no fitting piece, the tile stays as it was chosen and turned.
    if (prefab.Has(RecalculationType::Self))
        plan.Placed = Reshaped(prefab, plan.Placed.Position, plan.Placed.Rotation, joined).value_or(plan.Placed);
    return plan;
}

// Towards tiles of its page that open to it, that it opens to, or all of them when it shapes itself.
ConnectDirection RuntimeRoadTilePlacer::FindOpenSides(const RuntimeRoadTile& tile,
                                                      std::span<RuntimeRoadTile* const> leaving) const {
    ConnectDirection sides = ConnectDirection::None;
    EachNeighbour(*tileGrid, AreaOf(tile), leaving, [&](ConnectDirection side, const RuntimeRoadTile& other) {
        // A tile of several cells meets itself at its inner borders, which must not count as
        // roads.
        if (&other == &tile || other.Page != tile.Page) return;
        if (tile.Has(RecalculationType::Self) || HasAny(tile.CurrentFlags(), side) ||
            HasAny(other.CurrentFlags(), GetOppositeFlag(side)))
            sides |= side;
    });
    return sides;
}

std::optional<RuntimeRoadTilePlacer::Piece> RuntimeRoadTilePlacer::Reshaped(const RuntimeRoadTile& tile, const Vec3& position,
                                                                            const Quat& rotation,
                                                                            ConnectDirection sides) const {
    const PrefabType type = PieceWith(sides);
    // A Default tile never counts as fitting, so it gives way to a piece with a type even when its
    // sides match already.
    const bool fits = sides == tile.FlagsAt(rotation) && tile.PrefabType != PrefabType::Default;
    if (type == PrefabType::Default || fits) return std::nullopt;
    // Only single cells take each other's place.
    RuntimeRoadTile* prefab = tileFactory->Container(tile.Page).GetPrefab(type);
    if (!prefab || prefab->cellSize != Int2(1) || tile.cellSize != Int2(1)) return std::nullopt;
    // A piece that keeps its type is turned on from where it stands, another one from no turn. A
    // Straight open to Top and Bottom (2 + 8 = 10) that should open to Left and Right (5) needs
    // one turn, as 10 shifted once gives 5.
    const Quat start = type == tile.PrefabType ? rotation : Identity;
    return Piece{prefab, position, start * GetRotation(GetRotationCount(sides, prefab->FlagsAt(start)))};
}

std::optional<RuntimeRoadTilePlacer::Change> RuntimeRoadTilePlacer::ChangeOf(RuntimeRoadTile& neighbour,
                                                                             ConnectDirection sides) const {
    if (!neighbour.Has(RecalculationType::ByNeighbor)) return std::nullopt;
    const SceneObject& object = neighbour.Owner();
    const std::optional<Piece> piece = Reshaped(neighbour, object.Position(), object.Rotation(), sides);
    return piece ? std::optional(Change{neighbour, *piece}) : std::nullopt;
}

// What is seen of the plan.

void RuntimeRoadTilePlacer::OnTilePosChanged() {
    ResetOverlappedView();
    if (placingType_ == PlacingType::Remove) gridView->SetRemoveColor(Pointed());
    if (placingType_ == PlacingType::Add && selected_) ShowSelected();
}

void RuntimeRoadTilePlacer::ShowSelected() {
    constexpr float PreviewTileYOffset = 0.2f;  // metres above a tile that must not be replaced
    const bool forbids = tileGameSettings->collisionTileType == CollisionTileType::Forbid;
    const bool canPlace = CanPlace();
    selected_->IsVisible = true;
    selected_->Position.y = forbids && !tileGrid->GetTiles(SelectedArea()).empty() ? PreviewTileYOffset : 0;
    // It turns red only where it cannot stand, and then only under Forbid or with the preview
    // switched on. With Replace and no preview it keeps its available look even beyond the map.
    selected_->SwitchAvailableState(canPlace || !(forbids || tileGameSettings->showRecalculatedPreviewTile));
    if (canPlace && tileGameSettings->showRecalculatedPreviewTile) ShowPlan();
}

void RuntimeRoadTilePlacer::ShowPlan() {
    const Plan plan = PlanPlacing();
    for (RuntimeRoadTile* tile : plan.Replaced) Hide(*tile);
    if (!tileGameSettings->showRecalculatedNeigbourPreviewTile) return;
    const auto show = [this](const Piece& piece, PreviewService::Kind kind) {
        ghosts_.push_back(&previewService->CreatePreview(*piece.Prefab, kind, piece.Position, piece.Rotation));
    };
    selected_->IsVisible = false;
    show(plan.Placed, PreviewService::Kind::Placed);
    for (const Change& change : plan.Neighbours) {
        Hide(*change.Tile);
        show(change.Becomes, PreviewService::Kind::Neighbour);
    }
}

void RuntimeRoadTilePlacer::Hide(RuntimeRoadTile& tile) {
    tile.SwitchVisibleState(false);
    hiddenTiles_.emplace_back(tile);
}

void RuntimeRoadTilePlacer::ResetOverlappedView() {
    for (const Ref<RuntimeRoadTile>& tile : std::exchange(hiddenTiles_, {})) {
        if (tile) tile->SwitchVisibleState(true);
    }
    for (const PreviewMesh* ghost : std::exchange(ghosts_, {})) previewService->DestroyPreview(*ghost);
}

// Changes of the network.

bool RuntimeRoadTilePlacer::PlaceSegment() {
    if (!CanPlace()) return false;
    const Plan plan = PlanPlacing();
    ResetOverlappedView();
    selected_->IsVisible = false;  // until the pointer enters another cell
    // Replaced tiles must leave first, as AddSegment turns down a tile when one of its cells is
    // taken.
    for (RuntimeRoadTile* tile : plan.Replaced) Remove(*tile);
    for (const Change& change : plan.Neighbours) Apply(change);
    AddSegment(CreateTile(plan.Placed));
    Changed();
    return true;
}

RuntimeRoadTile* RuntimeRoadTilePlacer::Pointed() const {
    // Roads beyond the map are listed in the same grid but fail this test, so the player cannot
    // remove them.
    const bool isOnMap = currentLeftBottom_ && gridBounds->IsAvailable(*currentLeftBottom_);
    return isOnMap ? tileGrid->TryToGetTile(*currentLeftBottom_) : nullptr;
}

bool RuntimeRoadTilePlacer::RemoveSegment() {
    RuntimeRoadTile* tile = Pointed();
    if (!tile) return false;
    const Footprint area = AreaOf(*tile);
    Remove(*tile);
    CloseAround(area);
    // The pointer has not moved, so UpdatePos would not refresh what is shown for this cell.
    OnTilePosChanged();
    Changed();
    return true;
}

void RuntimeRoadTilePlacer::CloseAround(const Footprint& area) {
    if (!tileGameSettings->autoRecalcAfterDestroy) return;
    EachNeighbour(*tileGrid, area, {}, [this](ConnectDirection side, RuntimeRoadTile& neighbour) {
        // Take a Straight open to Left and Right whose right neighbour has gone: side is Left, so
        // its opposite, Right, is taken off, and Left alone makes a DeadEnd. A DeadEnd that loses
        // its one side keeps its shape, as PieceWith has no piece without sides.
        const ConnectDirection left = neighbour.CurrentFlags() & ~GetOppositeFlag(side);
        // Apply puts the new piece into the same cell, and EachNeighbour looks up each cell
        // afresh, so the grid may change during the walk.
        if (const std::optional<Change> change = ChangeOf(neighbour, left)) Apply(*change);
    });
}

void RuntimeRoadTilePlacer::JoinOutside(RuntimeRoadTile& tile) {
    if (std::ranges::find(outside_, tile.LeftBottom()) == outside_.end()) outside_.push_back(tile.LeftBottom());
    if (AddSegment(tile) && tileGameSettings->autoRecalcNeighbors) {
        EachNeighbour(*tileGrid, AreaOf(tile), {}, [&](ConnectDirection side, RuntimeRoadTile& neighbour) {
            if (neighbour.Page != tile.Page || !HasAny(tile.CurrentFlags(), side)) return;
            // Unlike in PlanPlacing, the tile is in the grid by now, so FindOpenSides meets it and
            // no side has to be added by hand.
            if (const std::optional<Change> change = ChangeOf(neighbour, FindOpenSides(neighbour, {}))) Apply(*change);
        });
    }
    Changed();
}

void RuntimeRoadTilePlacer::PartFromOutside(const RuntimeRoadTile& tile) {
    std::erase(outside_, tile.LeftBottom());
    // The tile is only taken off the grid, not destroyed, so its area can still be read to close
    // its neighbours.
    tileGrid->RemoveSegment(tile);
    CloseAround(AreaOf(tile));
    Changed();
}

// An older board doesn't say it, but its roads do.
bool RuntimeRoadTilePlacer::WasOutside(const RuntimeRoadTile& tile) const {
    bool isOpen = std::ranges::find(outside_, tile.LeftBottom()) != outside_.end();
    EachNeighbour(*tileGrid, AreaOf(tile), {}, [&](ConnectDirection side, const RuntimeRoadTile& neighbour) {
        isOpen |= HasAny(neighbour.CurrentFlags(), GetOppositeFlag(side));
    });
    return isOpen;
}

bool RuntimeRoadTilePlacer::AddSegment(RuntimeRoadTile& tile) {
    // One taken cell is enough to refuse, and then neither the segment nor the grid is touched.
    if (!tileGrid->GetTiles(AreaOf(tile)).empty()) return false;
    tile.runtimeSegment->PlaceSegment();
    tileGrid->AddSegment(tile);
    return true;
}

// A tile is kept as its template's file, its lower left cell and its quarter turns; a road beyond the map as its first cell.
Json RuntimeRoadTilePlacer::Board() const {
    std::vector<Json> tiles;
    for (const RuntimeRoadTile* tile : tilesParent->GetAllInChildren<RuntimeRoadTile>()) {
        const RuntimeRoadTile* prefab = tileFactory->Container(tile->Page).GetPrefab(tile->PrefabType, tile->Variant);
        if (!prefab) continue;
        const Int2 cell = tile->LeftBottom();
        // An angle just under a full turn, such as 359.9, rounds to 4 and becomes 0.
        const long turns = std::lround(tile->Owner().EulerAngles().y / 90) % 4;
        tiles.push_back(
            Json::Object({{"tile", Assets::TemplatePath(prefab->Owner())}, {"x", cell.x}, {"y", cell.y}, {"turns", turns}}));
    }
    for (const Int2& cell : outside_) tiles.push_back(Json::Object({{"outside", true}, {"x", cell.x}, {"y", cell.y}}));
    return Json::Array(std::move(tiles));
}

// Pieces were kept in their final shape, so none is reshaped here, and Changed is not raised.
// Tiles that lie there already stay, and of two entries for the same cell the first one wins.
void RuntimeRoadTilePlacer::Lay(const Json& board) {
    for (const Json& kept : board.Items()) {
        RuntimeRoadTile* prefab = tileFactory->FindPrefab(kept["tile"].AsText().value_or(""));
        const std::optional<int> x = kept["x"].AsInt(), y = kept["y"].AsInt();
        if (x && y && kept["outside"].AsBool().value_or(false)) outside_.emplace_back(*x, *y);
        if (!prefab || !x || !y) continue;
        const Quat rotation = GetRotation(kept["turns"].AsInt().value_or(0));
        // The kept cell is the lower left one of the turned tile, so the size must be that after
        // turning as well.
        const Footprint area{{*x, *y}, prefab->CellSizeAt(rotation)};
        if (!gridBounds->IsAvailable(area) || !tileGrid->GetTiles(area).empty()) continue;
        const Vec3 place =
            PositionHelper::GetObjectPositionFromLeftBottomCell(area.LeftBottom, area.Size, tileGrid->TileSize());
        AddSegment(CreateTile({prefab, place, rotation}));
    }
}

// Position and turn are set before the tile goes to AddSegment, which works out its cells from
// them.
RuntimeRoadTile& RuntimeRoadTilePlacer::CreateTile(const Piece& piece) const {
    RuntimeRoadTile& tile = tileFactory->InstantiateTile(*piece.Prefab, tilesParent.Get());
    tile.Owner().SetPositionAndRotation(piece.Position, piece.Rotation);
    return tile;
}

// The old tile must free the cell before the new piece can be listed. Becomes has its own position
// and turn, so it does not need the old tile any more.
void RuntimeRoadTilePlacer::Apply(const Change& change) {
    Remove(*change.Tile);
    AddSegment(CreateTile(change.Becomes));
}

void RuntimeRoadTilePlacer::Remove(RuntimeRoadTile& tile) {
    tile.runtimeSegment->RemoveSegment();
    tileGrid->RemoveSegment(tile);
    TileFactory::DestroyTile(tile);
}

}  // namespace city::tiles
