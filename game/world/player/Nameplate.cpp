/*
 * Builds a plate in the world with one centred label, which Write then fills. The label has to
 * exist before Write is called.
 */
#include "game/world/player/Nameplate.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(Nameplate) { field("label", &Nameplate::label).Hidden(); }

SCREEN(Nameplate) {
    const ui::Box plate = screen.InWorld();
    ui::Rect& rect = plate.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.pivot.y = 0;  // it grows upwards, and never covers the head
    rect.letsPointerThrough = true;
    self.label = plate.Paragraph({});
    self.label->align = ui::Align::Center;
    self.label->hasColorMarks = true;
}

// The name alone goes through Harmless, since the tag's own colour marks must still work.
void Nameplate::Write(const std::string& username, bool isDeveloper) {
    label->text = ui::Harmless(username) + (isDeveloper ? "\n<color=#6ab04c><developer></color>" : "");
}

}  // namespace game
