/*
 * Turns a ring of entries by moving a few boxes and reusing them. Input changes goal_, the whole
 * place that should be in the middle; OnFrame lets turned_, the fractional place that is drawn,
 * glide after it; Arrange then hands out boxes and positions. shown_ remembers the place of each
 * box, so that a box is drawn only when its place changes. Refresh gives shown_ its size and has
 * to come before any input is handled.
 */
#include "game/menu/loadout/CircularList.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Theme.h"

namespace game {

COMPONENT(CircularList) { field("boxes", &CircularList::boxes); }

namespace {

constexpr float ScaleBeside = 0.84f, OpacityBeside = 0.6f;

// The % of C++ keeps the sign, so count is added once more: place -1 of 5 gives -1, then 4.
int Remainder(int64_t place, int64_t count) { return static_cast<int>((place % count + count) % count); }

}  // namespace

void CircularList::OnCreate() {
    for (const Ref<SceneObject>& box : boxes) {
        Ref(box->Get<ui::Button>())->Clicked.Add(this, [this, box] {
            if (box == CenteredBox()) return Chosen(*box);
            const auto clicked = std::ranges::find(boxes, box) - boxes.begin();
            // A box that shows no place leaves the goal as it is.
            goal_ = shown_[static_cast<size_t>(clicked)].value_or(goal_);
        });
    }
}

void CircularList::Refresh(int centeredEntry) {
    shown_.assign(boxes.size(), std::nullopt);
    // Both are set, so the list jumps there instead of gliding.
    turned_ = static_cast<double>(goal_ = centeredEntry);
    Arrange();
}

void CircularList::TurnBy(int entries) { goal_ += entries; }

SceneObject* CircularList::BoxOf(int64_t place) const {
    return boxes.empty() ? nullptr : boxes[static_cast<size_t>(Remainder(place, std::ssize(boxes)))].Get();
}

// Null without CountEntries, without entries and without boxes.
SceneObject* CircularList::CenteredBox() const { return CountEntries && CountEntries() > 0 ? BoxOf(goal_) : nullptr; }

void CircularList::OnFrame() {
    constexpr float Haste = 14;  // a second; the rest of the way shrinks by this rate
    if (!CountEntries) return;
    // However far the wheel turns within a frame, it moves the goal by one entry.
    if (const float notches = Input::Current().Wheel(); notches != 0) TurnBy(notches > 0 ? -1 : 1);
    FollowFocus();
    const double left = static_cast<double>(goal_) - turned_;
    // During a drag the pointer alone moves the ring. Once released, it glides to the nearest
    // whole place.
    if (left == 0 || isDragged_) return;
    constexpr double Unnoticed = 0.002;
    // The exponential makes the glide independent of the frame rate: after 0.1 s about a quarter
    // of the way is left, in one frame or in ten.
    const double rest = left * std::exp(-Haste * GetStage().Time.Now().UnscaledDelta);
    // Snaps to the goal at the end, so that `left` becomes exactly 0 and the arranging stops.
    turned_ = std::abs(rest) < Unnoticed ? static_cast<double>(goal_) : static_cast<double>(goal_) - rest;
    Arrange();
}

// Whoever walks through the boxes by keys has the one with the focus in the middle.
void CircularList::FollowFocus() {
    const ui::Control* focused = ui::Control::Focused();
    // Only a change of focus counts. Otherwise a resting focus would pull back whatever the wheel
    // or a drag has turned.
    if (followed_ == focused) return;
    followed_ = focused;
    const auto box =
        std::ranges::find_if(boxes, [&](const Ref<SceneObject>& one) { return focused && one == &focused->Owner(); });
    if (box != boxes.end()) goal_ = shown_[static_cast<size_t>(box - boxes.begin())].value_or(goal_);
}

void CircularList::OnDrag(const ui::Pointer& pointer) {
    const SceneObject* box = BoxOf(goal_);
    const float width = box ? box->Get<ui::Rect>()->LaidOutSize().x : 0;
    if (width <= 0) return;
    const float scale = Owner().GetInParents<ui::Canvas>()->PixelsPerUnit();
    isDragged_ = true;
    // The motion is in pixels and the width in units: at a width of 200 and a scale of 2, 400
    // pixels turn the ring by one place.
    turned_ -= pointer.Motion.x / (width * scale);
    goal_ = std::llround(turned_);
    Arrange();
}

void CircularList::OnEndDrag(const ui::Pointer&) { isDragged_ = false; }

void CircularList::Arrange() {
    const int count = CountEntries ? CountEntries() : 0;
    const int64_t middle = std::llround(turned_);
    // In an even ring, the entry opposite the middle shows at both ends.
    const int64_t inView = count > 0 ? std::min<int64_t>(count | 1, std::ssize(boxes)) : 0;
    // With 4 entries, 5 boxes and the middle at 0, the places run from -2 to 2, and both ends show
    // entry 2. With no entries the range is empty.
    const int64_t first = middle - (inView - 1) / 2, end = first + inView;
    for (size_t i = 0; i < boxes.size(); ++i) {
        // Boxes that no place takes over below would otherwise stay visible.
        if (shown_[i] && (*shown_[i] < first || *shown_[i] >= end)) shown_[i].reset();
    }
    for (int64_t place = first; place < end; ++place) {
        std::optional<int64_t>& shown = shown_[static_cast<size_t>(Remainder(place, std::ssize(boxes)))];
        if (shown != place) Draw(*BoxOf(place), Remainder(place, count));
        shown = place;
    }
    for (size_t i = 0; i < boxes.size(); ++i) {
        boxes[i]->SetActive(shown_[i].has_value());
        if (!shown_[i]) continue;
        ui::Rect& rect = *Ref(boxes[i]->Get<ui::Rect>());
        const auto off = static_cast<float>(static_cast<double>(*shown_[i]) - turned_);
        // Half a place from the middle, a box has scale 0.92 and opacity 0.8. From one place on,
        // both stay at their lowest.
        const float beside = std::min(std::abs(off), 1.0f);
        ui::Button& button = *Ref(boxes[i]->Get<ui::Button>());
        button.isChosen = button.isEntry = shown_[i] == goal_;
        rect.position.x = off * (rect.size.x + ui::Theme::Current().smallGap);
        rect.opacity = Lerp(1, OpacityBeside, beside);
        boxes[i]->SetLocalScale(Vec3(Lerp(1, ScaleBeside, beside)));
    }
}

}  // namespace game
