#include "city/play/SightseerKeys.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(SightseerKeys) {}

SCREEN(SightseerKeys) {
    const ui::Box keys = screen.Keys();
    keys.KeyHint("W A S D", "Move");
    keys.KeyHint("Q E|LeftTrigger RightTrigger", "Sink, rise");
    keys.KeyHint("Drag|Right stick", "Turn");
    self.follow = *keys.KeyHint("F", "Follow a car").Owner().Parent();
    self.letGo = *keys.KeyHint("G", "Let go").Owner().Parent();
    keys.KeyHint("T", "From above");
    self.frighten = *keys.KeyHint("B", "Frighten people").Owner().Parent();
    keys.KeyHint("F3", "Layers");
    keys.KeyHint("Esc", "Menu");
}

}  // namespace city
