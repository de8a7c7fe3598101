#pragma once

namespace engine::ui {

// Reddens the border of the picture while the player's health falls: the more, the less is left of it. Under fire it stays red,
// where a flash for each hit would blind him.
class HurtFlash {
public:
    void Watch(int health, float seconds);  // in each frame

private:
    int last_ = 0;
    float sinceHit_ = 0;             // seconds
    float pain_ = 0, strength_ = 0;  // 0 to 1. What one sees swells and fades after the pain
};

}  // namespace engine::ui
