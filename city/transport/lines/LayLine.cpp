#include "city/road/PathHelper.h"
#include "city/road/RoadPicture.h"
#include "city/road/TrafficNode.h"
#include "city/transport/TrafficRoute.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <map>
#include <queue>
#include <unordered_map>
#include <unordered_set>

namespace city {

namespace {

using Waymark = TrafficRoute::Waymark;
using Stretch = TrafficRoute::Stretch;

// The paths that leave the lane at which this one ends.
std::span<const Ref<Path>> WaysOn(const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    if (!end || path.pathConnectionType != PathConnectionType::TrafficNode) return {};
    const bool isExternal = end->isOneWay ? end->isEndOfOneWay : path.IsExternal() == path.ReversedConnectionSide();
    const LaneArray* lane = end->TryToGetLaneData(path.connectedLaneIndex, isExternal);
    return lane ? std::span(lane->paths) : std::span<const Ref<Path>>();
}

bool IsThroughRoad(const Path& path) {
    const TrafficNode* end = path.connectedTrafficNode.Get();
    return path.TrafficGroup() != TrafficGroupType{} && end && end->trafficNodeType != TrafficNodeType::Parking;
}

bool IsForTramsOnly(const Path* path) { return path->TrafficGroup() == TrafficGroupType::Tram; }

// Where a line ran before the roads changed.
class Course {
public:
    // `streets` are those through which a designer leads it.
    explicit Course(const TrafficRoute& route, std::span<Path* const> streets = {})
        : stretches_(route.course),
          staysInStreets_(!(stretches_.empty() && streets.empty()) && std::ranges::none_of(stretches_, &Stretch::IsTrack) &&
                          std::ranges::none_of(streets, IsForTramsOnly)) {}

    // For the shortest way, wherever it ran.
    Course Forgotten() const {
        Course course = *this;
        course.stretches_ = {};
        return course;
    }

    // A line of trams or buses doesn't get onto a railway because that is the shortest way, nor by a change of its streets.
    bool IsClosed(const Path& path) const { return staysInStreets_ && IsForTramsOnly(&path); }

