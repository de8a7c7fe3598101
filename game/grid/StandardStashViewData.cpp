/*
 * Stores the items of one grid in two tables of equal size. cellData_ owns each item at its upper
 * left cell, while mask_ gives every covered cell the index of that one. InsertInventoryItem and
 * Take change both together, and Cover raises the version by which views notice it.
 */
#include "game/grid/StandardStashViewData.h"

#include <stdexcept>

namespace game {

// mask_ takes its size from cellData_, so cellData_ must be declared before it.
StandardStashViewData::StandardStashViewData(int32_t width, int32_t height)
    : CapacityWidth(width), CapacityHeight(height), cellData_(static_cast<size_t>(width * height)), mask_(cellData_.size()) {}

bool StandardStashViewData::Holds(Int2 cell) const {
    return cell.x >= 0 && cell.y >= 0 && cell.x < CapacityWidth && cell.y < CapacityHeight;
}

std::optional<int32_t> StandardStashViewData::GetId(Int2 cell) const {
    return Holds(cell) ? mask_[IndexOf(cell)] : std::nullopt;
}

// Doesn't check the range; the cells must lie in the grid.
void StandardStashViewData::Cover(Int2 cell, Int2 size, std::optional<int32_t> id) {
    for (int y = 0; y < size.y; ++y) {
        for (int x = 0; x < size.x; ++x) mask_[IndexOf(cell + Int2(x, y))] = id;
    }
    ++version_;
}

// Searches nested cases to any depth. If case A holds case B, A can't go into B, or the two would
// own each other.
bool StandardStashViewData::LiesIn(const QuiltboxCellData& item) const {
    return item.CaseData &&
           (item.CaseData.get() == this ||
            std::ranges::any_of(item.CaseData->cellData_, [&](const auto& inner) { return inner && LiesIn(*inner); }));
}

bool StandardStashViewData::CheckInsert(Int2 cell, const QuiltboxCellData& item) const {
    const Int2 size = item.Size();
    // Two opposite corners are enough for a rectangle: in a grid 4 wide, an item of 2 by 1 at
    // column 3 would end at column 4 and is refused.
    if (!Holds(cell) || !Holds(cell + size - 1)) return false;
    for (int y = 0; y < size.y; ++y) {
        for (int x = 0; x < size.x; ++x) {
            if (GetId(cell + Int2(x, y))) return false;
        }
    }
    return !LiesIn(item);
}

// Goes row by row from the upper left, and tries the item only as it is turned now.
std::optional<Int2> StandardStashViewData::GetInsertableId(const QuiltboxCellData& item) const {
    for (Int2 cell(0, 0); cell.y < CapacityHeight; ++cell.y) {
        for (cell.x = 0; cell.x < CapacityWidth; ++cell.x) {
            if (CheckInsert(cell, item)) return cell;
        }
    }
    return std::nullopt;
}

void StandardStashViewData::InsertInventoryItem(Int2 cell, std::unique_ptr<QuiltboxCellData> item) {
    if (!CheckInsert(cell, *item)) throw std::invalid_argument(item->Name + " doesn't fit there");
    // Needs the item's size, so it comes before the move.
    Cover(cell, item->Size(), static_cast<int32_t>(IndexOf(cell)));
    cellData_[IndexOf(cell)] = std::move(item);
}

std::unique_ptr<QuiltboxCellData> StandardStashViewData::Take(int32_t id) {
    std::unique_ptr<QuiltboxCellData> item = std::move(cellData_[static_cast<size_t>(id)]);
    // Clears the cells by the item's present size, so an item must be taken out before it is
    // turned. For an id that is no item's upper left cell, nothing changes and the result is null.
    if (item) Cover({id % CapacityWidth, id / CapacityWidth}, item->Size(), std::nullopt);
    return item;
}

// An even side reaches towards the half of the cell that the point lies in.
Int2 LandingCell(Vec2 point, Int2 size) { return Int2(glm::floor(point - Vec2(size) / 2.0f + 0.5f)); }

}  // namespace game
