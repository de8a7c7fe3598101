#pragma once

#include "city/traffic/TrafficObstacleUtils.h"

namespace city {

// Decides who may drive onto a crossing: only who can cross without stopping, since nobody is in the way and behind the
// crossing is room, also for all who are there already. So a crossing always empties, and streets that are full never
// block each other for ever.
class TrafficCrossroads {
public:
    using Road = TrafficObstacleUtils::Road;

    // Where a path leads onto a crossing: about the first car on it.
    struct Gate {
        int Path = -1;
        city::Entity Car;  // null: none is near
        bool IsOpen = false;
        TrafficObstacleUtils::ObstacleResult Obstacle;  // why it is closed, once the car is close enough to ask
        float ClosedSince = std::numeric_limits<float>::max();
        bool ShouldTakeOtherWay = false;  // behind the crossing is no room where the car wants to go, but elsewhere
    };

    void Build(const PathGraph& graph);
    void Update(const Road& road, float time);

    // Null when the path leads onto no crossing.
    const Gate* GateOf(int path) const { return gateOfPath_[path] < 0 ? nullptr : &gates_[gateOfPath_[path]]; }
    std::span<const Gate> Gates() const { return gates_; }
    // Whether one more car fits behind the crossing that a path leads over.
    static bool HasRoom(const Road& road, int path) { return !FindJam(road, path, {}).HasObstacle(); }
    int PathCount() const { return static_cast<int>(gateOfPath_.size()); }

private:
    struct Arrival;
    struct Traffic;

    static void Update(const Road& road, float time, std::span<Gate> gates, Traffic& traffic);
    static TrafficObstacleUtils::ObstacleResult FindJam(const Road& road, int path, std::span<const Arrival> passing);
    static TrafficObstacleUtils::ObstacleResult FindCrossingCar(const Road& road, const Arrival& arrival,
                                                                const Traffic& traffic);

    std::vector<Gate> gates_;      // crossing by crossing
    std::vector<int> firstGates_;  // of each crossing, and the end of the last one
    std::vector<int> gateOfPath_;
};

}  // namespace city
