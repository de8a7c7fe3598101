#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Object.h"
#include "game/Game.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace engine {
class Texture;
}

namespace game {

class StandardStashViewData;

// An item of a grid. It lies in one grid, or in the hand that drags it.
struct QuiltboxCellData {
    std::string Name;
    int32_t Width = 1, Height = 1;  // cells, before it is turned
    bool IsRotate = false;          // by a quarter
    Ref<const Texture> ImageAsset;
    std::shared_ptr<StandardStashViewData> CaseData;  // what is in it; only of a case

    Int2 Size() const { return IsRotate ? Int2(Height, Width) : Int2(Width, Height); }
};

// A grid of cells, in which each item covers as many as it is large. Cells count from the upper left one, row by row; an item's
// place is the upper left cell that it covers.
class StandardStashViewData final {
public:
    StandardStashViewData(int32_t width, int32_t height);

    const int32_t CapacityWidth, CapacityHeight;

    const QuiltboxCellData* At(int32_t id) const { return cellData_[static_cast<size_t>(id)].get(); }  // whose place it is
    std::optional<int32_t> GetId(Int2 cell) const;  // the place of the item that covers it
    uint64_t Version() const { return version_; }   // counts its changes

    // A case goes neither into itself nor into anything that lies in it.
    bool CheckInsert(Int2 cell, const QuiltboxCellData& item) const;
    std::optional<Int2> GetInsertableId(const QuiltboxCellData& item) const;      // the first place where it fits
    void InsertInventoryItem(Int2 cell, std::unique_ptr<QuiltboxCellData> item);  // throws unless it fits
    std::unique_ptr<QuiltboxCellData> Take(int32_t id);

private:
    bool Holds(Int2 cell) const;
    size_t IndexOf(Int2 cell) const { return static_cast<size_t>(cell.y * CapacityWidth + cell.x); }
    void Cover(Int2 cell, Int2 size, std::optional<int32_t> id);
    bool LiesIn(const QuiltboxCellData& item) const;

    std::vector<std::unique_ptr<QuiltboxCellData>> cellData_;  // by their places
    std::vector<std::optional<int32_t>> mask_;                 // of each cell, the place of the item that covers it
    uint64_t version_ = 1;
};

// Where an item comes to lie when it is dropped at a point, which counts in cells from the upper left corner: around that
// point.
Int2 LandingCell(Vec2 point, Int2 size);

}  // namespace game
