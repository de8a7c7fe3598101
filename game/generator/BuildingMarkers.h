#pragma once

#include "engine/render/Rgb.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// Where houses stand on a block. They face the way the marker looks. The colours are for editors.
class _building final : public Component {
public:
    Color color{1, 1, 1, 1};
    int _regionNo = 0;    // only kept
    bool corner = false;  // flipped like the one before it
};
class _buildingLarge final : public Component {
public:
    Color color{1, 1, 1, 1};
    int _regionNo = 0;
};
class _poi final : public Component {
public:
    Color color{1, 1, 1, 1};
    int _regionNo = 0;
};
class _indicator final : public Component {
public:
    Color color{1, 1, 1, 1};
};

}  // namespace game
