#include "city/transport/lines/LineWay.h"

#include "city/road/PathHelper.h"
#include "city/road/TrafficNode.h"

#include <queue>

namespace city {

using Waymark = TrafficRoute::Waymark;
using Stretch = TrafficRoute::Stretch;

static bool IsForTramsOnly(const Path* path) { return path->TrafficGroup() == TrafficGroupType::Tram; }

bool AreOneStreet(const Path& one, const Path& other) {
    return one.sourceTrafficNode == other.sourceTrafficNode && one.connectedTrafficNode == other.connectedTrafficNode &&
           one.IsExternal() == other.IsExternal();
}

bool IsIn(std::span<Path* const> streets, const Path& path) {
    return std::ranges::any_of(streets, [&](const Path* street) { return AreOneStreet(*street, path); });
}

bool AreSideBySide(const Path& one, const Path& other) {
    return one.sourceTrafficNode == other.sourceTrafficNode && one.IsExternal() == other.IsExternal() &&
           std::abs(one.SourceLaneIndex() - other.SourceLaneIndex()) == 1;
}

bool IsThroughRoad(const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    return path.TrafficGroup() != TrafficGroupType{} && end && end->trafficNodeType != TrafficNodeType::Parking;
}

Lanes LanesBeside(Path& lane) {
    Lanes lanes{&lane};
    for (const LaneArray& beside : lane.sourceTrafficNode->Lanes(lane.IsExternal())) {
        for (const Ref<Path>& path : beside.paths) {
            if (path && path != &lane && AreOneStreet(*path, lane) && IsThroughRoad(*path) &&
                IsForTramsOnly(path.Get()) == IsForTramsOnly(&lane))
                lanes.push_back(path.Get());
        }
    }
    return lanes;
}

// LineCourse.

LineCourse::LineCourse(const TrafficRoute& route, std::span<Path* const> streets)
    : stretches_(route.course),
      staysInStreets_(!(stretches_.empty() && streets.empty()) && std::ranges::none_of(stretches_, &Stretch::IsTrack) &&
                      std::ranges::none_of(streets, IsForTramsOnly)) {}

LineCourse LineCourse::Within(std::span<Path* const> way) const {
    LineCourse course = *this;
    course.way_ = way;
    return course;
}

// A line of trams or buses doesn't get onto a railway because that is the shortest way, nor by a change of its streets.
bool LineCourse::IsClosed(const Path& path) const {
    return (staysInStreets_ && IsForTramsOnly(&path)) || (!way_.empty() && !IsIn(way_, path));
}

// The streets on its course hardly count.
float LineCourse::CostOf(const Path& path) const {
    constexpr float OnCourse = 0.1f, ForEachMetreAside = 0.05f, ForMissedStop = 10000;
    const std::optional<float> aside = DistanceOf(path);
    return (aside ? OnCourse + *aside * ForEachMetreAside : path.GetPathLength()) +
           (!way_.empty() && MissesStop(path) ? ForMissedStop : 0);
}

std::optional<float> LineCourse::DistanceOf(const Path& path) const {
    if (stretches_.empty()) return std::nullopt;
    for (const Stretch& stretch : stretches_) {  // laid anew between the same nodes, it may have moved far
        if (stretch.From == path.sourceTrafficNode && stretch.To == path.connectedTrafficNode)
            return static_cast<float>(std::abs(stretch.Lane - path.SourceLaneIndex())) * path.sourceTrafficNode->laneWidth;
    }
    const std::vector<Vec3> line = path.WaypointPositions();
    float farthest = 0;
    for (size_t i = 1; i < line.size(); ++i) {
        const std::optional<float> distance = DistanceTo((line[i - 1] + line[i]) * 0.5f, Normalized(line[i] - line[i - 1]));
        if (!distance) return std::nullopt;
        farthest = std::max(farthest, *distance);
    }
    return farthest;
}

std::optional<float> LineCourse::DistanceTo(const Vec3& point, const Vec3& direction) const {
    constexpr float LeastCosine = 0.85f;
    float nearest = Waymark::Reach;
    for (const Stretch& stretch : stretches_) {
        for (size_t i = 1; i < stretch.Points.size(); ++i) {
            const Vec3 &from = stretch.Points[i - 1], &to = stretch.Points[i];
            const float distance = Distance(PathHelper::NearestPoint(from, to, point), point);
            if (distance < nearest && Dot(to - from, direction) > LeastCosine * Distance(from, to)) nearest = distance;
        }
    }
    return nearest < Waymark::Reach ? std::optional(nearest) : std::nullopt;
}

// Changes of lanes.

// If it has to wait for a gap, it must be clear of the crossing behind it, and of a stop. Over a shorter way its rear would
// swing into the next lane.
LaneChangeRoom LaneChangeIn(float metresBehindCrossing) {
    constexpr float BehindCrossing = 20, BehindNode = 3.5f, Way = 19;
    const float begin = std::max(BehindCrossing - metresBehindCrossing, BehindNode);
    return {begin, begin + Way};
}

namespace {

// The paths that leave the lane at the end of this path.
std::span<const Ref<Path>> WaysOn(const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    if (!end || path.pathConnectionType != PathConnectionType::TrafficNode) return {};
    const bool isExternal = end->isOneWay ? end->isEndOfOneWay : path.IsExternal() == path.ReversedConnectionSide();
    const LaneArray* lane = end->TryToGetLaneData(path.connectedLaneIndex, isExternal);
    return lane ? std::span(lane->paths) : std::span<const Ref<Path>>();
}

// Whether the next crossing lies beyond so many metres of the street.
bool GoesOnFor(float metres, const Path& street) {
    for (const Path* path = &street; path && metres > 0;) {
        metres -= path->GetPathLength();
        const std::span<const Ref<Path>> next = WaysOn(*path);
        path = next.empty() || !next[0] || next[0]->EnterOfCrossroad() ? nullptr : next[0].Get();
    }
    return metres <= 0;
}

// The lanes beside this one to which a bus has room to change.
std::vector<Path*> LanesToChangeTo(const Path& street, float metresBehindCrossing) {
    constexpr float BeforeNode = 6, BeforeCrossing = 21;
    const float end = LaneChangeIn(metresBehindCrossing).End;
    std::vector<Path*> lanes;
    if (street.EnterOfCrossroad() || street.GetPathLength() < end + BeforeNode || !GoesOnFor(end + BeforeCrossing, street))
        return lanes;
    for (const LaneArray& lane : street.sourceTrafficNode->Lanes(street.IsExternal())) {
        for (const Ref<Path>& beside : lane.paths)
            if (beside && AreSideBySide(street, *beside) && IsThroughRoad(*beside)) lanes.push_back(beside.Get());
    }
    return lanes;
}

constexpr float ForOtherLane = 20;  // metres of a longer way that are worth it to be in the preferred lane of a street

// Dijkstra's algorithm, over the paths and how many of the streets lie behind them.
class WaySearch {
public:
    WaySearch(Path& from, std::span<const Lanes> streets, const LineCourse& course, const Paths& closed)
        : streets_(streets), course_(course), closed_(closed), steps_{{&from}}, reached_(2 * (streets.size() + 1)) {
        open_.emplace(0, 0);
    }

