#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

#include <functional>
#include <vector>

namespace game {

// What stands around a place, seen from above, as outlines of points so close to each other that no car fits between (occupancy
// grid). It looks only where somebody asks, and once at each square.
class ObstacleMap {
public:
    using Look = std::function<bool(const Vec3& middle, float half)>;  // whether anything touches that square

    struct Rectangle {
        Vec3 Middle, Way;
        float HalfLength, HalfWidth;
    };

    static constexpr float Near = 0.5f;  // metres

    ObstacleMap(const Vec3& middle, Look look);
    float Clearance(const Rectangle& body);  // metres to the nearest outline, at most Near; a negative one lies inside
    int Work() const { return work_; }       // that it had so far: one for each question, and more for each look

private:
    static constexpr int Cells = 16, Squares = 64;  // of a square, and of the map, to each side

    struct Square {
        int First = -1, End = -1;  // of its points; -1: nobody has asked yet
    };

    Square LookAtSquare(int x, int z);
    void LookAt(int x, int z, int size, std::array<uint32_t, Cells + 2>& rows);

    Look look_;
    Vec3 corner_;
    std::vector<Square> squares_ = std::vector<Square>(Squares * Squares);
    std::vector<Vec3> points_;
    int work_ = 0;
};

}  // namespace game
