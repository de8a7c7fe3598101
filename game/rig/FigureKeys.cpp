#include "game/rig/FigureKeys.h"

#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "game/Game.h"

namespace game {

void AddFigureKeys(const engine::ui::Box& keys) {
    ui::KeyWords::Set(keys.KeyHint("W A S D", {}), "Walk; {Shift} runs");
    keys.KeyHint("Space", "Jump");
    ui::KeyWords::Set(keys.KeyHint("Mouse|LeftTrigger RightTrigger", {}), "{Right aims, left shoots|Aim, shoot}");
}

}  // namespace game
