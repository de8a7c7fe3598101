#include "city/traffic/obstacles/TrafficCrossroads.h"

#include "engine/base/Workers.h"

#include <numeric>
#include <ranges>

namespace city {

using TrafficObstacleUtils::IsAtFork;
using TrafficObstacleUtils::ObstacleResult;
using TrafficObstacleUtils::StandingDistance;

// Finds the pairs of ways that do not cross, but come so close that a long vehicle in a turn could touch somebody on the other
// one. A sweep along x.
void TrafficCrossroads::FindWaysBeside(const PathGraph& graph) {
    constexpr float maxDistance = 6;
    const auto isTurn = [&](int path) { return graph.GetPathData(path).PathRoadType == PathRoadType::TurnRoad; };
    // Where a vehicle comes out of a turn, its front swings over the lane on which others drive into the crossing.
    const auto beginsAtEndOf = [&](int turn, int straight) {
        return isTurn(turn) && Distance(graph.GetEndPosition(turn), graph.GetStartPosition(straight)) < maxDistance;
    };
    // Other rules keep the cars on these apart.
    constexpr RelationType apart[] = {RelationType::Intersected, RelationType::Connected, RelationType::ConnectedBy};
    struct Way {
        int Path;
        Vec3 Min, Max;
    };
    std::vector<Way> ways;
    for (int path = 0; path < graph.Count(); ++path) {
        const PathData& data = graph.GetPathData(path);
        if ((!isTurn(path) && !data.HasOption(PathOptions::EnterOfCrossroad)) || data.BayLane >= 0) continue;
        Way& way = ways.emplace_back(path, graph.GetStartPosition(path), graph.GetStartPosition(path));
        for (const RouteNodeData& node : graph.GetRouteNodes(path)) {
            way.Min = glm::min(way.Min, node.Position);
            way.Max = glm::max(way.Max, node.Position);
        }
    }
    std::ranges::sort(ways, {}, [](const Way& way) { return std::pair(way.Min.x, way.Path); });
    beside_.clear();
    for (size_t i = 0; i < ways.size(); ++i) {
        const Way& way = ways[i];
        for (size_t j = i + 1; j < ways.size() && ways[j].Min.x < way.Max.x + maxDistance; ++j) {
            const Way& other = ways[j];
            const bool couldTouch = (isTurn(way.Path) && isTurn(other.Path)) || beginsAtEndOf(way.Path, other.Path) ||
                                    beginsAtEndOf(other.Path, way.Path);
            if (!couldTouch || other.Min.z > way.Max.z + maxDistance || way.Min.z > other.Max.z + maxDistance ||
                graph.GetStartPosition(way.Path) == graph.GetStartPosition(other.Path) ||
                std::ranges::any_of(
                    apart, [&](RelationType relation) { return graph.HasRelatedPath(way.Path, other.Path, relation); }))
                continue;
            float distance = maxDistance;
            for (const RouteNodeData& node : graph.GetRouteNodes(way.Path))
                distance = std::min(distance, Distance(node.Position, graph.GetClosestPoint(other.Path, node.Position)));
            if (distance == maxDistance) continue;
            beside_.push_back({way.Path, other.Path, distance});
            beside_.push_back({other.Path, way.Path, distance});
        }
    }
    std::ranges::sort(beside_, {}, [](const Beside& way) { return std::pair(way.Path, way.Other); });
}

std::span<const TrafficCrossroads::Beside> TrafficCrossroads::WaysBeside(int path) const {
    const auto ways = std::ranges::equal_range(beside_, path, {}, &Beside::Path);
    return {ways.begin(), ways.end()};
}

// Where a street narrows, two lanes side by side become one. Their cars would touch long before the point where the paths
// meet, so they take turns as at a crossing.
static bool IsMerging(const PathGraph& graph, int path) {
    constexpr float WidestLane = 6;
    return std::ranges::any_of(graph.GetIntersectedPaths(path), [&](const IntersectPathInfo& crossing) {
        const int other = crossing.IntersectedPathIndex;
        if (graph.GetPathData(path).IsClosed() || graph.GetPathData(other).IsClosed()) return false;
        return Distance(graph.GetEndPosition(path), graph.GetEndPosition(other)) < 0.1f &&
               Distance(graph.GetStartPosition(path), graph.GetStartPosition(other)) < WidestLane;
    });
}

void TrafficCrossroads::Build(const PathGraph& graph) {
    FindWaysBeside(graph);
    const auto crosses = [&](int path) {
        return graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad) || !WaysBeside(path).empty() ||
               IsMerging(graph, path);
    };

