#include "game/dealing/people/PedestrianSync.h"

#include "engine/scene/Describe.h"

namespace game {

COMPONENT(PedestrianSync) {
    field("currentPathIndex", &PedestrianSync::currentPathIndex);
    field("isWalking", &PedestrianSync::isWalking);
}

}  // namespace game
