#pragma once

#include "game/generator/streets/traffic/CarShape.h"
#include "game/generator/streets/traffic/Detour.h"
#include "game/generator/streets/traffic/ObstacleMap.h"

#include <deque>
#include <optional>
#include <queue>
#include <unordered_set>

namespace game {

// Where a car wants to drive: a point for each half metre, seen from its front bumper.
struct DrivingLine {
    static constexpr float Part = 0.5f;

    std::vector<Vec3> Points, Ways;
    std::vector<bool> HasKerb;  // to its right, and beyond the lane on its left
    float First = 0;            // metres to the first point; a negative one lies behind

    float Last() const { return First + Part * static_cast<float>(Points.size() - 1); }
    size_t IndexAt(float at) const;
    Vec3 PointAt(float at) const;
    const Vec3& WayAt(float at) const { return Ways[IndexAt(at)]; }
};

// Looks for a way back to that line, round all that stands there (hybrid A*): it tries what a driver can do with the steering
// wheel and both gears, and goes on from where that cost least. It takes a while, so it is done in portions.
class DetourSearch {
public:
    struct Task {
        CarShape Shape;
        Detour::Pose Start;
        DrivingLine Line;
        ObstacleMap Obstacles;
        float RoomBehind = 0;  // metres
    };

    explicit DetourSearch(Task task);
    bool Continue(int work);  // see ObstacleMap::Work; false: it is over
    const std::optional<Detour>& Found() const { return found_; }

private:
    struct Node {
        Detour::Pose Pose;
        float Cost = 0;
        int Before = -1, Steering = 0;  // the latter in shares of what its wheels allow
    };
    struct Candidate {
        float Cost;  // with an estimate of what is still missing
        int Node;
        bool operator<(const Candidate& other) const { return Cost > other.Cost; }
    };

    Detour::Pose Steer(Detour::Pose pose, float degrees, bool isBackwards);
    float GapAt(const Detour::Pose& pose);
    float OverKerb(const Detour::Pose& pose) const;
    float CostToCome(const Detour::Pose& pose) const;
    bool LookForEnd();
    void Try(int from, int steering, bool isBackwards);
    bool ReturnToLine(Detour::Pose pose);
    bool IsBack(const Detour::Pose& pose);
    bool HasRoomOnLine(float from);
    Detour WayTo(int node);
    uint64_t CellOf(const Detour::Pose& pose) const;

    Task task_;
    float lock_ = 0;            // degrees
    size_t looked_, free_;      // points of the line: up to there, and from there on nothing stands in the way
    std::optional<float> end_;  // metres of the line, from where it is free again
    std::deque<Node> nodes_;    // it grows by thousands, which a vector would move about
    std::priority_queue<Candidate> open_;
    std::unordered_set<uint64_t> closed_;
    std::vector<Detour::Pose> return_;  // from the last node to the line
    std::optional<Detour> found_;
};

}  // namespace game
