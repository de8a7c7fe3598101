#pragma once

#include "city/road/CityRoads.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNode.h"
#include "engine/scene/SceneObject.h"

#include <optional>
#include <span>

namespace city {

// One direction of the street between two crossings, before the roads are connected.
struct GridStreet {
    TrafficNode* From;  // of the crossing that it leaves
    TrafficNode* To;    // of the crossing that it leads to

    Vec3 Direction() const { return From->Owner().Forward(); }
    Vec3 At(float metres) const { return From->Owner().Position() + Direction() * metres; }
    float Length() const { return Distance(From->Owner().Position(), To->Owner().Position()); }
    bool IsPlain() const { return From->CastConnectedNode({}) == To; }  // no segment has been put into it
};

// The crossings of a plan's grid, by column and row.
class CityGrid {
public:
    CityGrid(const RoadParent& roads, const CityRoadsPlan& plan);

    Int2 Size() const { return size_; }
    Vec3 PositionOf(Int2 crossing) const;
    int ArmsOf(Int2 crossing) const;
    std::optional<GridStreet> StreetBetween(Int2 from, Int2 to) const;  // of two neighbours; none where it is missing
    // Those around a rectangle of crossings, clockwise. None unless all are there.
    std::vector<GridStreet> StreetsAround(Int2 low, Int2 high) const;
    // The same, cut to the grid. If a street is missing there, the ring goes around another rectangle nearby. It is as long, if
    // it can be, and then shares as few streets with the others as it can.
    std::vector<GridStreet> FindRing(Int2 low, Int2 high, std::span<const GridStreet> others) const;

private:
    std::span<TrafficNode* const> NodesOf(Int2 crossing) const;

    Int2 size_;
    Vec3 first_{0, 0, 0};
    float pitch_ = 1;
    std::vector<std::vector<TrafficNode*>> nodes_;  // of each crossing
};

}  // namespace city
