#include "city/player/PlayerNpcAuthoring.h"

#include "city/core/Trackers.h"
#include "city/player/Components.h"
#include "engine/baking/Baker.h"
#include "engine/physics/Components.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PlayerNpcAuthoring) {}
BAKER(PlayerNpcAuthoring) {
    baker.Add(
        baker.Self(),
        ComponentSet::Of<PlayerNpcComponent, PlayerTag, PlayerPhysicsShapeComponent, PlayerMobTag, StatefulTriggerEvent>());
}

COMPONENT(PlayerMobNpcAuthoring) {}
BAKER(PlayerMobNpcAuthoring) { baker.Add(baker.Self(), ComponentSet::Of<PlayerMobNpcComponent, PlayerMobTag>()); }

}  // namespace city
