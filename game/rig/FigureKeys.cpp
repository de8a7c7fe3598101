#include "game/rig/FigureKeys.h"

#include "engine/ui/Blocks.h"

namespace game {

void AddFigureKeys(const engine::ui::Box& keys) {
    keys.KeyHint("W A S D", "Walk; Shift runs");
    keys.KeyHint("Space", "Jump");
    keys.KeyHint("Mouse", "Right aims, left shoots");
}

}  // namespace game
