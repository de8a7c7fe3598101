/*
 * Lays out a city's grid: each cell gets a block, a piece of river or an override, and then the
 * edge pieces that belong there. Run() goes through the columns, notes the shift of each, and adds
 * one entry per cell to blocks_; LinkNeighbours() follows when all are in, because it reads both.
 * Chance comes from the city's generator, so the order of the draws is part of the result. Missing
 * templates are counted on the way and reported once at the end.
 */
#include "game/generator/grid/GridPass.h"

#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/generator/Block.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/PopulationControl.h"
#include "game/generator/Regions.h"
#include "game/generator/StreetMeasures.h"

namespace game {

GridPass::GridPass(CityGen& city) : city_(city) {
    // Draws an inner column, 1 to 3 out of five, which takes at least three columns. The draw does
    // not ask for AddRiver, so it is made with or without a river.
    if (city.RiverPositionRandom && city.gridX > 2) city.RiverPositionX = city.random.NextInt(1, city.gridX - 1);
    // It has two ends, each in a row of its own.
    if (city.AddRiver && city.gridZ > 1 && (!city.RiverPositionRandom || city.gridX > 2)) river_ = city.RiverPositionX;
    // The indices into the city's own list are kept, since they end up in _Region.
    for (size_t i = 0; i < city._regions.size(); ++i) {
        if (city._regions[i] && !city._regions[i]->Blocks.empty()) regions_.push_back(static_cast<int>(i));
    }
}

void GridPass::Run() {
    for (int x = 0; x < city_.gridX; ++x) {
        const int choice = std::array{-1, 1, 0}[static_cast<size_t>(city_.random.NextInt(0, 3))];
        // The last column has no neighbour that could make up for its shift.
        const bool mayShift = x % 2 == 1 && x != city_.gridX - 1;
        // Only odd columns shift, so two neighbours never both do. An offset of 80 gives -40, 0 or
        // 40; one of 75.5 is cut to 75 and gives 37 in either direction, as the division cuts
        // towards zero.
        const int stagger = mayShift ? choice * static_cast<int>(city_.gridOffset) / 2 : 0;
        city_.staggerOffsetDict[x] = stagger;
        for (int z = 0; z < city_.gridZ; ++z) {
            const Vec3 unshifted = city_.Owner().Position() + city_.gridOrigin + Vec3(x, 0, z) * city_.gridOffset;
            const auto shift = static_cast<float>(stagger);
            const CityGen::OverrideClass* next =
                nextOverride_ < city_.Overrides.size() ? &city_.Overrides[nextOverride_] : nullptr;
            // Only the first unused override is compared. One that is out of order, outside the
            // grid or the second for its cell never matches and holds up all that follow; they are
            // reported after the loop.
            if (next && (next->GridXPosition != x || next->GrivdZPosition != z)) next = nullptr;
            if (next) ++nextOverride_;
            // An override takes precedence over the river in its cell.
            PlaceCell({x, z, unshifted, unshifted + Forward * shift, shift, next, /*HasRiver=*/river_ == x && !next});
        }
    }
    for (; nextOverride_ < city_.Overrides.size(); ++nextOverride_) {
        const CityGen::OverrideClass& left = city_.Overrides[nextOverride_];
        Log::Error("{}: the override of column {}, row {} was not used. Sort the overrides by column and row, within the grid.",
                   city_.Name(), left.GridXPosition, left.GrivdZPosition);
    }
    if (missing_ > 0) {
        Log::Error(
            "{}: {} pieces are missing. Look for empty templates in its cityPerimeterPrefabs and Overrides, and in the "
            "Blocks of its regions.",
            city_.Name(), missing_);
    }
    LinkNeighbours();
}

// What is left to chance is drawn for every cell, used or not: that keeps the rest of the city as it is when an override
// changes.
void GridPass::PlaceCell(const Cell& cell) {
    const Quat rotation = Angle(static_cast<size_t>(city_.random.NextInt(0, 3)));
    const int region = PickFrom(regions_, city_.random);
    const Ref<SceneObject>& original = PickFrom(city_._regions[static_cast<size_t>(region)]->Blocks, city_.random);

    _block* block = nullptr;
    if (cell.Override) Place(cell.Override->Block, city_.GeneratedBlocks, cell.Middle, cell.Override->GridRotation);
    else if (cell.HasRiver) PlaceRiver(cell);
    else block = PlaceBlock(cell, original, rotation, region);
    // Null is stored as well, for a river, an override or a template without a _block: BlockAt()
    // relies on one entry per cell.
    blocks_.push_back(block);

    PlaceEdge(cell);
    PlaceGaps(cell);
    if (city_.hasBeach && cell.X == city_.gridX - 1) PlaceBeach(cell);
    if (block && !city_._blockPopulationData.empty()) block->chosenMap = PickFrom(city_._blockPopulationData, city_.random);
}

SceneObject& GridPass::Place(const Ref<SceneObject>& original, const Ref<SceneObject>& parent, const Vec3& position,
                             const Quat& rotation) {
    if (!original) ++missing_;
    SceneObject& placed = original ? city_.GetStage().Copy(*original, &*parent) : city_.GetStage().Create("Missing", &*parent);
    placed.SetPositionAndRotation(position, rotation);
    return placed;
}

// Its ends lie at the first and at the last row; those of a shifted column reach out of the city, or end within it.
void GridPass::PlaceRiver(const Cell& cell) {
    const CityGen::CityPerimeterPrefabs& pieces = city_.cityPerimeterPrefabs;
    // The constructor allows a river only from two rows on, so no cell is both first and last.
    const bool isFirst = cell.Z == 0, isLast = cell.Z == city_.gridZ - 1;
    if (!isFirst && !isLast) {
        Place(AnyOf(pieces.Rivermiddle), city_.GeneratedBlocks, cell.Middle, city_.Owner().Rotation());
        return;
    }
    // A shift of 40 moves the column upwards: its first end then lies within the city and takes
    // the inner piece, while its last reaches out and takes the outer one.
    const bool reachesOut = isFirst ? cell.Stagger < 0 : cell.Stagger > 0;
    const Ref<SceneObject>& end = cell.Stagger == 0 ? pieces.RiverEnd
                                  : reachesOut      ? pieces.RiverEndOuter
                                                    : pieces.RiverEndInner;
    Place(end, city_.GeneratedBlocks, cell.Middle, Angle(isFirst ? 2 : 0));
}

_block* GridPass::PlaceBlock(const Cell& cell, const Ref<SceneObject>& original, const Quat& rotation, int region) {
    SceneObject& placed = Place(original, city_.GeneratedBlocks, cell.Middle, rotation);
    if (!placed.Get<_block>()) {
        Log::Error("{}: it has no streets. Put a _block on the root of its template.", PathInScene(placed));
        // The copy stays in the scene; it is merely left out of blocks_.
        return nullptr;
    }
    _block& block = *placed.Get<_block>();
    block._Region = region;
    block.block_rotation = ToEuler(rotation);
    block.city_grid_x = cell.X, block.city_grid_z = cell.Z;
    block.length = city_.gridOffset;

    SceneObject& border = city_.GetStage().Create("Border", &placed);
    // Undoes the turn of the block, so that an index stands for the same direction whichever way
    // the block faces.
    border.SetRotation(Identity);
    for (int i = 0; i < 9; ++i) {
        SceneObject& object = city_.GetStage().Create("BorderPoint", &border);
        // The index runs along z first: 0 lies at x -1, z -1, 4 in the middle, and 5 at x 0, z 1.
        // The cast to locationDescrip below depends on this order.
        object.SetLocalPosition(Vec3(i / 3 - 1, 0, i % 3 - 1) * StreetMeasures::PointDistance);
        BlockBorderPoint& point = object.Add<BlockBorderPoint>();
        point.index = i;
        point.location = static_cast<BlockBorderPoint::locationDescrip>(i);
        point.block = block;
        point.myCity = city_;
        block.borderPoint.emplace_back(point);
    }
    return &block;
}

// With five rows, column 2, row 3 is entry 13. Cells inside the grid can be asked for only once
// Run() has been through all of them.
_block* GridPass::BlockAt(int x, int z) const {
    const bool isInside = x >= 0 && x < city_.gridX && z >= 0 && z < city_.gridZ;
    return isInside ? blocks_[static_cast<size_t>(x * city_.gridZ + z)] : nullptr;
}

// Beside a column that is shifted against its own, a block has two neighbours, each for half of its side.
void GridPass::LinkNeighbours() const {
    for (_block* block : blocks_) {
        if (!block) continue;
        const int x = block->city_grid_x, z = block->city_grid_z;
        block->top_block = BlockAt(x, z + 1);
        block->bottom_block = BlockAt(x, z - 1);
        const auto link = [&](int column, Ref<_block>& beside, Ref<_block>& above, Ref<_block>& below) {
            // Outside the grid there is no stagger to look up, and at() would throw.
            if (column < 0 || column >= city_.gridX) return;
            // Columns of unequal shift lie half a block apart. If the neighbour is 40 higher, its
            // cell z is the upper one and z - 1 the lower; if it is 40 lower, z + 1 is the upper
            // one and z the lower.
            const int shift = StaggerOf(column) - StaggerOf(x);
            if (shift == 0) beside = BlockAt(column, z);
            else above = BlockAt(column, shift > 0 ? z : z + 1), below = BlockAt(column, shift > 0 ? z - 1 : z);
        };
        link(x - 1, block->left_block, block->left_top_block, block->left_bottom_block);
        link(x + 1, block->right_block, block->right_top_block, block->right_bottom_block);
        for (const Ref<_block>& neighbour :
             {block->top_block, block->bottom_block, block->left_block, block->left_top_block, block->left_bottom_block,
              block->right_block, block->right_top_block, block->right_bottom_block}) {
            // Rivers, overrides and places outside the grid are null here and do not count as
            // neighbours.
            if (neighbour) block->nearbyBlocks.push_back(neighbour);
        }
    }
}

}  // namespace game
