#include "city/play/SightseerKeys.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(SightseerKeys) { field("panel", &SightseerKeys::panel); }

SCREEN(SightseerKeys) {
    const ui::Box corner = screen.Corner(ui::Corner::BottomLeft);
    const ui::Box keys = corner.Plate().Column();
    keys.KeyHint("W A S D", "Move");
    keys.KeyHint("Q E", "Sink, rise");
    keys.KeyHint("Drag", "Turn");
    keys.KeyHint("F", "Follow a car");
    keys.KeyHint("G", "Let go");
    keys.KeyHint("T", "From above");
    keys.KeyHint("B", "Frighten people");
    keys.KeyHint("F3", "Layers");
    keys.KeyHint("H", "Hide");
    keys.KeyHint("Esc", "Menu");
    self.panel = corner.Panel();
}

void SightseerKeys::OnFrame() {
    if (Input::Current().WasPressed(Key::H)) panel->SetShown(!panel->IsShown());
}

}  // namespace city
