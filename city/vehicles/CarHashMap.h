#pragma once

#include "city/vehicles/Components.h"

#include <span>
#include <vector>

namespace city {

// All cars by place, filed anew in each frame: a single component that others look through to find who is near.
//
//     entities.Single<CarHashMap>().Cars->Near(position, 10, [&](const CarHashEntityComponent& car) { ... return false; });
class CarGrid {
public:
    static constexpr float CellSize = 10;

    // Files the cars. They stay in their order within a cell.
    void Fill(std::span<const CarHashEntityComponent> cars);
    // Calls visit(car) for the cars of all cells that lie within `reach` (10 m at most) of the place, whatever their height,
    // until it returns true. Gives whether it did.
    template <typename F>
    bool Near(const Vec3& position, float reach, F&& visit) const;
    bool IsEmpty() const { return cars_.empty(); }

private:
    std::vector<CarHashEntityComponent> cars_;  // cell by cell
};

struct CarHashMap : Unhashed {
    const CarGrid* Cars = nullptr;
};

}  // namespace city
