#pragma once

#include "engine/ui/Blocks.h"

namespace engine::ui {

// Rows for the sound, the mouse and the picture, for a dialog that a player opens in the middle of a game. They hold at once
// and in every scene, as those of the start menu do.
void AddPersonalControls(const Box& parent);

}  // namespace engine::ui
