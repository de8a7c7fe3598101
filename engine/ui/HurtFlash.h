#pragma once

namespace engine::ui {

// Reddens the border of the picture for a moment when the player's health falls: the more, the less is left of it.
class HurtFlash {
public:
    void Watch(int health, float seconds);  // in each frame

private:
    int last_ = 0;
    float strength_ = 0;  // 0 to 1
};

}  // namespace engine::ui
