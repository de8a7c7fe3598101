#pragma once

#include "city/core/HashMapHelper.h"
#include "city/pedestrians/Components.h"

namespace city {

// Visits all who are filed in the cells that a rectangle on the ground touches. Some are outside it, or on another floor.
template <typename Visit>
void EachPersonIn(const KeyedLists<NpcHashEntityComponent>& people, const Vec3& low, const Vec3& high, const Visit& visit) {
    const Int3 first = CellOf(low, HashMapHelper::DEFAULT_CELL_RADIUS), last = CellOf(high, HashMapHelper::DEFAULT_CELL_RADIUS);
    for (int z = first.z; z <= last.z; ++z) {
        for (int x = first.x; x <= last.x; ++x)
            for (const NpcHashEntityComponent& person : people[CellKey({x, 0, z})]) visit(person);
    }
}

template <typename Visit>
void EachPersonNear(const KeyedLists<NpcHashEntityComponent>& people, const Vec3& place, float reach, const Visit& visit) {
    EachPersonIn(people, place - Vec3(reach, 0, reach), place + Vec3(reach, 0, reach), visit);
}

}  // namespace city
