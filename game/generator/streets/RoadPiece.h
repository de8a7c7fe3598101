#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// On the root of every road template.
class RoadPiece : public Component {
public:
    virtual void init() = 0;  // once, right after the piece was placed
};

}  // namespace game
