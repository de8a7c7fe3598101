/*
 * Builds the text that hangs in the world at an object's place, with or without a plate behind it.
 * The fields are read while the screen is built; afterwards the words change through the label,
 * not through text.
 */
#include "game/screens/WorldLabel.h"

#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/Theme.h"

namespace game {

COMPONENT(WorldLabel) {
    field("text", &WorldLabel::text).Help("What it says at first; <color=red> and </color> count");
    field("givesWay", &WorldLabel::givesWay)
        .Help("It is left out where a plate on the screen, or the words of somebody nearer, would lie over it");
    field("isSign", &WorldLabel::isSign).Help("Its words lie on a plate, and can be read from afar");
    field("label", &WorldLabel::label).Hidden();
}

// A small one, through which one sees who stands before it.
static ui::Box BoardIn(const ui::Box& place) {
    const ui::Box board = place.Plate();
    // Scales the plate's own alpha: 0.8 becomes 0.6.
    board.Get<ui::Image>().color.A *= 0.75f;
    board.Get<ui::Layout>().padding = Vec2(ui::Theme::Current().smallGap);
    return board;
}

SCREEN(WorldLabel) {
    const ui::Box place = screen.InWorld();
    ui::Rect& rect = place.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.pivot.y = 0;  // it grows upwards, and never covers what it stands above
    rect.letsPointerThrough = rect.staysOnScreen = true;
    self.label = (self.isSign ? BoardIn(place) : place).Paragraph(self.text);
    self.label->align = ui::Align::Center;
    self.label->hasColorMarks = true;
    // The canvas sits one level above the element that holds the words.
    place.Object().Parent()->Get<ui::Canvas>()->givesWay = self.givesWay;
}

}  // namespace game
