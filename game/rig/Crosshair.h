#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Image;
}

namespace game {

// Marks the middle of the screen, through which a player aims.
class Crosshair final : public Component {
public:
    Ref<ui::Image> mark, blockedMark;

    void SetBlocked(bool isBlocked);  // something stands between the weapon and what is aimed at
    void ShowHit();                   // it flashes red, since blood can't be seen from afar
};

}  // namespace game
