#pragma once

#include "game/generator/streets/traffic/CarShape.h"
#include "game/generator/streets/traffic/Detour.h"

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

// Looks for a way back to that line, round the outlines of all that stands there (hybrid A*): it tries what a driver can do
// with the steering wheel and both gears, and goes on from where that cost least. It takes a while, so it is done in portions.
class DetourSearch {
public:
    struct Task {
        CarShape Shape;
        Detour::Pose Start;
        DrivingLine Line;
        std::vector<Vec3> Outlines;  // points of things, so close that no car fits between
        float RoomBehind = 0;        // metres
    };

    explicit DetourSearch(Task task);
    bool Continue(int steps);  // false: it is over
    const std::optional<Detour>& Found() const { return found_; }

private:
    struct Node {
        Detour::Pose Pose;
        float Cost, Clearance;
        int Before, Steering;  // the latter in shares of what its wheels allow
    };
    struct Candidate {
        float Cost;  // with an estimate of what is still missing
        int Node;
        bool operator<(const Candidate& other) const { return Cost > other.Cost; }
    };

    Detour::Pose Steer(Detour::Pose pose, float degrees, bool isBackwards) const;
    float Clearance(const Detour::Pose& pose) const;
    float OverKerb(const Detour::Pose& pose) const;
    float CostToCome(const Detour::Pose& pose) const;
    std::optional<float> FindEnd() const;
    void Try(int from, int steering, bool isBackwards);
    std::optional<std::vector<Detour::Pose>> ReturnToLine(const Node& from) const;
    bool IsBack(const Detour::Pose& pose) const;
    bool HasRoomOnLine(float from) const;
    Detour WayTo(int node, const std::vector<Detour::Pose>& rest) const;
    uint64_t CellOf(const Detour::Pose& pose) const;

    Task task_;
    float lock_ = 0;  // degrees
    float end_ = 0;   // metres of the line, from where it is free again
    std::vector<Node> nodes_;
    std::priority_queue<Candidate> open_;
    std::unordered_set<uint64_t> closed_;
    std::optional<Detour> found_;
};

}  // namespace game
