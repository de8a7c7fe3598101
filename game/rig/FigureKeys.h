#pragma once

namespace engine::ui {
class Box;
}

namespace game {

// What every screen with a list of keys says of the figure. Its own keys follow.
void AddFigureKeys(const engine::ui::Box& keys);

}  // namespace game
