#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/ui/Pointer.h"
#include "game/grid/StandardStashViewData.h"

namespace engine::ui {
class Image;
}

namespace game {

class StandardCore;

// Shows a grid of items, and hands what one drags to the StandardCore. It fills the element that it is added to.
class StandardStashView final : public Component, public ui::DragListener {
public:
    Ref<SceneObject> field;    // as large as the grid; its children are the cells and the items
    Ref<ui::Image> condition;  // the cells that a dragged item would cover

    void Apply(StandardCore& core, std::shared_ptr<StandardStashViewData> data);
    const std::shared_ptr<StandardStashViewData>& StashData() const { return stashData_; }

    Vec2 PointAt(Vec2 screenPoint) const;  // in cells from the upper left corner
    void ShowCondition(Int2 cell, Int2 size, bool isPositive);
    void HideCondition();

    bool TakesDrag(const ui::Pointer& pointer) const override;
    void OnBeginDrag(const ui::Pointer& pointer) override;
    void OnDrag(const ui::Pointer& pointer) override;
    void OnEndDrag(const ui::Pointer& pointer) override;
    void OnFrame() override;

private:
    void ReApply();

    Ref<StandardCore> core_;
    std::shared_ptr<StandardStashViewData> stashData_;
    std::vector<Ref<SceneObject>> cells_, items_;
    uint64_t shown_ = 0;  // the data's version
};

// The look of an item, below any element: its picture, turned as it is.
ui::Image& AddItemPicture(SceneObject& parent, const QuiltboxCellData& item);
Vec2 SizeOfCells(Int2 count);  // canvas units, without the gap behind the last one

}  // namespace game
