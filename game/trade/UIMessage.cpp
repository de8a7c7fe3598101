#include "game/trade/UIMessage.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(UIMessage) {}

SCREEN(UIMessage) {
    self.toast = screen.Toast();
    Ref(self.toast->Owner().GetInParents<ui::Canvas>(/*includeInactive=*/true))->order =
        ui::Canvas::DialogOrder - 1;  // a question lies in front
}

void UIMessage::ShowMessage(std::string text) {
    if (UIMessage* shown = instance_->Get()) shown->toast->Say(std::move(text));
}

// The way to the next level stands above, unless a page is open. A note outlives the page on which it came.
void UIMessage::OnFrame() {
    const ui::Theme& theme = ui::Theme::Current();
    toast->Owner().Get<ui::Rect>()->position.y = Attention::IsScreenFree() ? -theme.slotSize - theme.gap : 0;
}

}  // namespace game
