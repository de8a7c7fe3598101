#pragma once

#include "engine/render/Rgb.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// Where houses stand on a block. They face the way the marker looks. The colours are those of the layer "blocks".
class _building final : public Component {
public:
    Color color{0.9f, 0.5f, 0.2f, 1};
    int _regionNo = 0;    // only kept
    bool corner = false;  // flipped like the one before it
};
class _buildingLarge final : public Component {
public:
    Color color{0.6f, 0.3f, 0.8f, 1};
    int _regionNo = 0;
};
class _poi final : public Component {
public:
    Color color{0.2f, 0.8f, 0.6f, 1};
    int _regionNo = 0;
};
class _indicator final : public Component {
public:
    Color color{1, 1, 1, 1};
};

}  // namespace game
