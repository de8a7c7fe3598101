#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/Game.h"

namespace game {

// Marks the middle of the screen, through which a player aims.
struct Crosshair : Component {};
COMPONENT(Crosshair) {}

SCREEN(Crosshair) {
    const ui::Box middle = screen.Corner(ui::Corner::Top);
    middle.Get<ui::Rect>().Anchor({0.5f, 0.5f});
    middle.Get<ui::Rect>().letsPointerThrough = true;
    middle.Icon("add");
}

}  // namespace game
