#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Image;
}

namespace game {

// Floats at its object's place and tells all others how somebody is.
class HealthBar final : public Component {
public:
    Ref<ui::Image> fill;

    void Show(int32_t health);
};

}  // namespace game
