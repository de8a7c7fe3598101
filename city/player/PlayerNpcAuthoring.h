#pragma once

#include "engine/scene/Component.h"

// Beside an NpcPhysicsShapeAuthoring, these make a body that of the player ...
namespace city {

class PlayerNpcAuthoring : public engine::Component {};

// ... or of one of the band.
class PlayerMobNpcAuthoring : public engine::Component {};

}  // namespace city
