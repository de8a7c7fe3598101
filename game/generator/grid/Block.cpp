/*
 * Tells on which sides a block has a street inside it, from its structure and its rotation, and
 * describes its settings.
 */
#include "game/generator/Block.h"

#include "engine/scene/Describe.h"
#include "game/generator/BlockBorderPoint.h"
#include "game/generator/PopulationControl.h"

namespace game {

COMPONENT(_block) {
    field("block_structure", &_block::block_structure).Help("The streets inside the block, which its ground leaves free");
    field("Region", &_block::_Region)
        .Range(0, 7)
        .Help("Of an override: whose houses it gets. Other blocks get theirs from the generator");
    field("chosenMap", &_block::chosenMap).Help("Of an override: who lives there");
}

bool _block::HasStreetTo(Side side) const {
    // The structures are given for an unturned block, so the turn is taken back first: after one
    // quarter turn, a question about a side is answered by the side one step before it.
    const Side own = Turned(side, -QuarterTurns(block_rotation.y));
    switch (block_structure) {
        case BlockStructure::BLOCK_A:
            return own != Side::North;
        case BlockStructure::BLOCK_B:
            return own == Side::South || own == Side::West;
        case BlockStructure::BLOCK_C:
            return true;
        case BlockStructure::BLOCK_D:
            return own == Side::East || own == Side::West;
        case BlockStructure::BLOCK_E:
            break;
    }
    return false;
}

}  // namespace game
