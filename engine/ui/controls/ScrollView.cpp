/*
 * Keeps a scroll position that runs from 1 at the start of the content to 0 at its end, and turns
 * drags into changes of it.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Controls.h"
#include "engine/ui/layout/Sheets.h"

namespace engine::ui {

COMPONENT(ScrollView) {
    field("position", &ScrollView::position_).Range(0, 1);
    field("reported", &ScrollView::reported_).Hidden();
}

void ScrollView::SetPosition(float position) {
    if (std::isnan(position)) return;
    position_ = std::clamp(position, 0.0f, 1.0f);
    isPlacedByHand_ = true;
    Report();
}

void ScrollView::ScrollBy(float units) {
    if (range_ <= 0 || !std::isfinite(units)) return;
    position_ = std::clamp(position_ - units / range_, 0.0f, 1.0f);
    Report();
}

// What a player reads stays where it is when the content grows. No listener may run inside the layout, so the new
// position is reported by the late hook.
void ScrollView::SetRange(float range) {
    // The exchange comes first so that the mark is cleared each time. A view at 0 stays at the end
    // as the content grows.
    const bool keepsPosition = std::exchange(isPlacedByHand_, false) || position_ == 0 || range == range_ || range_ == 0;
    // Half-way down 100 units the offset is 50; when the range grows to 200, the position becomes
    // 1 - 50 / 200 = 0.75.
    if (!keepsPosition && range > 0) position_ = std::max(0.0f, 1 - Offset() / range);
    range_ = range;
}

void ScrollView::Report() {
    if (std::exchange(reported_, position_) != position_) Changed(position_);
}

void ScrollView::OnDrag(const Pointer& pointer) {
    const Node* view = LaidOut(Owner());
    if (!view || pointer.Button != MouseButton::Left) return;
    const int axis = view->MainAxis();
    const float moved = (view->Place.Back(pointer.Position) - view->Place.Back(pointer.Position - pointer.Motion))[axis];
    const float towardsEnd = axis == 0 ? moved : -moved;
    const ScrollBar bar = ScrollBarOf(*view);
    if (!bar.Track.Contains(view->Place.Back(pointer.PressedAt))) return ScrollBy(-towardsEnd);
    // The thumb has only the rest of the track to travel: with 300 units of range, a track of 100
    // and a thumb of 25, one unit of drag scrolls 4.
    ScrollBy(towardsEnd * range_ / (bar.Track.Size() - bar.Thumb.Size())[axis]);
}

}  // namespace engine::ui
