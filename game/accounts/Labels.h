#pragma once

#include "engine/ui/Elements.h"
#include "game/Game.h"

namespace game {

// For a label that a scene may leave out.
inline void ShowText(const Ref<ui::Label>& label, std::string text) {
    if (label) label->text = std::move(text);
}

}  // namespace game