    // Union-find over paths: two paths belong to one crossing if they intersect, leave the same lane or lie side by side.
    std::vector<int> other(graph.Count());
    std::iota(other.begin(), other.end(), 0);
    const auto firstOf = [&](int path) {
        while (other[path] != path) path = other[path] = other[other[path]];
        return path;
    };
    const auto join = [&](int a, int b) {
        const auto [less, more] = std::minmax({firstOf(a), firstOf(b)});
        other[more] = less;
    };
    for (int path = 0; path < graph.Count(); ++path) {
        if (!crosses(path)) continue;
        for (const IntersectPathInfo& crossing : graph.GetIntersectedPaths(path))
            if (crosses(crossing.IntersectedPathIndex)) join(path, crossing.IntersectedPathIndex);
        for (const int neighbour : graph.GetNeighbourPaths(path)) join(path, neighbour);
        for (const Beside& way : WaysBeside(path)) join(path, way.Other);
    }

    std::vector<std::pair<int, int>> entries;  // crossing, path that leads to it
    for (int path = 0; path < graph.Count(); ++path) {
        const auto next = graph.GetConnectedPaths(path);
        if (const auto onto = std::ranges::find_if(next, crosses); onto != next.end())
            entries.emplace_back(firstOf(*onto), path);
    }
    std::ranges::sort(entries);

    gates_.clear();
    firstGates_.clear();
    gateOfPath_.assign(graph.Count(), -1);
    for (size_t i = 0; i < entries.size(); ++i) {
        if (i == 0 || entries[i].first != entries[i - 1].first) firstGates_.push_back(static_cast<int>(i));
        gateOfPath_[entries[i].second] = static_cast<int>(i);
        gates_.push_back({.Path = entries[i].second});
    }
    firstGates_.push_back(static_cast<int>(entries.size()));
}

// The first car of a path, as it comes to the crossing.
struct TrafficCrossroads::Arrival {
    Gate* At;
    const CarHashData* Car;
    bool IsImpatient = false;
    bool IsHeld = false;  // by a person, or by what it has cast at
};

// The cars at one crossing. The lists are reused from crossing to crossing.
struct TrafficCrossroads::Traffic {
    std::vector<Arrival> Coming;    // too far away to ask yet
    std::vector<Arrival> Waiting;   // ask to enter
    std::vector<Arrival> Passing;   // admitted, or so impatient that no conflicting car is admitted before them
    std::vector<Arrival> Claiming;  // found no room: the next free place is kept for them, also while they have red
    std::vector<Arrival> Overdue;   // have red, and lost their last greens to cars that stood in the crossing
};

constexpr float SecondsToDecide = 0.5f;  // a car asks this long before it would have to brake
constexpr float StandingSpeed = 0.5f;
constexpr float SpaceBetweenCars = 0.7f;

static const CarHashData* FindBoundFor(int path, const auto& arrivals) {
    const auto found = std::ranges::find_if(arrivals, [=](auto& arrival) { return arrival.Car->NextPathIndex == path; });
    return found == arrivals.end() ? nullptr : found->Car;
}

static bool Stands(const CarHashData& car) { return car.Speed < StandingSpeed; }

static ObstacleResult BlockedBy(const CarHashData& standing) {
    return {standing.Entity, ObstacleType::JamCase_1, standing.HasState(CarHashData::IsAbandoned)};
}

// A car gives its turn away while it, or a car in its way, stands for people. Who takes the turn soon stands for people too, so
// in a crowd it can lose one green after the other. After a long wait it therefore keeps its turn, but only for spells: what
// holds it up may never go.
static bool InsistsOnTurn(const TrafficCrossroads::Gate& gate, float time) {
    constexpr float Yields = 40, Insists = 90;  // seconds, in turn
    return time > gate.ClosedSince && std::fmod(time - gate.ClosedSince, Yields + Insists) > Yields;
}

// If that has not helped for another green, it keeps its turn through the red too.
static bool IsOverdue(const TrafficCrossroads::Gate& gate, float time) {
    constexpr float TwoGreens = 65;  // seconds, with the red between them
    return gate.WasCrowdedOut && time - gate.ClosedSince > TwoGreens && InsistsOnTurn(gate, time);
}

