#include "game/screens/WorldLabel.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(WorldLabel) {
    field("text", &WorldLabel::text).Help("What it says at first; <color=red> and </color> count");
    field("givesWay", &WorldLabel::givesWay)
        .Help("It is left out where a plate on the screen, or the words of somebody nearer, would lie over it");
    field("label", &WorldLabel::label).Hidden();
}

SCREEN(WorldLabel) {
    const ui::Box plate = screen.InWorld();
    ui::Rect& rect = plate.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.pivot.y = 0;  // it grows upwards, and never covers what it stands above
    rect.letsPointerThrough = true;
    self.label = plate.Paragraph(self.text);
    self.label->align = ui::Align::Center;
    self.label->hasColorMarks = true;
    plate.Object().Parent()->Get<ui::Canvas>()->givesWay = self.givesWay;
}

}  // namespace game
