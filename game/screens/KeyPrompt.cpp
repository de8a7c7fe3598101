#include "game/screens/KeyPrompt.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(KeyPrompt) {
    field("key", &KeyPrompt::key);
    field("text", &KeyPrompt::text);
    field("label", &KeyPrompt::label).Hidden();
    field("panel", &KeyPrompt::panel).Hidden();
    field("cap", &KeyPrompt::cap).Hidden();
}

SCREEN(KeyPrompt) {
    const ui::Box middle = screen.InWorld();
    ui::Rect& rect = middle.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.pivot.y = 0;  // it grows upwards, and covers nothing below
    rect.letsPointerThrough = rect.staysOnScreen = true;
    self.label = middle.Plate().KeyHint(self.key, self.text);
    self.panel = middle.Panel();
    self.cap = self.label->Owner().Parent()->FindChild("Key");
    middle.Object().SetActive(false);
}

}  // namespace game
