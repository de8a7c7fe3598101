#include "game/rig/FigureKeys.h"

#include "engine/ui/Blocks.h"

namespace game {

void AddFigureKeys(const engine::ui::Box& keys) {
    keys.KeyHint("W A S D", "Walk");
    keys.KeyHint("Shift", "Run");
    keys.KeyHint("Space", "Jump");
    keys.KeyHint("Right mouse", "Aim");
    keys.KeyHint("Left mouse", "Shoot");
}

}  // namespace game
