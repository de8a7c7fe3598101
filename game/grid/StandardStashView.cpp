/*
 * Builds the picture of a grid from its data and turns pointer positions into cells. Apply binds
 * the data and lays out the empty cells, then ReApply puts the items over them; OnFrame repeats
 * ReApply whenever the data's version differs from the one shown. Changes therefore need no call
 * to the view, and several views can show the same data. Drags are passed on to the StandardCore,
 * which calls back to mark where the item would land.
 */
#include "game/grid/StandardStashView.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/grid/StandardCore.h"

namespace game {

COMPONENT(StandardStashView) {
    field("field", &StandardStashView::field).Hidden();
    field("condition", &StandardStashView::condition).Hidden();
}

namespace {

float CellSide() { return ui::Theme::Current().slotSize - ui::Theme::Current().gap; }
float CellGap() { return ui::Theme::Current().smallGap / 2; }

// Over some cells of a field.
void Cover(ui::Rect& rect, Int2 cell, Int2 size) {
    rect.Anchor({0, 1});
    rect.fitsWidth = rect.fitsHeight = false;
    // The anchor is the upper left corner and y points up, so lower rows get negative positions.
    // With a side of 60 and a gap of 4, cell (2, 1) lies at (128, -64).
    rect.position = Vec2(cell.x, -cell.y) * (CellSide() + CellGap());
    rect.size = SizeOfCells(size);
}

ui::Image& AddImage(SceneObject& parent, std::string name, const Color& color) {
    SceneObject& object = parent.GetStage().Create(std::move(name), &parent);
    object.Add<ui::Rect>();
    ui::Image& image = object.Add<ui::Image>();
    image.color = color;
    image.corner = ui::Theme::Current().corner;
    return image;
}

}  // namespace

SCREEN(StandardStashView) {
    SceneObject& field =
        AddImage(screen.Here().Object(), "Cells", Color{0, 0, 0, 0}).Owner();  // takes the pointer between them
    self.field = field;
    self.condition = AddImage(field, "Condition", ui::Theme::Current().good);
    // Otherwise the mark would catch the pointer in place of the cells and items below it.
    self.condition->Owner().Get<ui::Rect>()->letsPointerThrough = true;
    self.condition->Owner().SetActive(false);
}

// Each cell brings a gap, and the last one is taken off again: three cells of 60 with gaps of 4
// need 188.
Vec2 SizeOfCells(Int2 count) { return Vec2(count) * (CellSide() + CellGap()) - CellGap(); }

ui::Image& AddItemPicture(SceneObject& parent, const QuiltboxCellData& item) {
    ui::Image& picture = AddImage(parent, "Picture", Color{1, 1, 1, 1});
    ui::Rect& rect = *picture.Owner().Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    // The picture also hangs at the pointer during a drag, where it must not hide the grid below
    // from it.
    rect.floats = rect.letsPointerThrough = true;
    // Takes the unturned width and height, because the rotation below turns the whole rect. Using
    // Size() here would turn it twice.
    rect.size = SizeOfCells({item.Width, item.Height});
    picture.hasShape = false;
    picture.texture = item.ImageAsset;
    picture.Owner().SetLocalRotation(AngleAxis(item.IsRotate ? 90 : 0, Forward));
    return picture;
}

void StandardStashView::Apply(StandardCore& core, std::shared_ptr<StandardStashViewData> data) {
    core_ = core;
    stashData_ = std::move(data);
    const Int2 size(stashData_->CapacityWidth, stashData_->CapacityHeight);
    field->Get<ui::Rect>()->size = SizeOfCells(size);
    // Apply may be called again with other data, so the cells of the former grid go first.
    for (const Ref<SceneObject>& cell : std::exchange(cells_, {})) DestroyNow(cell.Get());
    for (int32_t id = 0; id < size.x * size.y; ++id) {
        SceneObject& cell = AddImage(*field, "Cell", ui::WithOpacity(ui::Theme::Current().control, 0.4f)).Owner();
        Cover(*cell.Get<ui::Rect>(), {id % size.x, id / size.x}, {1, 1});
        cells_.emplace_back(cell);
    }
    // Has to follow the cells, so that the items come after them among the children of the field.
    ReApply();
}

void StandardStashView::OnFrame() {
    if (stashData_ && shown_ != stashData_->Version()) ReApply();
}

void StandardStashView::ReApply() {
    shown_ = stashData_->Version();
    for (const Ref<SceneObject>& item : std::exchange(items_, {})) DestroyNow(item.Get());
    for (int32_t id = 0; id < stashData_->CapacityWidth * stashData_->CapacityHeight; ++id) {
        // An item is stored only at its upper left cell, so one that covers several cells is still
        // shown once.
        const QuiltboxCellData* item = stashData_->At(id);
        if (!item) continue;
        const ui::Box cell = ui::Box(*field).CardButton().Named(item->Name);
        Cover(cell.Get<ui::Rect>(), {id % stashData_->CapacityWidth, id / stashData_->CapacityWidth}, item->Size());
        AddItemPicture(cell.Object(), *item);
        if (item->CaseData) cell.Get<ui::Button>().Clicked.Add(this, [this, item] { core_->OpenCase(*item); });
        items_.emplace_back(cell.Object());
    }
    // The new items were added behind the mark, so it is moved back to the end to lie over them.
    condition->Owner().SetSiblingIndex(field->ChildCount() - 1);
}

Vec2 StandardStashView::PointAt(Vec2 screenPoint) const {
    const Vec2 share = field->Get<ui::Rect>()->FractionAt(screenPoint);
    // The share counts from the lower edge, rows from the upper one: in a grid of 10 by 6, (0.25,
    // 0.75) becomes (2.5, 1.5), in cell (2, 1). Points outside the field give values outside the
    // grid, for which GetId finds nothing.
    return Vec2(share.x, 1 - share.y) * Vec2(stashData_->CapacityWidth, stashData_->CapacityHeight);
}

void StandardStashView::ShowCondition(Int2 cell, Int2 size, bool isPositive) {
    const ui::Theme& theme = ui::Theme::Current();
    condition->color = ui::WithOpacity(isPositive ? theme.good : theme.bad, 0.4f);
    // The cell isn't limited to the grid, so near an edge the mark can reach beyond it.
    Cover(*condition->Owner().Get<ui::Rect>(), cell, size);
    condition->Owner().SetActive(true);
}

void StandardStashView::HideCondition() { condition->Owner().SetActive(false); }

// The pointer

bool StandardStashView::TakesDrag(const ui::Pointer& pointer) const {
    // Asks about the same point as Pick does, so that a drag starts only on an item. The optional
    // is tested, not the number in it, as 0 is a valid id.
    return stashData_ && pointer.Button == MouseButton::Left && stashData_->GetId(Int2(glm::floor(PointAt(pointer.PressedAt))));
}
void StandardStashView::OnBeginDrag(const ui::Pointer& pointer) { core_->Pick(*this, pointer); }
void StandardStashView::OnDrag(const ui::Pointer& pointer) { core_->Drag(pointer); }
void StandardStashView::OnEndDrag(const ui::Pointer& pointer) { core_->Drop(pointer); }

}  // namespace game
