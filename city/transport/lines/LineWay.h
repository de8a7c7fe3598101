#pragma once

#include "city/transport/TrafficRoute.h"

#include <unordered_set>

// The ways that a line finds through the streets of the day.
namespace city {

// Lanes of it in one direction, or ways over a crossing between two arms.
bool AreOneStreet(const Path& one, const Path& other);
bool IsIn(std::span<Path* const> streets, const Path& path);
bool AreSideBySide(const Path& one, const Path& other);
bool IsThroughRoad(const Path& path);

// Lanes of one street in one direction, of which a line takes any. The first one is preferred.
using Lanes = std::vector<Path*>;
// The lane comes first. A track is never taken for a lane of the street.
Lanes LanesBeside(Path& lane);

// Where a line ran before the roads changed, and where it may run.
class LineCourse {
public:
    // `streets` are those through which a designer leads it.
    explicit LineCourse(const TrafficRoute& route, std::span<Path* const> streets = {});

    LineCourse Within(std::span<Path* const> way) const;  // its streets, in the lanes in which most stops are served
    bool IsClosed(const Path& path) const;
    float CostOf(const Path& path) const;                     // as many metres
    std::optional<float> DistanceOf(const Path& path) const;  // metres that the path lies aside. None where it leads elsewhere

private:
    std::optional<float> DistanceTo(const Vec3& point, const Vec3& direction) const;

    std::span<const TrafficRoute::Stretch> stretches_;
    bool staysInStreets_;
    std::span<Path* const> way_;
};

struct LineWay {
    std::vector<Path*> Paths;  // behind the first one, to the last street. Empty: no way leads there
    float Cost = INFINITY;
    size_t StreetsPassed = 0;
};

enum class LaneChanges : uint8_t { None, OnTheWay };
using Paths = std::unordered_set<const Path*>;

// The cheapest way from a lane through each of these streets in turn. It takes no path twice, and none of those that are
// closed.
LineWay FindWay(Path& from, std::span<const Lanes> streets, const LineCourse& course, LaneChanges changes = LaneChanges::None,
                const Paths& closed = {});
// ... and back to the lane in which it begins: any one of the first street.
LineWay FindRing(std::span<const Lanes> streets, const LineCourse& course);

// Where a bus changes lanes in a street, in metres along it.
struct LaneChangeRoom {
    float Begin, End;
};
LaneChangeRoom LaneChangeIn(float metresBehindCrossing);

}  // namespace city
