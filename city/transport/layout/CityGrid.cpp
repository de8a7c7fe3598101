#include "city/transport/layout/CityGrid.h"

#include "city/road/RoadParent.h"
#include "engine/scene/SceneObject.h"

#include <glm/common.hpp>

namespace city {

CityGrid::CityGrid(const RoadParent& roads, const CityRoadsPlan& plan)
    : size_(plan.Columns, plan.Rows), first_(INFINITY, 0, INFINITY), nodes_(plan.Columns * plan.Rows) {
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
            nodes_[crossing.x + crossing.y * size_.x] = segment->Owner().GetAllInChildren<TrafficNode>();
    }
}

Vec3 CityGrid::PositionOf(Int2 crossing) const { return first_ + Vec3(crossing.x, 0, crossing.y) * pitch_; }

std::span<TrafficNode* const> CityGrid::NodesOf(Int2 crossing) const {
    const bool isInside = crossing == glm::clamp(crossing, Int2(0), size_ - 1);
    return isInside ? std::span(nodes_[crossing.x + crossing.y * size_.x]) : std::span<TrafficNode* const>();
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
    std::vector<GridStreet> streets;
    Int2 at = low;
    for (const Int2 corner : {Int2(low.x, high.y), high, Int2(high.x, low.y), low}) {
        for (const Int2 step = glm::sign(corner - at); at != corner; at += step) {
            const auto street = StreetBetween(at, at + step);
            if (!street) return {};
            streets.push_back(*street);
        }
    }
    return streets;
}

std::vector<GridStreet> CityGrid::FindRing(Int2 low, Int2 high, std::span<const GridStreet> others) const {
    constexpr int Reach = 3;  // streets that each side may move
    low = glm::max(low, Int2(0));
    high = glm::min(high, size_ - 1);
    std::vector<GridStreet> ring = StreetsAround(low, high);
    if (!ring.empty()) return ring;

    const auto isShared = [&](const GridStreet& street) {
        return std::ranges::find(others, street.From, &GridStreet::From) != others.end();
    };
    const auto sum = [](Int2 sides) { return sides.x + sides.y; };
    std::tuple least(INT_MAX, 0, 0);  // streets that the ring loses, streets that it shares, and how far its sides have moved
    const auto consider = [&](Int2 from, Int2 to) {
        const int lost = std::max(2 * (sum(high - low) - sum(to - from)), 0);
        const int moved = sum(glm::abs(from - low)) + sum(glm::abs(to - high));
        if (std::tuple(lost, 0, moved) >= least) return;
        std::vector<GridStreet> streets = StreetsAround(from, to);
        const std::tuple cost(lost, static_cast<int>(std::ranges::count_if(streets, isShared)), moved);
        if (streets.empty() || cost >= least) return;
        least = cost;
        ring = std::move(streets);
    };
    const Int2 lowest = glm::max(low - Reach, Int2(0)), highest = glm::min(high + Reach, size_ - 1);
    for (int left = lowest.x; left <= low.x + Reach; ++left) {
        for (int bottom = lowest.y; bottom <= low.y + Reach; ++bottom) {
            for (int right = std::max(left + 1, high.x - Reach); right <= highest.x; ++right) {
                for (int top = std::max(bottom + 1, high.y - Reach); top <= highest.y; ++top)
                    consider({left, bottom}, {right, top});
            }
        }
    }
    return ring;
}

}  // namespace city
