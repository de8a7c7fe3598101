/*
 * Steers somebody on foot round standing cars, by turning a target into an input that leads
 * straight there or to the next corner on the way. Each car becomes a rectangle on the ground,
 * widened by the person's radius, so that the person can be treated as a point. The nearest
 * rectangles are gathered anew for each question, start and target are moved out of them, and if
 * the straight way is blocked, a search over their corners finds the first one to walk to.
 */
#include "city/npc/Steering.h"
#include "city/vehicles/CarFootprint.h"

#include <glm/common.hpp>

namespace city {

namespace {

constexpr float PersonHeight = 1.8f;
constexpr float Brushing = 0.1f;  // metres: who would only brush past a car slides along it

// The ground onto which a car lets nobody's middle, on whichever side it lies.
class Barrier {
public:
    Barrier(const CarHashEntityComponent& car, float radius) : middle_(car.Position) {
        ahead_ = NormalizedSafe(Flat(car.Rotation * Forward));
        // A car that stands on its nose points nowhere along the ground, and any direction will do
        // for its outline.
        if (ahead_ == Zero) ahead_ = Forward;
        side_ = Cross(Up, ahead_);
        Vec3 low(INFINITY), high(-INFINITY);
        for (int corner = 0; corner < 8; ++corner) {
            // The height runs from 0 to 1, not from -0.5 to 0.5, because a car's position is at
            // its underside.
            const Vec3 share(corner & 1 ? 0.5f : -0.5f, corner & 2 ? 1 : 0, corner & 4 ? 0.5f : -0.5f);
            const Vec3 way = car.Rotation * (car.BoundsSize * share);
            const Vec3 own(Dot(way, side_), way.y, Dot(way, ahead_));
            low = glm::min(low, own);
            high = glm::max(high, own);
        }
        // The middle moves because a tilted car does not lie evenly about its position. One 2 wide
        // and 1.5 high, rolled by 90 degrees, reaches from 0 to 1.5 on one side: the middle shifts
        // by 0.75, and half_.x is 0.75 plus the radius.
        middle_ += side_ * ((low.x + high.x) / 2) + ahead_ * ((low.z + high.z) / 2);
        half_ = {(high.x - low.x) / 2 + radius, (high.z - low.z) / 2 + radius};
        bottom_ = car.Position.y + low.y;
        top_ = car.Position.y + high.y;
    }

    // A car on a bridge 5 m above the feet is in nobody's way, as 1.8 is less than 5.
    bool IsLevelWith(const Vec3& feet) const { return feet.y < top_ && feet.y + PersonHeight > bottom_; }
    bool Contains(const Vec3& point) const {
        const Vec2 own = ToOwn(point);
        return std::abs(own.x) < half_.x && std::abs(own.y) < half_.y;
    }
    // The share of a straight way before it, by the slabs of its outline. 1: the way does not lead into it, or begins there.
    float ShareBefore(const Vec3& from, const Vec3& to) const {
        // With half_ 1 by 2, a way from -3 to 3 across the middle enters at (-1 + 3) / 6 = 1/3 and
        // leaves at 2/3, so the result is 1/3.
        const Vec2 start = ToOwn(from), way = ToOwn(to) - start;
        float enters = 0, leaves = 1;
        for (int axis = 0; axis < 2; ++axis) {
            // A way parallel to this pair of edges misses the outline if it runs beyond them;
            // between them it sets no limit, and dividing by zero is avoided.
            if (way[axis] == 0 && std::abs(start[axis]) >= half_[axis]) return 1;
            if (way[axis] == 0) continue;
            const float one = (-half_[axis] - start[axis]) / way[axis], other = (half_[axis] - start[axis]) / way[axis];
            enters = std::max(enters, std::min(one, other));
            leaves = std::min(leaves, std::max(one, other));
        }
        // Whoever begins inside would otherwise get 0 and could not walk out.
        return Contains(from) || enters >= leaves ? 1 : enters;
    }
    // So far beyond its outline, in the order in which one would walk round it.
    std::array<Vec3, 4> Corners(float berth, float height) const {
        const Vec3 side = side_ * (half_.x + berth), ahead = ahead_ * (half_.y + berth);
        const Vec3 middle(middle_.x, height, middle_.z);
        return {middle - side - ahead, middle - side + ahead, middle + side + ahead, middle + side - ahead};
    }
    // Just outside, on each of its sides.
    std::array<Vec3, 4> WaysOut(const Vec3& point) const {
        constexpr float Outside = 0.02f;
        // With own.x 0.5 and an edge at 1.02, one side is 0.52 away and the other 1.52.
        const Vec2 own = ToOwn(point), edge = half_ + Outside;
        return {point + side_ * (edge.x - own.x), point - side_ * (edge.x + own.x), point + ahead_ * (edge.y - own.y),
                point - ahead_ * (edge.y + own.y)};
    }

private:
    Vec2 ToOwn(const Vec3& point) const {
        const Vec3 way = point - middle_;
        return {Dot(way, side_), Dot(way, ahead_)};
    }