// Half the swept width of a car in a turn: it grows with the square of the length.
static float ReachInTurn(const PathGraph& graph, const CarHashData& car, int path) {
    const float width = Distance(graph.GetStartPosition(path), graph.GetEndPosition(path));
    return car.Width * 0.5f + car.Length * car.Length / (4 * std::max(width, car.Length));
}

// Whether the other car reaches into the car's next path. Paths that merge run close together long before they meet.
static bool StandsOnWayOf(const PathGraph& graph, const CarHashData& other, const CarHashData& car) {
    const float reach = ReachInTurn(graph, car, car.NextPathIndex) + other.Width * 0.5f + SpaceBetweenCars;
    return std::ranges::any_of(std::array{other.ForwardPoint(), other.Position, other.BackwardPoint()}, [&](const Vec3& point) {
        return Distance(point, graph.GetClosestPoint(car.NextPathIndex, point)) < reach;
    });
}

// A car takes its path over the crossing some metres before the line.
static bool IsBeforeLine(const PathGraph& graph, const CarHashData& car, int path) {
    return Dot(graph.GetStartPosition(path) - car.Position, car.Forward) > 0;
}

// It was admitted, but somebody held it up before the line until its light was red.
static bool HasLostGreen(const PathGraph& graph, const CarHashData& car, int path) {
    return Stands(car) && car.HasState(CarHashData::IsIdle) && car.HasState(CarHashData::StopsAtLight) &&
           IsBeforeLine(graph, car, path);
}

// Whether a car on a conflicting path has still to clear the point where the two meet. One that is abandoned, or has to wait
// for its next green, blocks only where it stands. Where paths meet at a flat angle, a car is in the way well beyond the
// point, and it may yet stop there.
static bool Blocks(const TrafficCrossroads::Road& road, const CarHashData& other, const IntersectPathInfo& crossing,
                   const CarHashData& car) {
    const float reach = (other.Length + car.Width) * 0.5f + road.Config.SizeOffsetToIntersectPoint;
    const Vec3& point = crossing.IntersectPosition;
    const bool takesPoint =
        other.HasState(CarHashData::IsAbandoned)
            ? Distance(other.Position, point) < reach
            : !HasLostGreen(road.Graph, other, crossing.IntersectedPathIndex) &&
                  other.DistanceToEnd + reach > road.Graph.GetDistanceToEnd(crossing.IntersectedPathIndex, point);
    return takesPoint || StandsOnWayOf(road.Graph, other, car);
}

// A car that stands within the crossing, on the way that this one wants or across it. It may never go on.
static ObstacleResult FindStandingCar(const TrafficCrossroads::Road& road, const CarHashData& car) {
    const PathData& path = road.Graph.GetPathData(car.NextPathIndex);
    for (const CarHashData& other : road.Cars.On(car.NextPathIndex))
        if (Stands(other)) return BlockedBy(other);
    for (const int neighbour : road.Graph.GetNeighbourPaths(path))
        for (const CarHashData& other : road.Cars.On(neighbour))
            if (Stands(other) && (IsAtFork(road, other, neighbour) || StandsOnWayOf(road.Graph, other, car)))
                return BlockedBy(other);
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path))
        for (const CarHashData& other : road.Cars.On(crossing.IntersectedPathIndex))
            if (Stands(other) && Blocks(road, other, crossing, car)) return BlockedBy(other);
    return {};
}

// A long vehicle that has left a conflicting path for the street behind it, and still has its tail in the car's way. It may
// stop there, for somebody on the crosswalk. Cars that want the same street follow it like any other.
static const CarHashData* FindTail(const TrafficCrossroads::Road& road, int conflicting, const CarHashData& car) {
    constexpr float LongestCar = 7;
    for (const int street : road.Graph.GetConnectedPaths(conflicting)) {
        const auto cars = road.Cars.On(street);
        if (cars.empty() || cars.back().Length <= LongestCar) continue;
        const CarHashData& last = cars.back();
        const bool sticksOut = Dot(last.BackwardPoint() - road.Graph.GetStartPosition(street), last.Forward) < 0;
        if (sticksOut && !road.Graph.HasRelatedPath(car.NextPathIndex, street, RelationType::Connected) &&
            StandsOnWayOf(road.Graph, last, car))
            return &last;
    }
    return nullptr;
}

