/*
 * Carries one item at a time between grids with the pointer. Pick takes it out of its grid and
 * notes where it lay, Drag follows the pointer and marks the cells below it, and Drop puts the
 * item into its target or back. A drag lasts as long as held_ is set; without it Drag, Drop,
 * SwitchRotate and OnFrame do nothing. Cases open as popups with a grid view of their own.
 */
#include "game/grid/StandardCore.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/DestroyChildren.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/grid/StandardStashView.h"

namespace game {

COMPONENT(StandardCore) {
    field("effectCell", &StandardCore::effectCell).Hidden();
    field("caseParent", &StandardCore::caseParent).Hidden();
}

SCREEN(StandardCore) { self.effectCell = screen.DragImage().Owner(); }

void StandardCore::OpenCase(const QuiltboxCellData& item) {
    // The key is the case's data rather than its name, so two cases with the same name each get a
    // popup. The lookup adds an empty entry for a new one.
    Ref<SceneObject>& popup = popups_[item.CaseData.get()];
    if (popup || !caseParent) return;
    const ui::Box card = ui::Box(*caseParent).Card(item.Name);
    popup = card;
    card.Column().Object().Add<StandardStashView>().Apply(*this, item.CaseData);
    card.Button("Close").Clicked.Add(this, [card = popup] { Destroy(card.Get()); });
}

// A drag

void StandardCore::Pick(StandardStashView& view, const ui::Pointer& pointer) {
    // Looks where the button went down, since the pointer may have moved on before the drag began.
    const std::optional<int32_t> id = view.StashData()->GetId(Int2(glm::floor(view.PointAt(pointer.PressedAt))));
    if (held_ || !id) return;
    from_ = view.StashData();
    // The id is the index of the item's upper left cell, counted row by row: in a grid 10 wide, 23
    // is column 3 of row 2.
    fromCell_ = {*id % from_->CapacityWidth, *id / from_->CapacityWidth};
    // Once it is out, its old cells are free, so it can also be shifted by less than its own size.
    held_ = from_->Take(*id);
    wasRotate_ = held_->IsRotate;
    effectCell->SetActive(true);
    Show();
    Drag(pointer);
}

void StandardCore::Drag(const ui::Pointer& pointer) {
    if (!held_) return;
    pointer_ = pointer.Position;
    StandardStashView* now = pointer.Over ? pointer.Over->GetInParents<StandardStashView>() : nullptr;
    if (over_ && over_ != now) over_->HideCondition();
    over_ = now;
    effectCell->Get<ui::Rect>()->MoveTo(pointer_);
    // FindTarget reads over_ and pointer_, so both must be set by now. The mark also turns
    // positive over a case with room, though the marked cells are taken.
    if (now)
        now->ShowCondition(LandingCell(now->PointAt(pointer_), held_->Size()), held_->Size(), FindTarget().Grid != nullptr);
}

// Around the pointer, or else into the case that lies there.
StandardCore::Target StandardCore::FindTarget() const {
    if (!over_) return {};
    StandardStashViewData& grid = *over_->StashData();
    const Vec2 point = over_->PointAt(pointer_);
    const Int2 cell = LandingCell(point, held_->Size());
    if (grid.CheckInsert(cell, *held_)) return {&grid, cell};
    const std::optional<int32_t> id = grid.GetId(Int2(glm::floor(point)));
    StandardStashViewData* inner = id ? grid.At(*id)->CaseData.get() : nullptr;
    const std::optional<Int2> free = inner ? inner->GetInsertableId(*held_) : std::nullopt;
    return free ? Target{inner, *free} : Target{};
}

void StandardCore::Drop(const ui::Pointer& pointer) {
    if (!held_) return;
    Drag(pointer);
    Target target = pointer.IsCancelled ? Target() : FindTarget();
    if (!target.Grid) {
        // Must come before the insertion: turned otherwise, the item would cover other cells and
        // might not fit.
        held_->IsRotate = wasRotate_;
        target = {from_.get(), fromCell_};
    }
    // The move empties held_, which ends the drag.
    target.Grid->InsertInventoryItem(target.Cell, std::move(held_));
    if (over_) over_->HideCondition();
    over_ = nullptr;
    effectCell->SetActive(false);
}

void StandardCore::SwitchRotate() {
    if (!held_) return;
    held_->IsRotate = !held_->IsRotate;
    Show();
}

void StandardCore::Show() {
    DestroyChildrenNow(*effectCell);
    AddItemPicture(*effectCell, *held_);
}

void StandardCore::OnFrame() {
    constexpr float ScrollPerSecond = 500, Border = 40;  // canvas units
    if (!held_) return;
    if (Input::Current().WasPressed(Key::R)) SwitchRotate();
    // Near the upper or lower end of a scrolled grid it moves on.
    ui::ScrollView* scrolled = over_ ? over_->Owner().GetInParents<ui::ScrollView>() : nullptr;
    const ui::Rect* frame = scrolled ? scrolled->Owner().Get<ui::Rect>() : nullptr;
    if (frame) {
        const float height = frame->LaidOutSize().y, at = frame->FractionAt(pointer_).y * height;
        // The height counts from the lower end: in a frame 400 high, 30 gives 1, 200 gives 0 and
        // 370 gives -1.
        const float way = at < Border ? 1 : at > height - Border ? -1 : 0.0f;
        scrolled->ScrollBy(way * ScrollPerSecond * GetStage().Time.Now().UnscaledDelta);
    }
    // The grid may have scrolled below a resting pointer, or the item may have been turned, so the
    // mark is set anew.
    if (over_)
        over_->ShowCondition(LandingCell(over_->PointAt(pointer_), held_->Size()), held_->Size(), FindTarget().Grid != nullptr);
}

}  // namespace game
