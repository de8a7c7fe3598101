#pragma once

#include "city/City.h"
#include "engine/base/BucketSort.h"
#include "engine/base/Maths.h"
#include "engine/base/Workers.h"

#include <algorithm>
#include <span>
#include <vector>

namespace city {

// The part of a PlaceGrid that does not depend on what is filed: which things are in which cell of the ground.
class PlaceCells {
public:
    // Makes as many cells as so many things need. They cover a square, and beyond it their numbers begin anew.
    template <typename F>
    void Arrange(size_t things, const F& positionOf) {
        Fit(things);
        sort_.Arrange(things, static_cast<uint32_t>(side_ * side_), [&](size_t i) {
            const Vec3& position = positionOf(i);
            return NumberOf(IndexOf(position.x), IndexOf(position.z));
        });
    }
    const std::vector<uint32_t>& Order() const { return sort_.Order(); }  // the index of the thing at each place

    // Calls visit(first, last) for the places of all cells that a rectangle touches, row by row, until it returns true. Other
    // cells of the same number are among them, so what lies there is only a candidate.
    template <typename F>
    bool Visit(const Vec3& low, const Vec3& high, F&& visit) const {
        const std::vector<uint32_t>& starts = sort_.Starts();
        const int west = IndexOf(low.x), east = std::min(IndexOf(high.x), west + side_ - 1);
        const int south = IndexOf(low.z), north = std::min(IndexOf(high.z), south + side_ - 1);
        for (int z = south; z <= north; ++z) {
            // Neighbours along x lie side by side, but for those across the edge.
            const uint32_t row = NumberOf(0, z), first = NumberOf(west, z), last = NumberOf(east, z);
            const bool isCut = last < first;
            if (visit(starts[first], starts[(isCut ? row + side_ - 1 : last) + 1])) return true;
            if (isCut && visit(starts[row], starts[last + 1])) return true;
        }
        return false;
    }

    static int IndexOf(float v) {
        constexpr float Size = 10, Edge = 1e9f;  // metres
        return v > -Edge && v < Edge ? static_cast<int>(std::floor(v / Size)) : 0;
    }

private:
    void Fit(size_t things);
    uint32_t NumberOf(int x, int z) const { return (z & (side_ - 1)) * side_ + (x & (side_ - 1)); }

    int side_ = 1;  // in cells, a power of two
    BucketSort sort_;
};

// Things by place, filed anew in each frame: others look through them to find who is near. T has a Position.
//
//     cars.Near(position, 10, [&](const CarHashEntityComponent& car) { ... return false; });
template <typename T>
class PlaceGrid {
public:
    void File(std::span<const T> things) {
        cells_.Arrange(things.size(), [&](size_t i) -> const Vec3& { return things[i].Position; });
        things_.resize(things.size());
        spots_.resize(things.size());
        constexpr size_t PartSize = 1024;
        Workers::Shared().Run(static_cast<int>((things.size() + PartSize - 1) / PartSize), [&](int part) {
            for (size_t place = part * PartSize; place < std::min((part + 1) * PartSize, things.size()); ++place) {
                things_[place] = things[cells_.Order()[place]];
                spots_[place] = {things_[place].Position.x, things_[place].Position.z};
            }
        });
    }

    // Calls visit(thing) for all that are at most `reach` away along x and along z, whatever their height, until it returns
    // true. Gives whether it did.
    template <typename F>
    bool Near(const Vec3& position, float reach, F&& visit) const {
        const Vec2 middle{position.x, position.z};
        const auto isNear = [&](const Vec2& spot) {
            return (std::abs(spot.x - middle.x) <= reach) & (std::abs(spot.y - middle.y) <= reach);
        };
        return Find(position - reach, position + reach, isNear, visit);
    }
    // Calls visit(thing) for all in the cells that a rectangle on the ground touches: some of them are up to 10 m outside it.
    template <typename F>
    void Around(const Vec3& low, const Vec3& high, F&& visit) const {
        const int west = PlaceCells::IndexOf(low.x), east = PlaceCells::IndexOf(high.x);
        const int south = PlaceCells::IndexOf(low.z), north = PlaceCells::IndexOf(high.z);
        const auto isAround = [&](const Vec2& spot) {
            const int x = PlaceCells::IndexOf(spot.x), z = PlaceCells::IndexOf(spot.y);
            return (x >= west) & (x <= east) & (z >= south) & (z <= north);
        };
        Find(low, high, isAround, [&](const T& thing) { return visit(thing), false; });
    }
    bool IsEmpty() const { return things_.empty(); }

private:
    template <typename Test, typename F>
    bool Find(const Vec3& low, const Vec3& high, const Test& test, F&& visit) const {
        return !IsEmpty() && cells_.Visit(low, high, [&](uint32_t first, uint32_t last) {
            for (uint32_t place = first; place != last; ++place)
                if (test(spots_[place]) && visit(things_[place])) return true;
            return false;
        });
    }

    PlaceCells cells_;
    std::vector<T> things_;    // cell by cell
    std::vector<Vec2> spots_;  // where they are on the ground: few bytes, which are enough to reject most of them
};

}  // namespace city
