#pragma once

#include "city/core/HashMapHelper.h"
#include "city/pedestrians/Components.h"

namespace city {

// Visits all who are filed in the cells within so many metres of a place. Some of them are farther away, or on another floor.
template <typename Visit>
void EachPersonNear(const KeyedLists<NpcHashEntityComponent>& people, const Vec3& place, float reach, const Visit& visit) {
    const Int3 first = CellOf(Flat(place) - Vec3(reach, 0, reach), HashMapHelper::DEFAULT_CELL_RADIUS);
    const Int3 last = CellOf(Flat(place) + Vec3(reach, 0, reach), HashMapHelper::DEFAULT_CELL_RADIUS);
    for (int z = first.z; z <= last.z; ++z)
        for (int x = first.x; x <= last.x; ++x)
            for (const NpcHashEntityComponent& person : people[CellKey({x, 0, z})]) visit(person);
}

}  // namespace city
