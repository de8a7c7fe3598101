#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// Stops people, but no vehicle: that breaks through, and becomes slower.
class Hedge final : public Component {
public:
    static constexpr float Drag = 1;  // the share of its speed that a vehicle would lose there in a second
};

}  // namespace game
