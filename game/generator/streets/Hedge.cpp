#include "game/generator/Hedge.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(Hedge) {}

}  // namespace game
