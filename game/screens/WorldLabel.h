#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Label;
}

namespace game {

// Words that float at their object's place and face the camera: a name, a price, what somebody says. Set the label's text; a
// player's goes through ui::Harmless.
class WorldLabel final : public Component {
public:
    std::string text;      // at first
    bool givesWay = true;  // to what lies on the screen, and to the words of somebody nearer
    bool isSign = false;   // on a plate, for who reads it from afar before trees and houses
    Ref<ui::Label> label;
};

}  // namespace game
