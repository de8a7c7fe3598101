#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace engine::ui {
class Label;
class Rect;
}  // namespace engine::ui

namespace game {

// Runs a text that is too long for its place through it, from the start over and over. On the label's object.
class ScrollingTextTicker final : public Component {
public:
    float scrollSpeed = 50;  // canvas units a second
    float startDelay = 2;    // s at the start of the text, before each time

    void OnFrame() override;

private:
    float waited_ = 0;
};

}  // namespace game