    Vec3 middle_, side_, ahead_;
    Vec2 half_;  // to a side and to an end
    float bottom_, top_;
};

class Barriers {
public:
    // Of the nearest cars that stand.
    Barriers(const CarGrid& cars, const NavAgentConfig& config, const Vec3& feet, float radius) {
        constexpr size_t Most = 6;
        std::vector<std::pair<float, const CarHashEntityComponent*>> near;
        cars.Near(feet, CarReach, [&](const CarHashEntityComponent& car) {
            if (LengthSquared(car.Velocity) <= config.MaxObstacleSpeed * config.MaxObstacleSpeed)
                near.emplace_back(DistanceSquared(car.Position, feet), &car);
            return false;
        });
        // Nearest first, so that the limit drops the farthest. Cars on another level do not use up
        // a place.
        std::ranges::sort(near, {}, [](const auto& one) { return one.first; });
        for (const auto& [distance, car] : near) {
            if (const Barrier barrier(*car, radius); all_.size() < Most && barrier.IsLevelWith(feet)) all_.push_back(barrier);
        }
    }

    bool Stop(const Vec3& from, const Vec3& to) const {
        return std::ranges::any_of(all_, [&](const Barrier& one) { return one.ShareBefore(from, to) < 1; });
    }
    bool Contain(const Vec3& point) const {
        return std::ranges::any_of(all_, [&](const Barrier& one) { return one.Contains(point); });
    }
    // The nearest place outside. None: there is no room beside the car either.
    std::optional<Vec3> Outside(const Vec3& point) const {
        std::optional<Vec3> nearest;
        if (!Contain(point)) return point;
        for (const Barrier& barrier : all_) {
            if (!barrier.Contains(point)) continue;
            for (const Vec3& out : barrier.WaysOut(point)) {
                // A way out of one car may end inside its neighbour, so each candidate is tested
                // against all barriers.
                if (!Contain(out) && (!nearest || DistanceSquared(out, point) < DistanceSquared(*nearest, point)))
                    nearest = out;
            }
        }
        return nearest;
    }
    // Round which ways lead. Between two cars that stand close together people squeeze through.
    void AddCorners(std::vector<Vec3>& corners, float height) const {
        constexpr float Berth = 0.4f, Least = 0.05f;  // metres
        for (const Barrier& barrier : all_) {
            const std::array wide = barrier.Corners(Berth, height), close = barrier.Corners(Least, height);
            for (size_t i = 0; i < wide.size(); ++i) {
                // If 0.3 m are left between two outlines, a corner at 0.4 m falls into the
                // neighbour, while the one at 0.05 m still fits.
                if (!Contain(wide[i])) corners.push_back(wide[i]);
                else if (!Contain(close[i])) corners.push_back(close[i]);
            }
        }
    }

private:
    std::vector<Barrier> all_;
};

// Dijkstra's algorithm on the visibility graph of all corners. Gives the first point after the start; none: no way leads there.
std::optional<Vec3> FirstCorner(const Barriers& barriers, const Vec3& from, const Vec3& to) {
    constexpr float There = 0.05f;  // metres
    // The target has index 0, which the search below relies on to know when it has arrived.
    std::vector<Vec3> points{to};
    barriers.AddCorners(points, from.y);
    struct Reached {
        float Length = INFINITY;
        std::optional<size_t> First;  // on the way there
        bool IsDone = false;
    };
    std::vector<Reached> reached(points.size());
    const auto spread = [&](const Vec3& start, float length, std::optional<size_t> first) {
        for (size_t i = 0; i < points.size(); ++i) {
            const float distance = Distance(start, points[i]);
            // The test against the barriers is the costliest and comes last.
            if (reached[i].IsDone || length + distance >= reached[i].Length || barriers.Stop(start, points[i])) continue;
            // Whoever stands at a corner goes on to the next one.
            const bool isHere = !first && distance < There && i != 0;
            // The first corner is handed on along the way, so the route need not be traced back at
            // the end.
            reached[i] = {length + distance, first ? first : isHere ? std::nullopt : std::optional(i)};
        }
    };
    spread(from, 0, std::nullopt);
    while (true) {
        const auto next =
            std::ranges::min_element(reached, {}, [](const Reached& one) { return one.IsDone ? INFINITY : one.Length; });
        // Points that are done count as infinitely far. If even the least is infinite, what is
        // left cannot be reached.
        if (next->IsDone || next->Length == INFINITY) return std::nullopt;
        const auto index = static_cast<size_t>(next - reached.begin());
        if (index == 0) return points[next->First.value_or(0)];
        next->IsDone = true;
        spread(points[index], next->Length, next->First);
    }
}

}  // namespace

Vec2 InputRoundCars(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& point, float radius) {
    constexpr float There = 0.1f;  // metres
    const Barriers barriers(cars, config, from, radius - Brushing);
    // The target is brought to the height of the feet, so that distances are measured on the
    // ground.
    const std::optional<Vec3> to = barriers.Outside(Vec3(point.x, from.y, point.z)), start = barriers.Outside(from);
    // Zero means both that the target is reached and that no way leads there; InputAlongPath then
    // tries the next point.
    if (!to || !start || Distance(from, *to) < There) return Vec2(0);
    if (!barriers.Stop(*start, *to)) return InputTowards(from, *to);
    const std::optional<Vec3> corner = FirstCorner(barriers, *start, *to);
    return corner ? InputTowards(from, *corner) : Vec2(0);
}

Vec2 InputAlongPath(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& corner,
                    Elements<NavWaypointElement> path, float radius) {
    const Vec2 input = InputRoundCars(cars, config, from, corner, radius);
    if (input != Vec2(0) || path.size() < 2) return input;
    // The path is stored backwards: its last element is the next to walk to. At least two elements
    // are there, so one remains after the removal.
    const size_t next = path.size() - 1;
    if (path[next].Position == corner) path.RemoveAt(next);
    return InputRoundCars(cars, config, from, path[path.size() - 1].Position, radius);
}

Vec3 UpToCars(const CarGrid& cars, const Vec3& from, const Vec3& to, float radius) {
    float share = 1;
    // The search widens with the length of the way, so that cars near its far end are found. The
    // car met first decides: shares of 0.7 and 0.4 give 0.4.
    cars.Near(from, CarReach + Distance(from, to), [&](const CarHashEntityComponent& car) {
        share = std::min(share, Barrier(car, radius - Brushing).ShareBefore(from, to));
        return false;
    });
    return Lerp(from, to, share);
}

}  // namespace city
