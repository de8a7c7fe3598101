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
    // Files the cars.
    void Fill(std::span<const CarHashEntityComponent> cars);
    // Calls visit(car) for all cars that are at most `reach` away along x and along z, whatever their height, until it
    // returns true. Gives whether it did.
    template <typename F>
    bool Near(const Vec3& position, float reach, F&& visit) const {
        if (cars_.empty()) return false;
        const int west = CellOf(position.x - reach), east = std::min(CellOf(position.x + reach), west + Side - 1);
        const int south = CellOf(position.z - reach), north = std::min(CellOf(position.z + reach), south + Side - 1);
        for (int z = south; z <= north; ++z) {
            // Neighbours along x lie side by side, but for those across the edge.
            const int row = Wrap(z) * Side, first = Wrap(west), last = Wrap(east);
            const bool isCut = last < first;
            if (VisitBuckets(row + first, row + (isCut ? Side - 1 : last), position, reach, visit)) return true;
            if (isCut && VisitBuckets(row, row + last, position, reach, visit)) return true;
        }
        return false;
    }
    bool IsEmpty() const { return cars_.empty(); }

private:
    // The plane is cut into cells, and 256 x 256 of them have buckets. Beyond, they begin anew.
    static constexpr float CellSize = 10;
    static constexpr int Side = 256;

    static int CellOf(float v) {
        constexpr float Edge = 1e9f;
        return v > -Edge && v < Edge ? static_cast<int>(std::floor(v * (1 / CellSize))) : 0;
    }
    static int Wrap(int cell) { return cell & (Side - 1); }
    static int BucketOf(const Vec3& position) { return Wrap(CellOf(position.z)) * Side + Wrap(CellOf(position.x)); }
    template <typename F>
    bool VisitBuckets(int first, int last, const Vec3& position, float reach, F& visit) const {
        for (uint32_t i = starts_[first]; i != starts_[last + 1]; ++i) {
            const CarHashEntityComponent& car = cars_[i];
            if (std::abs(car.Position.x - position.x) <= reach && std::abs(car.Position.z - position.z) <= reach && visit(car))
                return true;
        }
        return false;
    }

    std::vector<CarHashEntityComponent> cars_;  // bucket by bucket
    std::vector<uint32_t> starts_;              // of each bucket, and the end
    std::vector<uint32_t> places_;              // Fill's own
};

struct CarHashMap : Unhashed {
    const CarGrid* Cars = nullptr;
};

}  // namespace city
