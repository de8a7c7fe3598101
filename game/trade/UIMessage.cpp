#include "game/trade/UIMessage.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Attention.h"

namespace game {

COMPONENT(UIMessage) {}

SCREEN(UIMessage) { self.toast = screen.Toast(); }

void UIMessage::ShowMessage(std::string text) {
    UIMessage* shown = instance_->Get();
    if (!shown) return;
    const ui::Theme& theme = ui::Theme::Current();
    // The way to the next level stands above, unless a page is open.
    shown->toast->Owner().Get<ui::Rect>()->position.y = Attention::IsScreenFree() ? -theme.slotSize - theme.gap : 0;
    shown->toast->Say(std::move(text));
}

}  // namespace game
