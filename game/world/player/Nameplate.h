#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Label;
}

namespace game {

// A name that floats at its object's place and faces the camera.
class Nameplate final : public Component {
public:
    Ref<ui::Label> label;

    void Write(const std::string& username, bool isDeveloper);
};

}  // namespace game