    LineWay Run(LaneChanges changes) {
        LineWay way;
        while (!open_.empty()) {
            std::tie(cost_, last_) = open_.top();
            open_.pop();
            const Step step = steps_[last_];
            way.StreetsPassed = std::max(way.StreetsPassed, step.Passed);
            if (step.Passed == streets_.size()) {
                for (int back = last_; back > 0; back = steps_[back].Before) way.Paths.push_back(steps_[back].At);
                std::ranges::reverse(way.Paths);
                way.Cost = cost_;
                break;
            }
            if (!ReachedBy(step).insert(step.At).second) continue;
            for (const Ref<Path>& path : WaysOn(*step.At))
                if (path) Go(*path, Turn::On);
            if (changes == LaneChanges::OnTheWay) ChangeLane(step);
        }
        return way;
    }

private:
    enum class Turn : uint8_t { On, Aside, AsideAsAsked };
    struct Step {
        Path* At;
        size_t Passed = 0;            // streets
        bool HasChangedLane = false;  // a street has room for one change
        int Before = -1;              // its place in `steps_`; -1: none
    };

    Paths& ReachedBy(const Step& step) { return reached_[2 * step.Passed + step.HasChangedLane]; }

    template <typename Condition>
    bool IsOnWay(Condition condition) const {  // the first path aside, to which a ring comes back
        for (int back = last_; back > 0; back = steps_[back].Before)
            if (condition(*steps_[back].At)) return true;
        return false;
    }

