#include "game/dealing/screens/ScrollingTextTicker.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"

namespace game {

COMPONENT(ScrollingTextTicker) {
    field("scrollSpeed", &ScrollingTextTicker::scrollSpeed).Range(0, 10000);
    field("startDelay", &ScrollingTextTicker::startDelay).Range(0, 3600).Unit("s").Help("At the start of the text, each time");
}

void ScrollingTextTicker::OnFrame() {
    ui::Rect& rect = *Ref(Owner().Get<ui::Rect>());
    const float seconds = GetStage().Time.Now().Delta;
    const float width = Ref(Owner().Get<ui::Label>())->Measure().x;
    const float room = Ref(Ref(Owner().Parent())->Get<ui::Rect>())->LaidOutSize().x;
    if (width <= room) rect.position.x = 0;
    else if (waited_ < startDelay) waited_ += seconds;
    else rect.position.x -= scrollSpeed * seconds;
    if (rect.position.x >= -width) return;
    rect.position.x = 0;
    waited_ = 0;
}

}  // namespace game
