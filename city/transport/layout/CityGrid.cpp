#include "city/transport/layout/CityGrid.h"

#include "city/road/RoadParent.h"
#include "engine/scene/SceneObject.h"

#include <glm/common.hpp>

namespace city {

CityGrid::CityGrid(const RoadParent& roads, const CityRoadsPlan& plan)
    : size_(plan.Columns, plan.Rows), first_(INFINITY, 0, INFINITY), crossings_(plan.Columns * plan.Rows) {
    const std::vector<RoadSegment*> segments = roads.Owner().GetAllInChildren<RoadSegment>();
    float east = -INFINITY;
    for (const RoadSegment* segment : segments) {
        first_ = glm::min(first_, segment->Owner().Position());
        east = std::max(east, segment->Owner().Position().x);
    }
    pitch_ = (east - first_.x) / static_cast<float>(size_.x - 1);
    for (const RoadSegment* segment : segments) {
        const Vec3 position = segment->Owner().Position(), steps = (position - first_) / pitch_;
        const Int2 crossing(std::lround(steps.x), std::lround(steps.z));
        if (crossing.y < size_.y && Distance(position, PositionOf(crossing)) < 1)
            crossings_[crossing.x + crossing.y * size_.x] = segment;
    }
}

Vec3 CityGrid::PositionOf(Int2 crossing) const { return first_ + Vec3(crossing.x, 0, crossing.y) * pitch_; }

std::vector<TrafficNode*> CityGrid::NodesOf(Int2 crossing) const {
    const bool isInside = crossing == glm::clamp(crossing, Int2(0), size_ - 1);
    const RoadSegment* segment = isInside ? crossings_[crossing.x + crossing.y * size_.x] : nullptr;
    return segment ? segment->Owner().GetAllInChildren<TrafficNode>() : std::vector<TrafficNode*>();
}

int CityGrid::ArmsOf(Int2 crossing) const { return static_cast<int>(NodesOf(crossing).size()); }

std::optional<GridStreet> CityGrid::StreetBetween(Int2 from, Int2 to) const {
    const auto nodeTowards = [&](Int2 crossing, Int2 other) -> TrafficNode* {
        for (TrafficNode* node : NodesOf(crossing))
            if (Dot(node->Owner().Forward(), Normalized(PositionOf(other) - PositionOf(crossing))) > 0.9f) return node;
        return nullptr;
    };
    const GridStreet street{nodeTowards(from, to), nodeTowards(to, from)};
    return street.From && street.To ? std::optional(street) : std::nullopt;
}

std::vector<GridStreet> CityGrid::StreetsAround(Int2 low, Int2 high) const {
    low = glm::max(low, Int2(0));
    high = glm::min(high, size_ - 1);
    std::vector<GridStreet> streets;
    Int2 at = low;
    for (const Int2 corner : {Int2(low.x, high.y), high, Int2(high.x, low.y), low}) {
        for (const Int2 step = glm::sign(corner - at); at != corner; at += step)
            if (const auto street = StreetBetween(at, at + step)) streets.push_back(*street);
    }
    return streets;
}

}  // namespace city
