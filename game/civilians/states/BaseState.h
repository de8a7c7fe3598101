#pragma once

#include "game/Game.h"

namespace game {

class StateHandler;

// One thing that a civilian can be doing.
class BaseState {
public:
    virtual ~BaseState() = default;
    virtual const char* Name() const = 0;
    // Gives the state that comes next, which may be itself.
    virtual BaseState& Tick(StateHandler& civilian, float seconds) = 0;
};

}  // namespace game
