#include "city/traffic/TrafficCrossroads.h"

#include "engine/base/Workers.h"

#include <numeric>
#include <ranges>

namespace city {

using TrafficObstacleUtils::ObstacleResult;

void TrafficCrossroads::Build(const PathGraph& graph) {
    const auto crosses = [&](int path) { return graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad); };

    // Paths that cross, or leave one lane, are of one crossing. Each names another one of it, the first itself.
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
};

// Who is at a crossing. Kept to reuse its memory.
struct TrafficCrossroads::Traffic {
    std::vector<Arrival> Coming;   // not there yet
    std::vector<Arrival> Waiting;  // wants to know whether it may enter
    std::vector<Arrival> Passing;  // may enter, or has waited for so long that nobody else may before it
};

constexpr float SecondsToDecide = 0.5f;  // before it would have to brake
constexpr float StandingSpeed = 0.5f;

static const CarHashData* FindBoundFor(int path, const auto& arrivals) {
    const auto found = std::ranges::find_if(arrivals, [=](auto& arrival) { return arrival.Car->NextPathIndex == path; });
    return found == arrivals.end() ? nullptr : found->Car;
}

// Somebody on another path of the crossing, or about to be, who is to pass first.
ObstacleResult TrafficCrossroads::FindCrossingCar(const Road& road, const Arrival& arrival, const Traffic& traffic) {
    const PathData& path = road.Graph.GetPathData(arrival.Car->NextPathIndex);
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
        const int other = crossing.IntersectedPathIndex;
        const auto cars = road.Cars.On(other);
        if (!cars.empty()) {
            const float margin = arrival.Car->Width * 0.5f + road.Config.SizeOffsetToIntersectPoint;
            const float fromPoint = Distance(crossing.IntersectPosition, road.Graph.GetEndPosition(other));
            for (const CarHashData& car : cars)
                if (car.DistanceToEnd + car.Length * 0.5f + margin > fromPoint)
                    return {car.Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        }
        if (const CarHashData* car = FindBoundFor(other, traffic.Passing))
            return {car->Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        if (arrival.IsImpatient || road.Graph.GetPathData(other).Priority <= path.Priority) continue;
        if (const CarHashData* car = FindBoundFor(other, traffic.Coming))
            return {car->Entity, ObstacleType::Intersect_3_OtherHasPriority};
    }
    return {};
}

// Somebody behind the crossing, or on the way there, who leaves no room for one more.
ObstacleResult TrafficCrossroads::FindJam(const Road& road, int path, std::span<const Arrival> passing) {
    for (const int exit : road.Graph.GetConnectedPaths(path)) {
        const PathData& data = road.Graph.GetPathData(exit);
        float room = std::max(data.PathLength, road.Config.CrossroadCarLength);
        int count = 1;
        const CarHashData* last = nullptr;
        for (const CarHashData& car : road.Cars.On(exit) | std::views::reverse) {
            last = &car;
            if (car.Speed < StandingSpeed) {
                room = Distance(road.Graph.GetStartPosition(data), car.BackwardPoint());
                break;
            }
            ++count;
        }
        for (const int onto : road.Graph.GetConnectedByPaths(data)) {
            for (const CarHashData& car : road.Cars.On(onto)) last = &car, ++count;
            for (const Arrival& arrival : passing)
                if (arrival.Car->NextPathIndex == onto) last = arrival.Car, ++count;
        }
        if (last && static_cast<float>(count) * road.Config.CrossroadCarLength > room)
            return {last->Entity, ObstacleType::JamCase_1};
    }
    return {};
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

void TrafficCrossroads::Update(const Road& road, float time, std::span<Gate> gates, Traffic& traffic) {
    const TrafficObstacleConfig& config = road.Config;
    traffic.Coming.clear();
    traffic.Waiting.clear();
    traffic.Passing.clear();
    for (Gate& gate : gates) {
        const auto cars = road.Cars.On(gate.Path);
        const auto first = std::ranges::find_if(cars, [](auto& car) { return !car.HasState(CarHashData::ChangingLane); });
        if (first == cars.end()) {
            gate = {.Path = gate.Path};
            continue;
        }
        if (gate.Car != first->Entity) gate = {.Path = gate.Path, .Car = first->Entity};
        gate.Obstacle = {};
        gate.ShouldTakeOtherWay = false;
        if (first->HasState(CarHashData::IsIdle) || first->NextPathIndex < 0) {
            gate.IsOpen = false;
            continue;
        }
        const Arrival arrival{&gate, &*first, time - gate.ClosedSince > config.CrossroadPatience};
        if (gate.IsOpen) traffic.Passing.push_back(arrival);
        else if (first->DistanceToEnd < config.StopDistanceBeforeCrossroad + first->Speed * SecondsToDecide)
            traffic.Waiting.push_back(arrival);
        else if (first->DistanceToEnd < config.CalculateDistanceToIntersectPoint) traffic.Coming.push_back(arrival);
    }

    // Who has waited for too long comes first, then who has the right of way, then who was here first.
    const auto rank = [&](const Arrival& arrival) {
        const int priority = road.Graph.GetPathData(arrival.Car->NextPathIndex).Priority;
        return std::tuple(!arrival.IsImpatient, arrival.IsImpatient ? 0 : -priority, arrival.At->ClosedSince, arrival.At->Path);
    };
    std::ranges::sort(traffic.Waiting, {}, rank);
    for (const Arrival& arrival : traffic.Waiting) {
        Gate& gate = *arrival.At;
        if (config.AvoidCrossroadJam) gate.Obstacle = FindJam(road, arrival.Car->NextPathIndex, traffic.Passing);
        const bool hasRoom = !gate.Obstacle.HasObstacle();
        gate.ShouldTakeOtherWay =
            !hasRoom && arrival.IsImpatient &&
            std::ranges::any_of(road.Graph.GetConnectedPaths(gate.Path), [&](int path) { return HasRoom(road, path); });
        if (hasRoom) gate.Obstacle = FindCrossingCar(road, arrival, traffic);
        gate.IsOpen = !gate.Obstacle.HasObstacle();
        if (!gate.IsOpen) gate.ClosedSince = std::min(gate.ClosedSince, time);
        if (gate.IsOpen || (hasRoom && arrival.IsImpatient)) traffic.Passing.push_back(arrival);
    }
}

}  // namespace city
