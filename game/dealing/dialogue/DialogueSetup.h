#pragma once

#include "game/Game.h"

#include "engine/scene/Component.h"

namespace game {

// Gives the DialogueManager beside it the scene's main camera.
class DialogueCameraSetup final : public Component {
public:
    void OnStart() override;
};

// For scenes in which nobody talks: takes away the object "Dialogue Manager" that came along.
class Destroyer final : public Component {
public:
    void OnStart() override;
};

}  // namespace game
