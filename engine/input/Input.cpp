#include "engine/input/Input.h"

#include "engine/base/Peer.h"

namespace engine {

Input& Input::Current() {
    static PerPeer<Input> input;
    return *input;
}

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
