#pragma once

#include "engine/ui/Panel.h"
#include "game/Game.h"

namespace game {

// On elements at the top of the screen that a prompt would lie behind. It moves below them.
class PromptsStayBelow final : public Component {};

// A key, and what it does here. It floats at its object's place while somebody has it shown.
class KeyPrompt final : public Component {
public:
    std::string key, text;
    Ref<ui::Label> label;
    Ref<ui::Panel> panel;
    Ref<SceneObject> cap;  // shows the key; hide it where the key does nothing

    void OnLateFrame() override;

private:
    void StayInView(SceneObject& canvas) const;
    void KeepClear() const;
};

}  // namespace game
