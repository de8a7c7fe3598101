#pragma once

#include "city/vehicles/Components.h"
#include "engine/base/KeyedLists.h"

namespace city {

// A person as others find them near a place.
struct NpcHashEntityComponent {
    city::Entity Entity;
    Vec3 Position{0, 0, 0};
    city::FactionType FactionType = FactionType::All;
    float ColliderRadius = 0;
    bool IsObstacle = false;  // to cars
};

// All people by place: a single component. The key is HashMapHelper's for the position at height 0, in cells of its default
// size.
struct NpcHashMap : Unhashed {
    const KeyedLists<NpcHashEntityComponent>* NpcMultiHashMap = nullptr;
};

}  // namespace city
