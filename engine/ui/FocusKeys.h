#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"

#include <optional>

namespace engine::ui {

// In a scene that has one, and while a dialog shows, all controls can be reached without a mouse: the arrow keys, the pad's
// cross and its left stick move the focus to the next control in their direction, and the pad's lower button presses it as
// Return does. While none has the focus, both press the main button.
class FocusKeys final : public Component {
public:
    void OnFrame() override;

private:
    std::optional<Vec2> TiltedWay();

    float untilRepeat_ = -1;  // below 0 while the stick rests
    bool hadFocus_ = false;   // a control, after the last frame
};

}  // namespace engine::ui
