/*
 * Turns routes into the lanes that cars drive on, beginning with the given ones and taking in the
 * routes that those lead on to. A route that is too long or too far out gets no lane and is
 * logged. A lane first gets evenly spaced points and then speeds, which are worked out from those
 * points. Once the lanes are known, those of one object are compared to find where they meet, and
 * last, links that lead out of a circuit are removed. Lanes name each other by index, so their
 * order must stay as it is.
 */
#include "game/generator/streets/traffic/Lanes.h"

#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/SceneObject.h"
#include "game/generator/streets/traffic/Driving.h"
#include "game/generator/streets/traffic/WaypointRoute.h"

#include <map>

namespace game {

namespace {

constexpr float PointDistance = 0.5f;
constexpr float CarsPass = 2.9f;  // metres between the middles of two lanes on which cars pass each other

// At least two corners come back, so that there is a side to measure: a lone waypoint is doubled,
// and a route without waypoints gets its owner's position twice.
std::vector<Vec3> CornersOf(const WaypointRoute& route) {
    std::vector<Vec3> corners;
    for (const Vec3& waypoint : route.waypoints) corners.push_back(route.Owner().ToWorld(waypoint));
    if (corners.size() < 2) corners.resize(2, corners.empty() ? route.Owner().Position() : corners[0]);
    return corners;
}

// Cars need places that are exact to a centimetre, and a point for each half metre.
constexpr float Furthest = 100'000, Longest = 20'000;  // metres

bool CanBeDriven(const WaypointRoute& route) {
    const std::vector<Vec3> corners = CornersOf(route);
    float length = 0;
    for (size_t i = 1; i < corners.size(); ++i) length += Distance(corners[i - 1], corners[i]);
    const bool isNear = std::ranges::all_of(corners, [](const Vec3& corner) { return Length(corner) <= Furthest; });
    return isNear && length <= Longest;
}

void Measure(Lane& lane, const WaypointRoute& route) {
    const std::vector<Vec3> corners = CornersOf(route);
    for (size_t i = 1; i < corners.size(); ++i) lane.Length += Distance(corners[i - 1], corners[i]);

    // Even a route whose corners coincide gets one part and so two points, which the divisions
    // below and PointBefore rely on.
    lane.Length = std::max(lane.Length, PointDistance);
    // Rounding down makes the parts slightly longer than PointDistance: 10.3 m gives 20 parts of
    // 0.515 m, hence 21 points with one at either end.
    const int parts = static_cast<int>(lane.Length / PointDistance);
    size_t corner = 1;
    float passed = 0;  // up to the corner before
    for (int i = 0; i <= parts; ++i) {
        const float distance = lane.Length * static_cast<float>(i) / static_cast<float>(parts);
        float side = Distance(corners[corner - 1], corners[corner]);
        // Passes several corners at once where sides are short. The last side is never left, even
        // when rounding puts the distance beyond it.
        while (corner + 1 < corners.size() && distance > passed + side) {
            passed += side;
            ++corner;
            side = Distance(corners[corner - 1], corners[corner]);
        }
        lane.Points.push_back(side > 0 ? Lerp(corners[corner - 1], corners[corner], (distance - passed) / side)
                                       : corners[corner]);
    }
}

void LimitSpeeds(Lane& lane) {
    constexpr int Reach = 4;  // points: short enough for a bend, and long enough to smooth its corners
    const int last = static_cast<int>(lane.Points.size()) - 1;
    const float distance = lane.Length / static_cast<float>(last);
    lane.Speeds.assign(lane.Points.size(), Driving::TopSpeed);
    for (int i = 0; i <= last; ++i) {
        const int from = std::max(0, i - Reach), to = std::min(last, i + Reach);
        const Vec3 in = Normalized(lane.Points[static_cast<size_t>(i)] - lane.Points[static_cast<size_t>(from)]);
        const Vec3 out = Normalized(lane.Points[static_cast<size_t>(to)] - lane.Points[static_cast<size_t>(i)]);
        // An end has no stretch on one side to measure a bend with, so it keeps TopSpeed here. The
        // pass below can still lower the first point.
        if (from == i || to == i) continue;
        // Rounding can take the product of two unit vectors beyond 1, where acos yields no number.
        const float angle = std::acos(std::clamp(Dot(in, out), -1.0f, 1.0f));
        // Radius is arc by angle, and the arc between the middles of both stretches is half their
        // sum. At a right-angled corner that is 2 m / 1.57, so 1.27 m and about 1.8 m/s. The least
        // angle avoids a division by zero on a straight.
        const float radius = static_cast<float>(to - from) * distance / 2 / std::max(angle, 1e-3f);
        lane.Speeds[static_cast<size_t>(i)] = Driving::SpeedInBend(radius);
    }
    // Runs backwards so that each point sees the already lowered speed of the next. Half a metre
    // before a place for 1.8 m/s, 2.5 m/s are allowed: the root of 1.8 * 1.8 + 2 * 3 * 0.5.
    for (size_t i = lane.Points.size() - 1; i-- > 0;)
        lane.Speeds[i] = std::min(lane.Speeds[i], Driving::SpeedBefore(lane.Speeds[i + 1], distance));
}

// Metres of `lane` after which it stays clear of the other one; none when it never comes near.
std::optional<float> ClearAfter(const Lane& lane, const Lane& other) {
    // Searching from the end finds the last near point, even if the lane comes near more than
    // once. With 41 points on 20 m, point 30 gives 15 m.
    for (size_t i = lane.Points.size(); i-- > 0;) {
        const bool isNear = std::ranges::any_of(
            other.Points, [&](const Vec3& point) { return DistanceSquared(point, lane.Points[i]) < CarsPass * CarsPass; });
        if (isNear) return lane.Length * static_cast<float>(i) / static_cast<float>(lane.Points.size() - 1);
    }
    return std::nullopt;
}

bool IsSamePlace(const Vec3& a, const Vec3& b) { return DistanceSquared(a, b) < 0.25f; }

void FindNeighbours(std::vector<Lane>& lanes, std::span<const int> ofOneObject) {
    for (const int index : ofOneObject) {
        for (const int other : ofOneObject) {
            if (index == other) continue;
            Lane &lane = lanes[static_cast<size_t>(index)], &beside = lanes[static_cast<size_t>(other)];
            // Measured along the other lane, which is why each pair is visited from both sides.
            const std::optional<float> clear = ClearAfter(beside, lane);
            if (!clear) continue;
            // The start is tested first, so lanes that share both ends count as forks. Crossing
            // takes the rest, also lanes that merely run side by side closer than CarsPass.
            if (IsSamePlace(lane.Points[0], beside.Points[0])) lane.Forks.push_back({other, *clear});
            else if (IsSamePlace(lane.Points.back(), beside.Points.back())) lane.Joins.push_back(other);
            else lane.Crossing.push_back({other, *clear});
        }
    }
    const auto at = [&](int index) -> Lane& { return lanes[static_cast<size_t>(index)]; };
    // Forks alone make no junction, but one crossing or join marks all lanes of the object.
    const bool isJunction =
        std::ranges::any_of(ofOneObject, [&](int index) { return !at(index).Crossing.empty() || !at(index).Joins.empty(); });
    for (const int index : ofOneObject) at(index).IsInJunction = isJunction;
}

// Lanes that all lead to each other have the same number (Kosaraju's algorithm).
std::vector<int> CircuitsOf(const std::vector<Lane>& lanes) {
    using Links = std::vector<std::vector<int>>;
    Links after(lanes.size()), before(lanes.size());
    for (size_t i = 0; i < lanes.size(); ++i) {
        after[i] = lanes[i].Next;
        for (const int next : lanes[i].Next) before[static_cast<size_t>(next)].push_back(static_cast<int>(i));
    }

    // Marks all lanes that can be reached and have no mark. They are noted in `done` when all behind them have been visited.
    std::vector<int> marks;
    const auto visit = [&](int start, int mark, const Links& links, std::vector<int>& done) {
        std::vector<std::pair<int, size_t>> way;  // with how many links of each have been followed
        const auto enter = [&](int lane) {
            int& own = marks[static_cast<size_t>(lane)];
            if (own < 0) own = mark, way.emplace_back(lane, 0);
        };
        enter(start);
        while (!way.empty()) {
            // A copy, so that `followed` still names the link to take after the count on the stack
            // has gone up.
            const auto [lane, followed] = way.back();
            const std::vector<int>& next = links[static_cast<size_t>(lane)];
            if (followed == next.size()) {
                done.push_back(lane);
                way.pop_back();
            } else {
                ++way.back().second;
                enter(next[followed]);
            }
        }
    };
    std::vector<int> order, unused;
    marks.assign(lanes.size(), -1);
    for (size_t i = 0; i < lanes.size(); ++i) visit(static_cast<int>(i), 0, after, order);
    marks.assign(lanes.size(), -1);
    // The lane finished last goes first, now against the links, which keeps each walk within one
    // circuit. With links 0 to 1, 1 to 0 and 1 to 2, the order is 2, 1, 0 and lanes 0, 1, 2 get
    // the marks 2, 2, 0.
    for (size_t i = order.size(); i-- > 0;) visit(order[i], static_cast<int>(i), before, unused);
    return marks;
}

// Junctions have no way straight on, so some streets lead into rings that nobody can leave: all cars would end up there. They
// only take ways from which they can come back.
void StayInCircuits(std::vector<Lane>& lanes) {
    const std::vector<int> circuits = CircuitsOf(lanes);
    for (size_t i = 0; i < lanes.size(); ++i) {
        const auto leavesIt = [&](int next) { return circuits[static_cast<size_t>(next)] != circuits[i]; };
        // A lane whose links all lead out keeps them, or cars could not go on from it. In the
        // example of CircuitsOf, lane 1 loses its link to 2 and keeps the one to 0.
        if (!std::ranges::all_of(lanes[i].Next, leavesIt)) std::erase_if(lanes[i].Next, leavesIt);
    }
}

size_t PointBefore(const Lane& lane, float part) {
    // Stops at the last point but one, so that a point always follows.
    return static_cast<size_t>(std::clamp(part, 0.0f, static_cast<float>(lane.Points.size() - 2)));
}

}  // namespace

Vec3 Lane::PointAt(float distance) const {
    const float part = distance / Length * static_cast<float>(Points.size() - 1);
    const size_t before = PointBefore(*this, part);
    // The share may leave 0 to 1: on 10 m with 21 points, 11 m gives part 22, point 19 and a share
    // of 3.
    return Lerp(Points[before], Points[before + 1], part - static_cast<float>(before));
}

float Lane::SpeedAt(float distance) const {
    // Takes the speed of the point before, without blending; at the end and beyond, that of the
    // last point but one.
    return Speeds[PointBefore(*this, distance / Length * static_cast<float>(Points.size() - 1))];
}

std::vector<Lane> LanesFrom(std::span<WaypointRoute* const> routes) {
    std::vector<Lane> lanes;
    constexpr int None = -1;  // it can't be driven
    std::vector<const WaypointRoute*> unfit;
    std::map<const WaypointRoute*, int> indexes;
    const auto indexOf = [&](WaypointRoute& route) {
        // Entered as None first, so an unfit route is noted once, however many lead on to it.
        const auto [found, isNew] = indexes.emplace(&route, None);
        if (isNew && !CanBeDriven(route)) {
            unfit.push_back(&route);
        } else if (isNew) {
            found->second = static_cast<int>(lanes.size());
            lanes.emplace_back().Route = route;
        }
        return found->second;
    };
    for (WaypointRoute* route : routes) indexOf(*route);

    std::map<const SceneObject*, std::vector<int>> byObject;
    for (size_t i = 0; i < lanes.size(); ++i) {  // it grows meanwhile
        const WaypointRoute& route = *lanes[i].Route;
        byObject[&route.Owner()].push_back(static_cast<int>(i));
        Measure(lanes[i], route);
        LimitSpeeds(lanes[i]);
        for (const Ref<WaypointRoute>& followOn : route.followOns) {
            if (!followOn) continue;
            // This can add a lane and move the whole vector, so lanes[i] is looked up anew
            // afterwards.
            const int next = indexOf(*followOn);
            if (next != None) lanes[i].Next.push_back(next);
        }
    }
    if (!unfit.empty()) {  // in a city that lies too far away, these are all
        Log::Error(
            "{}: cars can't follow this route, nor {} others. Keep waypoints within {} km of the origin, and a route "
            "shorter than {} km",
            PathInScene(*unfit[0]), unfit.size() - 1, Furthest / 1000, Longest / 1000);
    }
    // Compares points, so it has to wait until the loop above has measured every lane.
    for (const auto& [object, indexes] : byObject) FindNeighbours(lanes, indexes);
    StayInCircuits(lanes);
    return lanes;
}

}  // namespace game
