#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"
#include "game/generator/Side.h"

#include <vector>

namespace game {

class BlockBorderPoint;
class PopulationControl;

// On the root of every block template.
class _block final : public Component {
public:
    // The streets inside a block. They join its middle with the middles of some sides; these are for a block that is not
    // turned.
    enum class BlockStructure : uint8_t {
        BLOCK_A,  // west, south and east
        BLOCK_B,  // south and west
        BLOCK_C,  // all sides
        BLOCK_D,  // west and east
        BLOCK_E,  // none
    };

    BlockStructure block_structure = BlockStructure::BLOCK_E;

    // Set by the generator; these two only when the block is no override.
    int _Region = 0;                   // in CityGen::_regions
    Ref<PopulationControl> chosenMap;  // who lives here
    Vec3 block_rotation{0};            // Euler angles in degrees, each in [0, 360)
    int city_grid_x = 0, city_grid_z = 0;
    float length = 0;                                // of a side, in metres
    std::vector<Ref<BlockBorderPoint>> borderPoint;  // all nine, by location
    // Columns may be shifted by half a block, and then have two neighbours on a side.
    Ref<_block> top_block, bottom_block, left_block, left_top_block, left_bottom_block, right_block, right_top_block,
        right_bottom_block;
    std::vector<Ref<_block>> nearbyBlocks;  // those of them that exist, in this order

    bool HasStreetTo(Side side) const;  // from its middle, as the block is turned
};

}  // namespace game