    void Go(Path& path, Turn turn) {
        constexpr float ForChange = 100;  // as many metres: less than a way round the block
        const Step& from = steps_[last_];
        const Lanes& next = streets_[from.Passed];
        const auto lane = std::ranges::find(next, &path);
        const bool arrives = lane != next.end();
        // The way to one street leaves the preferred lanes of the later ones to them.
        const auto isForLater = [&] {
            return std::ranges::any_of(streets_.subspan(from.Passed), [&](const Lanes& lanes) { return lanes[0] == &path; });
        };
        if (!arrives && (!IsThroughRoad(path) || course_.IsClosed(path) || closed_.contains(&path) || isForLater())) return;
        const Step step{&path, from.Passed + arrives, turn != Turn::On, last_};
        if (ReachedBy(step).contains(&path) || IsOnWay([&](const Path& other) { return &other == &path; })) return;
        const float metres = turn == Turn::On ? course_.CostOf(path) : turn == Turn::Aside ? ForChange : 0;
        open_.emplace(cost_ + metres + (arrives && lane != next.begin() ? ForOtherLane : 0), std::ssize(steps_));
        steps_.push_back(step);
    }

    void ChangeLane(const Step& step) {
        if (step.Before >= 0 && !step.HasChangedLane) {  // another change may lead back into the first street
            float behindCrossing = 0;
            for (int back = step.Before; back >= 0 && !steps_[back].At->EnterOfCrossroad(); back = steps_[back].Before)
                behindCrossing += steps_[back].At->GetPathLength();
            for (Path* beside : LanesToChangeTo(*step.At, behindCrossing)) Go(*beside, Turn::Aside);
        }
        // The next street is another lane of this one. A line that only changes lanes there still has to go round.
        const Lanes& next = streets_[step.Passed];
        if ((step.Before >= 0 && steps_[step.Before].Passed == step.Passed) || std::ranges::count(next, step.At) > 0) return;
        const Path& first = *steps_[0].At;
        const auto isElsewhere = [&](const Path& path) { return path.sourceTrafficNode != first.sourceTrafficNode; };
        for (Path* lane : next)
            if (AreSideBySide(*step.At, *lane) && (lane != &first || IsOnWay(isElsewhere))) Go(*lane, Turn::AsideAsAsked);
    }

    std::span<const Lanes> streets_;
    const LineCourse& course_;
    const Paths& closed_;
    std::vector<Step> steps_;
    std::vector<Paths> reached_;
    // A cost, and its place in `steps_`: of two that cost the same, the first one counts.
    using Entry = std::pair<float, int>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> open_;
    float cost_ = 0;
    int last_ = 0;
};

}  // namespace

LineWay FindWay(Path& from, std::span<const Lanes> streets, const LineCourse& course, LaneChanges changes,
                const Paths& closed) {
    return WaySearch(from, streets, course, closed).Run(changes);
}

LineWay FindRing(std::span<const Lanes> streets, const LineCourse& course) {
    LineWay ring;
    for (Path* start : streets.front()) {
        std::vector<Lanes> next(streets.begin() + 1, streets.end());
        next.push_back({start});
        LineWay way = FindWay(*start, next, course, LaneChanges::OnTheWay);
        if (start != streets.front().front()) way.Cost += ForOtherLane;
        if (way.Cost < ring.Cost || (ring.Paths.empty() && way.StreetsPassed > ring.StreetsPassed)) ring = std::move(way);
    }
    if (!ring.Paths.empty()) std::ranges::rotate(ring.Paths, ring.Paths.end() - 1);
    return ring;
}

}  // namespace city