// A car on a conflicting path, or about to enter one, that passes first.
ObstacleResult TrafficCrossroads::FindCrossingCar(const Road& road, const Arrival& arrival, const Traffic& traffic) {
    const PathData& path = road.Graph.GetPathData(arrival.Car->NextPathIndex);
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
        const int other = crossing.IntersectedPathIndex;
        for (const CarHashData& car : road.Cars.On(other))
            if (Blocks(road, car, crossing, *arrival.Car))
                return {car.Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        if (const CarHashData* car = FindTail(road, other, *arrival.Car))
            return {car->Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        if (const CarHashData* car = FindBoundFor(other, traffic.Passing))
            return {car->Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        // Who turns may have to wait for people, and still stand there when the other street gets green.
        if (path.PathRoadType == PathRoadType::TurnRoad)
            for (const Arrival& overdue : traffic.Overdue)
                if (overdue.Car->NextPathIndex == other && overdue.At->ClosedSince < arrival.At->ClosedSince)
                    return {overdue.Car->Entity, ObstacleType::Intersect_3_OtherHasPriority};
        if (arrival.IsImpatient || road.Graph.GetPathData(other).Priority <= path.Priority) continue;
        if (const CarHashData* car = FindBoundFor(other, traffic.Coming))
            return {car->Entity, ObstacleType::Intersect_3_OtherHasPriority};
    }
    return {};
}

// Whether the path is the next piece of the street that leads to it.
static bool GoesOnWith(const PathData& path) {
    if (path.HasOption(PathOptions::HasBays)) return true;
    return path.NeighbourCount == 0 && path.IntersectedCount == 0 && path.PathRoadType == PathRoadType::StraightRoad &&
           !path.HasOption(PathOptions::EnterOfCrossroad);
}

// Null while the path has room for one more car of this length; else the car that takes the last place. `others(path, add)`
// names the cars that are about to enter a path which leads there.
static const CarHashData* FindJamOn(const TrafficCrossroads::Road& road, int exit, float length, auto&& others) {
    const PathData& data = road.Graph.GetPathData(exit);
    const CarHashData* last = nullptr;
    float room = 0;
    const auto roomFor = [&](float length) { return length * 0.5f + StandingDistance(road.Config, length); };
    float wanted = roomFor(length);
    const auto add = [&](const CarHashData& car) { last = &car, wanted += roomFor(car.Length); };
    // Cars that still move will close up to the first one that stands.
    const auto fill = [&](int path) {
        for (const CarHashData& car : road.Cars.On(path) | std::views::reverse) {
            if (!Stands(car)) {
                add(car);
                continue;
            }
            last = &car;
            room += road.Graph.GetPathData(path).PathLength -
                    road.Graph.GetDistanceToEnd(path, car.LocalPathNodeIndex, car.BackwardPoint());
            return false;
        }
        room += road.Graph.GetPathData(path).PathLength;
        return true;
    };
    // A street with bays or a stop is laid in pieces, and the first may be short. It ends at a barrier.
    if (fill(exit)) {
        constexpr float CarAtBarrier = 8;  // it counts as being on the path behind already
        const std::span<const int> pieces = road.Graph.GetConnectedPaths(data);
        if (!pieces.empty() && road.Graph.GetPathData(pieces.front()).HasOption(PathOptions::BehindBarrier))
            room -= CarAtBarrier;
        else
            for (const int next : pieces)
                if (GoesOnWith(road.Graph.GetPathData(next))) fill(next);
    }

    for (const int onto : road.Graph.GetConnectedByPaths(data)) {
        for (const CarHashData& car : road.Cars.On(onto)) add(car);
        others(onto, add);
    }
    return wanted > room ? last : nullptr;
}

// The tail of a bus or a lorry swings out over the other ways of its lane. The car before it may yet stop there.
static const CarHashData* FindCarInTailSwing(const TrafficCrossroads::Road& road, const CarHashData& car) {
    constexpr float LongestCar = 7;
    if (car.Length <= LongestCar) return nullptr;
    for (const int neighbour : road.Graph.GetNeighbourPaths(car.NextPathIndex))
        for (const CarHashData& other : road.Cars.On(neighbour))
            if (StandsOnWayOf(road.Graph, other, car)) return &other;
    return nullptr;
}

// Whether a car that comes out of its turn would touch the other one, if that stood at the start of this lane beside its own.
static bool SweepsStartOf(const PathGraph& graph, const CarHashData& car, int lane, const CarHashData& other) {
    return ReachInTurn(graph, car, car.NextPathIndex) + other.Width * 0.5f + SpaceBetweenCars >
           Distance(graph.GetStartPosition(lane), graph.GetEndPosition(car.NextPathIndex));
}

// Whether the two would touch on ways side by side.
static bool WouldTouch(const PathGraph& graph, const CarHashData& car, int path, const CarHashData& other, int otherPath,
                       float distance) {
    constexpr float SpaceBesideStraight = 0.3f;  // who drives straight on needs less
    const auto turns = [&](int way) { return graph.GetPathData(way).PathRoadType == PathRoadType::TurnRoad; };
    const auto reach = [&](const CarHashData& who, int way) {
        return turns(way) ? ReachInTurn(graph, who, way) : who.Width * 0.5f;
    };
    const float space = turns(path) && turns(otherPath) ? SpaceBetweenCars : SpaceBesideStraight;
    return reach(car, path) + reach(other, otherPath) + space > distance;
}

// Somebody who stands with his nose on the line, on a lane over which this car's front swings when it comes out of its turn.
static const CarHashData* FindNoseOnLine(const TrafficCrossroads::Road& road, const CarHashData& car, int way, float distance) {
    constexpr float Swing = 2;  // so far beyond the line
    if (Distance(road.Graph.GetStartPosition(way), road.Graph.GetEndPosition(car.NextPathIndex)) > distance + 0.1f)
        return nullptr;
    for (const int lane : road.Graph.GetConnectedByPaths(way)) {
        const auto cars = road.Cars.On(lane);
        if (!cars.empty() && TrafficCrossroads::DistanceToLine(cars.front()) < Swing && Stands(cars.front()) &&
            WouldTouch(road.Graph, car, car.NextPathIndex, cars.front(), lane, distance))
            return &cars.front();
    }
    return nullptr;
}

// A car on a way beside this one's that would touch it, since one of them is long and turns.
ObstacleResult TrafficCrossroads::FindSwingingCar(const Road& road, const CarHashData& car, const Traffic& traffic) const {
    const auto waitFor = [](const CarHashData& other) {
        return Stands(other) ? BlockedBy(other) : ObstacleResult{other.Entity, ObstacleType::NeighborPath};
    };
    if (const CarHashData* other = FindCarInTailSwing(road, car)) return waitFor(*other);
    for (const Beside& way : WaysBeside(car.NextPathIndex)) {
        const auto touches = [&](const CarHashData& other) {
            return WouldTouch(road.Graph, car, car.NextPathIndex, other, way.Other, way.Distance);
        };
        for (const CarHashData& other : road.Cars.On(way.Other))
            if (touches(other)) return waitFor(other);
        for (const Arrival& arrival : traffic.Passing)
            if (arrival.Car->NextPathIndex == way.Other && touches(*arrival.Car))
                return {arrival.Car->Entity, ObstacleType::NeighborPath};
        if (const CarHashData* other = FindNoseOnLine(road, car, way.Other, way.Distance)) return waitFor(*other);
        // Where both turns come out side by side, a car that has just left the other one is in the way too.
        for (const int exit : road.Graph.GetConnectedPaths(way.Other)) {
            if (road.Cars.On(exit).empty()) continue;
            const CarHashData& last = road.Cars.On(exit).back();
            if (SweepsStartOf(road.Graph, car, exit, last) &&
                Distance(last.Position, road.Graph.GetStartPosition(exit)) < (car.Length + last.Length) * 0.5f)
                return waitFor(last);
        }
    }
    return {};
}

// Whether a car that waits needs the place that the other one would take on this exit. A long vehicle needs the first place of
// the lane beside its own too, and would never find it free if others could keep that lane full.
bool TrafficCrossroads::Claims(const PathGraph& graph, const CarHashData& car, int exit, const CarHashData& other) const {
    const auto leadsThere = [&](int path) { return std::ranges::count(graph.GetConnectedPaths(path), exit) > 0; };
    return leadsThere(car.NextPathIndex) || (SweepsStartOf(graph, car, exit, other) &&
                                             std::ranges::any_of(WaysBeside(car.NextPathIndex), leadsThere, &Beside::Other));
}

// A car behind the crossing, or on its way there, that leaves no room for one more.
ObstacleResult TrafficCrossroads::FindJam(const Road& road, const Arrival& arrival, const Traffic& traffic) const {
    const CarHashData& car = *arrival.Car;
    for (const int exit : road.Graph.GetConnectedPaths(car.NextPathIndex)) {
        const auto others = [&](int path, auto&& add) {
            for (const Arrival& passing : traffic.Passing)
                if (passing.Car->NextPathIndex == path) add(*passing.Car);
            if (path != car.NextPathIndex) return;  // each claim counts once
            for (const Arrival& claiming : traffic.Claiming)
                if (claiming.At->ClosedSince < arrival.At->ClosedSince && Claims(road.Graph, *claiming.Car, exit, car))
                    add(*claiming.Car);
        };
        if (const CarHashData* last = FindJamOn(road, exit, car.Length, others)) return {last->Entity, ObstacleType::JamCase_1};
    }
    return {};
}

ObstacleResult TrafficCrossroads::FindPassing(const Road& road, const CarHashData& car, int path) const {
    if (!Stands(car) || !IsBeforeLine(road.Graph, car, path)) return {};
    CarHashData starting = car;
    starting.NextPathIndex = path;
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
        const int conflicting = crossing.IntersectedPathIndex;
        for (const CarHashData& other : road.Cars.On(conflicting)) {
            // Of two that start together, or wait for each other, one has to go.
            const bool letsGo = other.ObstacleEntity == car.Entity ||
                                (path < conflicting && Stands(other) && IsBeforeLine(road.Graph, other, conflicting));
            if (letsGo ? StandsOnWayOf(road.Graph, other, starting) : Blocks(road, other, crossing, starting))
                return {other.Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        }
        for (const int entry : road.Graph.GetConnectedByPaths(conflicting))
            if (const Gate* gate = GateOf(entry); gate && gate->IsOpen && gate->NextPath == conflicting)
                return {gate->Car, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
    }
    return {};
}

bool TrafficCrossroads::HasRoom(const Road& road, int path, float length) const {
    return std::ranges::none_of(road.Graph.GetConnectedPaths(path), [&](int exit) { return IsFull(road, exit, length); });
}

bool TrafficCrossroads::IsFull(const Road& road, int path, float length) const {
    const auto entering = [&](int onto, auto&& add) {
        for (const int entry : road.Graph.GetConnectedByPaths(onto)) {
            const Gate* gate = GateOf(entry);
            const CarHashData* car = gate && gate->IsOpen ? road.Cars.Find(entry, gate->Car) : nullptr;
            if (car && car->NextPathIndex == onto) add(*car);
        }
    };
    return FindJamOn(road, path, length, entering) != nullptr;
}

void TrafficCrossroads::Update(const Road& road, float time) {
    constexpr int partSize = 32;
    const int count = static_cast<int>(firstGates_.size()) - 1;
    Workers::Shared().Run((count + partSize - 1) / partSize, [&](int part) {
        Traffic traffic;
        for (int i = part * partSize; i < std::min((part + 1) * partSize, count); ++i)
            Update(road, time, {gates_.data() + firstGates_[i], gates_.data() + firstGates_[i + 1]}, traffic);
    });
}

// An open gate that its car does not use closes again, so that a car that cannot start holds up no other street.
static void GiveBackUnused(TrafficCrossroads::Gate& gate, const CarHashData& car, float time, float patience) {
    constexpr float Rolling = 0.05f;  // m/s
    if (car.Speed > Rolling) {
        gate.UsedAt = time;
        gate.IsGivenBack = false;
    } else if (gate.IsOpen && time - gate.UsedAt > std::max(patience, 1.0f)) {
        gate = {.Path = gate.Path, .Car = gate.Car, .NextPath = gate.NextPath, .IsGivenBack = true};
    }
}

// Brings a gate up to date with the first car of its path, and puts that car on the list where it belongs.
void TrafficCrossroads::Queue(const Road& road, float time, Gate& gate, Traffic& traffic) {
    const TrafficObstacleConfig& config = road.Config;
    const auto cars = road.Cars.On(gate.Path);
    const auto first = std::ranges::find_if(cars, [](auto& car) { return !car.HasState(CarHashData::ChangingLane); });
    if (first == cars.end() || first->HasState(CarHashData::IsAbandoned)) {
        gate = {.Path = gate.Path};
        return;
    }
    if (gate.Car != first->Entity) gate = {.Path = gate.Path, .Car = first->Entity};
    if (std::exchange(gate.NextPath, first->NextPathIndex) != first->NextPathIndex) gate.IsOpen = false;
    gate.Obstacle = {};
    gate.ShouldTakeOtherWay = false;
    GiveBackUnused(gate, *first, time, config.CrossroadPatience);
    if (first->NextPathIndex < 0 || gate.IsGivenBack) return;

    const Arrival arrival{.At = &gate,
                          .Car = &*first,
                          .IsImpatient = time - gate.ClosedSince > config.CrossroadPatience,
                          .IsHeld = Stands(*first) && road.Cars.DetailsOf(*first).IsHeld};
    const bool rests = first->HasState(CarHashData::IsIdle) || first->HasState(CarHashData::StopsAtLight);
    if (rests || arrival.IsHeld) gate.IsOpen = false;
    if (rests || (arrival.IsHeld && !InsistsOnTurn(gate, time))) {
        if (gate.IsJammed) traffic.Claiming.push_back(arrival);
        if (first->HasState(CarHashData::StopsAtLight) && IsOverdue(gate, time)) traffic.Overdue.push_back(arrival);
        return;
    }
    if (gate.IsOpen) return traffic.Passing.push_back(arrival);
    const float toBraking = DistanceToLine(*first) - road.Cars.DetailsOf(*first).Horizon;
    if (toBraking < config.StopDistanceBeforeCrossroad + first->Speed * SecondsToDecide) traffic.Waiting.push_back(arrival);
    else if (toBraking < config.CalculateDistanceToIntersectPoint) traffic.Coming.push_back(arrival);
}

void TrafficCrossroads::Judge(const Road& road, float time, const Arrival& arrival, Traffic& traffic) const {
    Gate& gate = *arrival.At;
    const ObstacleResult standing = FindStandingCar(road, *arrival.Car);
    const ObstacleResult jam = road.Config.AvoidCrossroadJam ? FindJam(road, arrival, traffic) : ObstacleResult();
    gate.Obstacle = standing.HasObstacle() ? standing : jam;
    if (!gate.Obstacle.HasObstacle()) gate.Obstacle = FindSwingingCar(road, *arrival.Car, traffic);
    if (!gate.Obstacle.HasObstacle()) gate.Obstacle = FindCrossingCar(road, arrival, traffic);
    gate.IsOpen = !gate.Obstacle.HasObstacle() && !arrival.IsHeld;
    if (gate.IsOpen) gate.UsedAt = time;
    else gate.ClosedSince = std::min(gate.ClosedSince, time);

    // A car whose way is blocked reserves neither that way nor a place behind it, or it would hold up all others in turn.
    const bool hasNoWay = gate.Obstacle.ObstacleType == ObstacleType::JamCase_1;
    if (hasNoWay) gate.IsJammed = !standing.HasObstacle();
    gate.ShouldTakeOtherWay = hasNoWay && arrival.IsImpatient &&
                              std::ranges::any_of(road.Graph.GetConnectedPaths(gate.Path),
                                                  [&](int path) { return HasRoom(road, path, arrival.Car->Length); });
    const bool insists = InsistsOnTurn(gate, time) && !jam.HasObstacle() && !gate.Obstacle.IsAbandoned;
    if (hasNoWay) gate.WasCrowdedOut = insists && standing.HasObstacle();
    if (gate.IsOpen || insists || (arrival.IsImpatient && !hasNoWay)) traffic.Passing.push_back(arrival);
    else if (hasNoWay && gate.IsJammed) traffic.Claiming.push_back(arrival);
}

void TrafficCrossroads::Update(const Road& road, float time, std::span<Gate> gates, Traffic& traffic) const {
    traffic.Coming.clear();
    traffic.Waiting.clear();
    traffic.Passing.clear();
    traffic.Claiming.clear();
    traffic.Overdue.clear();
    for (Gate& gate : gates) Queue(road, time, gate, traffic);

    // Impatient cars are judged first, then those with the right of way, then those that have waited longest.
    const auto rank = [&](const Arrival& arrival) {
        const int priority = road.Graph.GetPathData(arrival.Car->NextPathIndex).Priority;
        return std::tuple(!arrival.IsImpatient, arrival.IsImpatient ? 0 : -priority, arrival.At->ClosedSince, arrival.At->Path);
    };
    std::ranges::sort(traffic.Waiting, {}, rank);
    for (const Arrival& arrival : traffic.Waiting) Judge(road, time, arrival, traffic);
}

}  // namespace city
