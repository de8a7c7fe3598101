#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/Game.h"

namespace game {

// What the corners and pages of the menu stand before.
struct MenuBackdrop : Component {};
COMPONENT(MenuBackdrop) {}

SCREEN(MenuBackdrop) { screen.Backdrop(); }

}  // namespace game
