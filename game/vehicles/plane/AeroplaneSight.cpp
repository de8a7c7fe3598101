#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/Game.h"

namespace game {

// A mark at its object's place: where the muzzles of an aeroplane point.
class AeroplaneSight final : public Component {};
COMPONENT(AeroplaneSight) {}

SCREEN(AeroplaneSight) {
    const ui::Box place = screen.InWorld();
    place.Get<ui::Rect>().Anchor({0.5f, 0.5f});
    place.Get<ui::Rect>().letsPointerThrough = true;
    place.Icon("add");
}

}  // namespace game