    // Metres that the path lies aside of it. None where it leads elsewhere.
    std::optional<float> DistanceOf(const Path& path) const {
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

private:
    std::optional<float> DistanceTo(const Vec3& point, const Vec3& direction) const {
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

    std::span<const Stretch> stretches_;
    bool staysInStreets_;
};

// Metres as a line counts them between two of its streets: those on its course hardly do.
float CostOf(const Path& path, const Course& course) {
    constexpr float OnCourse = 0.1f, ForEachMetreAside = 0.05f;
    const std::optional<float> aside = course.DistanceOf(path);
    return aside ? OnCourse + *aside * ForEachMetreAside : path.GetPathLength();
}

bool AreSideBySide(const Path& one, const Path& other) {
    return one.sourceTrafficNode == other.sourceTrafficNode && one.IsExternal() == other.IsExternal() &&
           std::abs(one.SourceLaneIndex() - other.SourceLaneIndex()) == 1;
}

// The lanes beside this one to which a bus has room to change.
std::vector<Path*> LanesToChangeTo(const Path& street) {
    constexpr float LeastLength = 60;
    std::vector<Path*> lanes;
    if (street.EnterOfCrossroad() || street.GetPathLength() < LeastLength) return lanes;
    for (const LaneArray& lane : street.sourceTrafficNode->Lanes(street.IsExternal())) {
        for (const Ref<Path>& beside : lane.paths)
            if (beside && AreSideBySide(street, *beside) && IsThroughRoad(*beside)) lanes.push_back(beside.Get());
    }
    return lanes;
}

enum class LaneChanges : uint8_t { None, OnTheWay };

using Paths = std::unordered_set<const Path*>;

// The paths between the two, without those that are taken. Dijkstra's algorithm.
std::optional<std::vector<Path*>> FindWay(Path& from, const Path& to, const Course& course, const Paths& taken = {},
                                          LaneChanges changes = LaneChanges::None) {
    constexpr float ForChange = 300;  // as many metres
    struct Step {
        float Cost;
        int Number;  // of two that cost the same, the first one counts
        Path *At, *Before;
        bool operator>(const Step& other) const { return std::tie(Cost, Number) > std::tie(other.Cost, other.Number); }
    };
    int number = 0;
    std::priority_queue<Step, std::vector<Step>, std::greater<>> open;
    open.push({0, number, &from, nullptr});
    std::unordered_map<const Path*, Path*> before;
    while (!open.empty()) {
        const Step step = open.top();
        open.pop();
        if (step.At == &to && step.Before) {
            std::vector<Path*> way;
            for (Path* path = step.Before; path != &from; path = before[path]) way.insert(way.begin(), path);
            return way;
        }
        if (!before.emplace(step.At, step.Before).second) continue;
        const std::span<const Ref<Path>> waysOn = WaysOn(*step.At);
        std::vector<Path*> next(waysOn.size());
        std::ranges::transform(waysOn, next.begin(), &Ref<Path>::Get);
        // A street has room for one change, and another one may have led into the first street.
        if (changes == LaneChanges::OnTheWay && step.Before && !AreSideBySide(*step.Before, *step.At))
            std::ranges::copy(LanesToChangeTo(*step.At), std::back_inserter(next));
        for (size_t i = 0; i < next.size(); ++i) {
            const auto isOpen = [&](const Path& path) {
                return IsThroughRoad(path) && !course.IsClosed(path) && !before.contains(&path) && !taken.contains(&path);
            };
            if (!next[i] || (next[i] != &to && !isOpen(*next[i]))) continue;
            const float cost = i < waysOn.size() ? CostOf(*next[i], course) : ForChange;
            open.push({step.Cost + cost, ++number, next[i], step.At});
        }
    }
    return std::nullopt;
}

// The nearest open path that runs its way, or null. In a junction that was laid there since, it is the one that leads straight
// on as the street did, although others share its beginning or its end.
Path* PathAt(const TrafficRoute& route, const Waymark& mark, float reach = Waymark::Reach) {
    constexpr float LeastCosine = 0.7f, ForTurning = 2;
    const Course course(route);
    Path* nearest = nullptr;
    for (Path* path : route.GetStage().FindAll<Path>()) {
        const std::vector<Vec3> points = path->WaypointPositions();
        if (points.size() < 2 || path->SourceLaneIndex() < 0 || !IsThroughRoad(*path) || course.IsClosed(*path)) continue;
        const int stretch = PathHelper::NearestStretch(points, mark.Position);
        const Vec3 &from = points[stretch], &to = points[stretch + 1];
        const auto alike = [&](size_t i) { return Dot(Normalized(points[i + 1] - points[i]), mark.Direction); };
        const float turn = 1 - std::min(alike(0), alike(points.size() - 2));
        const float distance = Distance(PathHelper::NearestPoint(from, to, mark.Position), mark.Position) +
                               (path->EnterOfCrossroad() ? ForTurning * turn : 0);
        if (distance >= reach || alike(stretch) < LeastCosine) continue;
        reach = distance;
        nearest = path;
    }
    return nearest;
}

// What was laid between two crossings in place of a street that is gone. Null: they are joined no more.
Path* FindNewStreet(const TrafficRoute& route, const Waymark& mark) {
    const size_t count = route.routes.size();
    const auto at = [&](size_t i) {
        Path* path = route.routes[i % count].Get();
        return path && path->SourceLaneIndex() >= 0 ? path : nullptr;
    };
    size_t before = *mark.Street + count, after = before;
    while (!at(before) && before > *mark.Street) --before;
    if (!at(before)) return nullptr;
    while (!at(after)) ++after;

    Paths crossings;
    for (const Path* path : route.GetStage().FindAll<Path>())
        if (path->EnterOfCrossroad()) crossings.insert(path);
    const auto way = FindWay(*at(before), *at(after), Course(route), crossings, LaneChanges::OnTheWay);
    if (!way || way->empty()) return nullptr;
    return *std::ranges::min_element(
        *way, {}, [&](const Path* path) { return Distance(Waymark::On(*path, mark.Position).Position, mark.Position); });
}

// A lane beside this one that leads round to itself. Crossings may only let the inner lane turn left.
const Path* FindRingBeside(const Path& street, const Course& course) {
    for (const LaneArray& lane : street.sourceTrafficNode->Lanes(street.IsExternal())) {
        for (const Ref<Path>& beside : lane.paths)
            if (beside && beside != &street && IsThroughRoad(*beside) && FindWay(*beside, *beside, course)) return beside.Get();
    }
    return nullptr;
}

// A bus that has to wait for a gap must be clear of the crossing behind it, and of a stop. Over a shorter way its rear would
// swing into the next lane.
void AddLaneChange(TrafficRoute& route, Path& source, Path& target, const Path& before) {
    constexpr float BehindCrossing = 20, BehindNode = 3.5f, Way = 19;
    route.sourceOffset = before.EnterOfCrossroad() ? BehindCrossing : BehindNode;
    route.targetOffset = route.sourceOffset + Way;
    route.AddRouteTransition(source, target);
}

}  // namespace

bool LayLine(TrafficRoute& route, std::span<Path* const> streets) {
    const auto refuse = [&](std::string_view reason, const Path& path) {
        const Vec3 place = path.StartPosition();
        Log::Warning(
            "{} can't run like this: {} the lane from {:.0f}, {:.0f}. Its lanes have to form a ring, and it takes each one once.",
            route.Name(), reason, place.x, place.z);
        route.ClearRoute();
        return false;
    };
    route.ClearRoute();
    route.distanceBeetweenParallelNodes = 0;  // it could not tell the lane beside from the one that comes the other way

    const Course course(route, streets);
    std::vector<Path*> paths;
    Paths taken(streets.begin(), streets.end());
    bool hasLeft = false;  // the street in which it begins: a line that only changes lanes there still has to go round
    for (size_t i = 0; i < streets.size(); ++i) {
        Path &street = *streets[i], &next = *streets[(i + 1) % streets.size()];
        const bool closes = i + 1 == streets.size();
        paths.push_back(&street);
        if (AreSideBySide(street, next) && (hasLeft || !closes)) continue;
        hasLeft = true;
        const auto way = FindWay(street, next, course, taken, LaneChanges::OnTheWay);
        if (!way) {
            if (const Path* beside = streets.size() == 1 ? FindRingBeside(street, course) : nullptr) {
                const Vec3 place = beside->StartPosition();
                Log::Warning(
                    "{} can't run like this: crossings lead nobody back to the lane in which it begins. Begin it in the lane "
                    "beside, which comes from {:.0f}, {:.0f}, or lead it through another street, too.",
                    route.Name(), place.x, place.z);
                route.ClearRoute();
                return false;
            }
            return refuse(closes ? "no way leads back to" : "no way leads on to", next);
        }
        paths.insert(paths.end(), way->begin(), way->end());
        taken.insert(way->begin(), way->end());
    }
    for (size_t i = 0; i < paths.size(); ++i) {
        Path &path = *paths[i], &next = *paths[(i + 1) % paths.size()];
        if (!route.AddPath(&path)) return refuse("it would twice take", path);
        if (AreSideBySide(path, next)) AddLaneChange(route, path, next, *paths[(i + paths.size() - 1) % paths.size()]);
    }
    return true;
}

// The nearest one that runs its way.
std::optional<size_t> TrafficRoute::FindStreet(const Waymark& mark) const {
    constexpr float LeastCosine = 0.7f;
    std::optional<size_t> street;
    float least = Waymark::Reach;
    for (size_t i = 0; i < routes.size(); ++i) {
        const Waymark nearest = Waymark::On(*routes[i], mark.Position);
        const float distance = Distance(nearest.Position, mark.Position);
        if (Dot(nearest.Direction, mark.Direction) < LeastCosine || distance >= least) continue;
        least = distance;
        street = i;
    }
    return street;
}

void TrafficRoute::RememberCourse() {
    if (!IsWhole()) return;
    course.clear();
    streetsOnCourse.clear();
    for (size_t i = 0; i < routes.size(); ++i) {
        const Path& path = *routes[i];
        course.push_back({path.sourceTrafficNode, path.connectedTrafficNode, path.SourceLaneIndex(), IsTrack(path),
                          path.WaypointPositions()});
        if (routes[i]->EnterOfCrossroad() || routes[i]->GetPathLength() < 2 * Waymark::Reach) continue;
        streetsOnCourse.push_back(Waymark::On(*routes[i], routes[i]->GetMiddlePosition()));
        streetsOnCourse.back().Street = i;
    }
    for (Waymark& mark : waymarks) {
        mark.Street = FindStreet(mark);
        if (mark.Street) mark.OnStreet = Waymark::On(*routes[*mark.Street], mark.Position).Position;
    }
}

bool TrafficRoute::RanAlong(const Path& path) const { return Course(*this).DistanceOf(path).has_value(); }

bool TrafficRoute::RanIn(const Path& lane) const {
    constexpr float Aside = 1;  // metre
    return Course(*this).DistanceOf(lane).value_or(Aside) < Aside;
}

void TrafficRoute::MoveWaymarks() {
    constexpr float Same = 0.1f, Unmoved = 0.001f;  // metres
    for (Waymark& mark : waymarks) {
        if (!mark.Street || *mark.Street >= std::min(routes.size(), course.size())) continue;
        const Path* street = routes[*mark.Street].Get();
        if (!street || street->SourceLaneIndex() < 0) street = FindNewStreet(*this, mark);
        if (!street) continue;
        Waymark moved = Waymark::On(*street, mark.Position);
        if (Distance(moved.Position, mark.OnStreet) < Unmoved) continue;  // a change elsewhere leaves the line as it was
        const auto isThere = [&](const Vec3& place) { return Distance(place, moved.Position) < Same; };
        if (isThere(mark.Position)) continue;
        if (isThere(street->StartPosition()) || isThere(street->EndPosition())) {
            const Stretch& before = course[*mark.Street];
            const bool wasCut = street->sourceTrafficNode != before.From || street->connectedTrafficNode != before.To;
            if (wasCut && PathAt(*this, mark, Same)) continue;          // another part of the street lies there
            moved = Waymark::On(*street, street->GetMiddlePosition());  // a junction was dragged over it
        }
        mark.Position = moved.Position;  // but it keeps its place in the route, by which the streets are put in order
        mark.Direction = moved.Direction;
    }
}

bool TrafficRoute::HasStreetBack() const {
    const auto isBack = [&](const Waymark& mark) { return !FindStreet(mark) && PathAt(*this, mark); };
    return std::ranges::any_of(waymarks, isBack) || !FindUsualStreets().empty();
}

// Whether a street joins the two crossings at which these end and begin.
static bool AreJoinedByStreet(Path& before, const Path& behind, const Course& course) {
    const auto way = FindWay(before, behind, course);
    return way && std::ranges::count_if(*way, &Path::EnterOfCrossroad) <= 2;
}

std::vector<Path*> TrafficRoute::FindUsualStreets() const {
    std::vector<Path*> streets;
    for (const Waymark& mark : usualWay) streets.push_back(PathAt(*this, mark));
    const auto first = std::ranges::find_if(streets, [](const Path* street) { return street != nullptr; });
    if (first == streets.end()) return {};
    std::ranges::rotate(streets, first);
    const Course course = Course(*this).Forgotten();
    std::vector<Path*> found;
    bool isMissing = false;  // what lay between the last one that was found and the next
    for (Path* street : streets) {
        if (!street) isMissing = true;
        else if (isMissing && !AreJoinedByStreet(*found.back(), *street, course)) return {};
        else if (std::ranges::count(found, street) == 0) found.push_back(street), isMissing = false;
    }
    return isMissing && !AreJoinedByStreet(*found.back(), *found.front(), course) ? std::vector<Path*>() : found;
}

bool TrafficRoute::TakeUsualWay() {
    constexpr float Longest = 1.5f;  // times the direct way from street to street
    const std::vector<Path*> streets = FindUsualStreets();
    if (streets.empty()) return false;
    const auto leadsOn = [&] {
        float direct = 0, laid = 0;
        for (size_t i = 0; i < streets.size(); ++i)
            direct += Distance(streets[i]->EndPosition(), streets[(i + 1) % streets.size()]->StartPosition());
        for (const Ref<Path>& path : routes)
            if (std::ranges::count(streets, path.Get()) == 0) laid += path->GetPathLength();
        return laid <= Longest * direct;
    };
    const auto wayRound = std::tuple(routes, routeChangeLaneTransitions);
    std::vector<Stretch> courseRound = std::exchange(course, {});  // on which it would turn back to its streets at less cost
    const bool isBack = LayLine(*this, streets) && leadsOn();
    course = std::move(courseRound);
    if (!isBack) {
        std::tie(routes, routeChangeLaneTransitions) = wayRound;
        return false;
    }
    usualWay.clear();
    std::erase_if(waymarks, [&](const Waymark& mark) { return !FindStreet(mark); });  // of streets on the way round
    if (waymarks.empty()) waymarks.push_back(Waymark::On(*streets[0], streets[0]->GetMiddlePosition()));
    return true;
}

void TrafficRoute::MarkLostStreets(std::span<const Ref<Path>> before) {
    if (usualWay.empty()) usualWay = streetsOnCourse;
    for (const Waymark& lost : streetsOnCourse) {
        if (before[*lost.Street] || PathAt(*this, lost)) continue;
        const auto next = std::ranges::find_if(waymarks, [&](const Waymark& mark) { return mark.Street > lost.Street; });
        waymarks.insert(next, lost);
    }
}

bool LayLine(TrafficRoute& route) {
    std::vector<Path*> streets;
    for (const Waymark& mark : route.waymarks) {
        Path* street = PathAt(route, mark);
        if (street && (streets.empty() || streets.back() != street)) streets.push_back(street);
    }
    return !streets.empty() && LayLine(route, streets);
}

// Those of its waymarks and the ones with a stop, in driving order.
static std::vector<Path*> StreetsToServe(const TrafficRoute& route) {
    std::multimap<size_t, Path*> streets;  // by their place in the route
    size_t place = 0;
    for (const Waymark& mark : route.waymarks) {
        place = mark.Street.value_or(place);
        if (Path* street = PathAt(route, mark)) streets.emplace(place, street);
    }
    for (size_t i = 0; i < route.routes.size(); ++i) {
        Path* street = route.routes[i].Get();
        if (street && street->SourceLaneIndex() >= 0 && LeadsToStop(*street)) streets.emplace(i, street);
    }
    std::vector<Path*> inOrder;
    for (const auto& [at, street] : streets)
        if (!std::ranges::count(inOrder, street)) inOrder.push_back(street);
    return inOrder;
}

// What is left of where it ran, and first what lies farthest from the street that it has lost.
static std::vector<Path*> StreetsOnCourse(const TrafficRoute& route) {
    const Course course(route);
    std::vector<Path*> streets = route.GetStage().FindAll<Path>();
    std::erase_if(streets, [&](const Path* path) {
        return path->SourceLaneIndex() < 0 || path->EnterOfCrossroad() || !IsThroughRoad(*path) || course.IsClosed(*path) ||
               !course.DistanceOf(*path);
    });
    if (!route.waymarks.empty()) {
        std::ranges::stable_sort(streets, std::greater(), [&](const Path* street) {
            return Distance(street->StartPosition(), route.waymarks[0].Position);
        });
    }
    return streets;
}

bool LayLineAnew(TrafficRoute& route) {
    const LogCapture silence;
    if (route.TakeUsualWay()) return true;
    const std::vector<Path*> wanted = StreetsToServe(route);
    if (!wanted.empty() && LayLine(route, wanted)) return true;
    std::vector<Path*> streets;
    for (Path* street : wanted) {
        streets.push_back(street);
        if (!LayLine(route, streets)) streets.pop_back();
    }
    if (!streets.empty()) return LayLine(route, streets);
    const std::vector<Path*> others = StreetsOnCourse(route);
    if (std::ranges::any_of(others, [&](Path* street) { return LayLine(route, std::array{street}); })) return true;
    if (wanted.empty() && !others.empty()) route.waymarks.push_back(Waymark::On(*others[0], others[0]->GetMiddlePosition()));
    return false;
}

}  // namespace city
