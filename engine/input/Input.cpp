#include "engine/input/Input.h"

namespace engine {

void Input::BeginFrame() {
    pressed_.clear();
    moved_ = {0, 0};
    wheel_ = 0;
}

void Input::Press(Key key) {
    if (held_.insert(key).second) pressed_.insert(key);
}

void Input::Release(Key key) { held_.erase(key); }

void Input::ReleaseAll() {
    held_.clear();
    buttons_.clear();
}

}  // namespace engine
