#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"

#include <optional>
#include <vector>

namespace engine::ui {

class Control;
struct Reachable;

// While a page or a dialog shows, all controls can be reached without a mouse: the arrow keys, the pad's cross and its left
// stick move the focus to the next control in their direction, and the pad's lower button presses it as Return does. While none
// has the focus, Return presses the main button. A form opens with the keyboard in its first empty field. A pad has no pointer,
// so there something always has it: at first the page's entry, or else an empty field or its main button. Other screens add one
// to what the pad shall walk through.
class FocusKeys final : public Component {
public:
    // The game goes on around it: the cross alone moves the focus, and only among what lies below its object.
    bool isInPlay = false;
    // The player can do nothing else until he has answered: the arrow keys move the focus, too. While nothing has it, Return
    // presses what the mouse points at, or else the entry.
    bool isQuestion = false;

    void OnEnable() override { isOpening_ = true; }
    void OnFrame() override;

private:
    bool IsActing() const;
    std::vector<Reachable> Controls() const;
    void BeginSomewhere();
    void OfferField();
    std::optional<Vec2> TiltedWay();

    float untilRepeat_ = -1;  // below 0 while the stick rests
    Ref<Control> last_;       // had the focus after the last frame
    Ref<Control> beginning_;  // has the focus until the player moves it
    bool isOpening_ = false;  // nothing of it could be reached yet
};

}  // namespace engine::ui
