/*
 * Answers how far an oriented rectangle stands from obstacles that a callback reports, on a grid
 * that fills itself in on demand. A question visits the squares that the rectangle can reach, and
 * one not seen before is sampled by recursive quartering into a bitmap, of which just the outline
 * cells are kept as points. The points of a square lie together in one shared list, so a square is
 * remembered as a range in it.
 */
#include "game/generator/streets/traffic/ObstacleMap.h"

namespace game {

namespace {

constexpr float Cell = 0.125f;  // metres

}  // namespace

ObstacleMap::ObstacleMap(const Vec3& middle, Look look) : look_(std::move(look)) {
    constexpr float Size = Cell * Cells;
    corner_ = {(std::floor(middle.x / Size) - Squares / 2) * Size, middle.y,
               (std::floor(middle.z / Size) - Squares / 2) * Size};
}

float ObstacleMap::Clearance(const Rectangle& body) {
    ++work_;
    const auto [middle, way, halfLength, halfWidth] = body;
    // The rectangle, widened by Near, as an upright box: points beyond it could not bring the
    // result below Near.
    const float reachX = std::abs(way.x) * (halfLength + Near) + std::abs(way.z) * (halfWidth + Near),
                reachZ = std::abs(way.z) * (halfLength + Near) + std::abs(way.x) * (halfWidth + Near);
    const auto squareOf = [](float place) { return std::clamp(static_cast<int>(place / (Cell * Cells)), 0, Squares - 1); };
    const int lastX = squareOf(middle.x + reachX - corner_.x), lastZ = squareOf(middle.z + reachZ - corner_.z);
    float least = Near;
    for (int z = squareOf(middle.z - reachZ - corner_.z); z <= lastZ; ++z) {
        for (int x = squareOf(middle.x - reachX - corner_.x); x <= lastX; ++x) {
            Square& square = squares_[static_cast<size_t>(z * Squares + x)];
            if (square.First < 0) square = LookAtSquare(x, z);
            for (int i = square.First; i < square.End; ++i) {
                const Vec3& point = points_[static_cast<size_t>(i)];
                const float toX = point.x - middle.x, toZ = point.z - middle.z;
                const float along = std::abs(toX * way.x + toZ * way.z) - halfLength;
                const float aside = std::abs(toX * way.z - toZ * way.x) - halfWidth;
                // Beyond a corner the larger part counts, not the diagonal: 0.3 m along and 0.1 m
                // aside give 0.3.
                least = std::min(least, std::max(along, aside));
            }
        }
    }
    return least;
}

ObstacleMap::Square ObstacleMap::LookAtSquare(int x, int z) {
    std::array<uint32_t, Cells + 2> rows{};  // a bit for each cell, with an empty border
    LookAt(x * Cells, z * Cells, Cells, rows);
    const int first = static_cast<int>(points_.size());
    for (int row = 1; row <= Cells; ++row) {
        const auto at = [&](int index) { return rows[static_cast<size_t>(index)]; };
        // A cell is inside if its four neighbours are taken. The border is empty, so cells at the
        // edge of a square count as outline even if the next square is full.
        const uint32_t inside = at(row - 1) & at(row + 1) & at(row) << 1 & at(row) >> 1, outline = at(row) & ~inside;
        for (int column = 1; column <= Cells; ++column) {
            const auto middle = [](int square, int cell) { return Cell * (static_cast<float>(square * Cells + cell) - 0.5f); };
            if (outline >> column & 1) points_.push_back(corner_ + Vec3(middle(x, column), 0, middle(z, row)));
        }
    }
    return {first, static_cast<int>(points_.size())};
}

// What is empty needs no look at its quarters (quadtree).
void ObstacleMap::LookAt(int x, int z, int size, std::array<uint32_t, Cells + 2>& rows) {
    constexpr int WorkOfLook = 12;
    work_ += WorkOfLook;
    const float half = Cell * static_cast<float>(size) / 2;
    if (!look_(corner_ + Vec3(Cell * static_cast<float>(x) + half, 0, Cell * static_cast<float>(z) + half), half)) return;
    if (size == 1) {
        // Bit 0 is the border, so x = 17 sets bit 2, for cell 1 of its square.
        rows[static_cast<size_t>(z % Cells) + 1] |= 2u << x % Cells;
        return;
    }
    for (const int right : {0, size / 2})
        for (const int up : {0, size / 2}) LookAt(x + right, z + up, size / 2, rows);
}

}  // namespace game
