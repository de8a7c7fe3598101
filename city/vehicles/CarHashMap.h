#pragma once

#include "city/vehicles/Components.h"
#include "engine/base/Cells.h"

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
    // Calls visit(car) for the cars of all cells that lie within `reach` of the place, whatever their height, until it
    // returns true. Gives whether it did.
    template <typename F>
    bool Near(const Vec3& position, float reach, F&& visit) const {
        if (cars_.empty()) return false;
        const Int3 first = CellOf(position - Vec3(reach), CellSize), last = CellOf(position + Vec3(reach), CellSize);
        for (int x = first.x; x <= last.x; ++x)
            for (int z = first.z; z <= last.z; ++z)
                for (const CarHashEntityComponent& car : Bucket(x, z))
                    // Cells far apart may share a bucket.
                    if (const Int3 cell = CellOf(car.Position, CellSize); cell.x == x && cell.z == z && visit(car)) return true;
        return false;
    }
    bool IsEmpty() const { return cars_.empty(); }

private:
    uint32_t BucketOf(int x, int z) const { return static_cast<uint32_t>(CellKey({x, 0, z})) & (starts_.size() - 2); }
    std::span<const CarHashEntityComponent> Bucket(int x, int z) const {
        const uint32_t* start = &starts_[BucketOf(x, z)];
        return {cars_.data() + start[0], cars_.data() + start[1]};
    }

    std::vector<CarHashEntityComponent> cars_;  // bucket by bucket
    std::vector<uint32_t> starts_;              // of each bucket; a power of two of them, and the end
    std::vector<uint32_t> places_;              // Fill's own
};

struct CarHashMap : Unhashed {
    const CarGrid* Cars = nullptr;
};

}  // namespace city
