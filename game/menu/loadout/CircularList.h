#pragma once

#include "engine/ui/Controls.h"
#include "game/Game.h"

#include <functional>

namespace game {

// Entries in a ring, with the chosen one in the middle. Only those in view have a box, and an entry is asked for when its box
// comes into view, so a long list costs no more than a short one. A drag, the wheel, a click on a box beside the middle and the
// focus turn it.
class CircularList final : public Component, public ui::DragListener {
public:
    std::vector<Ref<SceneObject>> boxes;  // as many as are ever in view at once; each is a ui::Button
    std::function<int()> CountEntries;
    std::function<void(SceneObject& box, int entry)> Draw;
    Event<SceneObject&> Chosen;  // the box in the middle was clicked

    void Refresh(int centeredEntry);  // all boxes are drawn anew
    void TurnBy(int entries);
    SceneObject* CenteredBox() const;  // null when there is no entry

    void OnCreate() override;
    void OnFrame() override;
    bool HasDragThreshold() const override { return true; }
    void OnDrag(const ui::Pointer& pointer) override;
    void OnEndDrag(const ui::Pointer&) override;

private:
    // Places count on without end in both directions. One shows the entry, and has the box, of its remainder.
    SceneObject* BoxOf(int64_t place) const;
    void Arrange();
    void FollowFocus();

    double turned_ = 0;  // the place in the middle
    int64_t goal_ = 0;
    bool isDragged_ = false;
    Ref<const ui::Control> followed_;
    std::vector<std::optional<int64_t>> shown_;  // the place that each box shows
};

}  // namespace game
