#include "game/world/Situation.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(Situation) {}

}  // namespace game
