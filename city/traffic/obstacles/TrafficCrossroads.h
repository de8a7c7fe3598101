#pragma once

#include "city/traffic/obstacles/TrafficObstacleUtils.h"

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
        bool IsJammed = false;            // there was no room when it asked last
        bool ShouldTakeOtherWay = false;  // behind the crossing is no room where the car wants to go, but elsewhere
    };

    void Build(const PathGraph& graph);
    void Update(const Road& road, float time);

    // Null when the path leads onto no crossing.
    const Gate* GateOf(int path) const { return gateOfPath_[path] < 0 ? nullptr : &gates_[gateOfPath_[path]]; }
    std::span<const Gate> Gates() const { return gates_; }
    // Whether one more car of this length fits behind the crossing that a path leads over ...
    bool HasRoom(const Road& road, int path, float length) const;
    // ... or not even on the path itself.
    bool IsFull(const Road& road, int path, float length) const;
    // From a car's front to where the crossing begins.
    static float DistanceToLine(const CarHashData& car) { return car.DistanceToEnd - car.Length * 0.5f; }
    int PathCount() const { return static_cast<int>(gateOfPath_.size()); }

private:
    struct Arrival;
    struct Traffic;

    void Update(const Road& road, float time, std::span<Gate> gates, Traffic& traffic) const;
    TrafficObstacleUtils::ObstacleResult FindSwingingCar(const Road& road, const CarHashData& car,
                                                         const Traffic& traffic) const;
    static TrafficObstacleUtils::ObstacleResult FindJam(const Road& road, const Arrival& arrival, const Traffic& traffic);
    static TrafficObstacleUtils::ObstacleResult FindCrossingCar(const Road& road, const Arrival& arrival,
                                                                const Traffic& traffic);

    // A turn beside another one.
    struct Beside {
        int Path, Other;
        float Distance;  // between their middles
    };
    void FindTurnsBeside(const PathGraph& graph);
    std::span<const Beside> TurnsBeside(int path) const;

    std::vector<Beside> beside_;   // by path
    std::vector<Gate> gates_;      // crossing by crossing
    std::vector<int> firstGates_;  // of each crossing, and the end of the last one
    std::vector<int> gateOfPath_;
};

}  // namespace city
