/*
 * Checks triangulation by area instead of by exact triangles, so the algorithm is free to cut an
 * outline in its own way. ExpectCovered() adds up the triangles and compares them with the
 * outline, first for fixed shapes and then for random stars.
 */
#include "engine/render/Triangulate.h"

#include "engine/base/Random.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

// Sums the cross products of neighbouring corners; the result is positive when the ring turns
// left. The 4 by 2 rectangle gives 0 + 8 + 8 + 0, halved to 8.
double AreaOf(std::span<const Vec2> ring) {
    double sum = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vec2 a = ring[i], b = ring[(i + 1) % ring.size()];
        sum += static_cast<double>(a.x) * b.y - static_cast<double>(a.y) * b.x;
    }
    return sum / 2;
}

// The triangles cover the area once: together they are as large, and each turns left.
void ExpectCovered(const std::vector<Vec2>& outline, const std::string& what) {
    const std::vector<uint32_t> corners = Triangulate(outline);
    double covered = 0;
    for (size_t i = 0; i < corners.size(); i += 3) {
        const double one = AreaOf(std::array{outline[corners[i]], outline[corners[i + 1]], outline[corners[i + 2]]});
        EXPECT_GT(one, 0) << what;
        covered += one;
    }
    // The outline may run clockwise and then has a negative area, while the triangles must turn
    // left either way.
    const double expected = std::abs(AreaOf(outline));
    EXPECT_NEAR(covered, expected, 1e-5 * expected) << what;
}

TEST(Triangulate, CoversWhatAnOutlineEncloses) {
    ExpectCovered({{0, 0}, {4, 0}, {4, 2}, {0, 2}}, "a rectangle");
    ExpectCovered({{0, 2}, {4, 2}, {4, 0}, {0, 0}}, "the other way round");
    ExpectCovered({{0, 0}, {1, 0}, {2, 0}, {4, 0}, {4, 4}, {2, 4}, {2, 2}, {1, 2}, {1, 4}, {0, 4}, {0, 2}}, "corners in line");
    ExpectCovered({{0, 0}, {9, 0}, {9, 9}, {3, 9}, {3, 3}, {6, 3}, {6, 6}, {7, 6}, {7, 2}, {2, 2}, {2, 9}, {0, 9}}, "a hook");

    RandomGenerator random(5);
    for (int run = 0; run < 300; ++run) {
        std::vector<Vec2> star;
        const int corners = random.NextInt(3, 60);
        for (int i = 0; i < corners; ++i) {
            // The angle grows steadily and only the distance is random, so a star never crosses
            // itself.
            const float angle = 2 * Pi * static_cast<float>(i) / static_cast<float>(corners);
            star.push_back(Vec2(std::cos(angle), std::sin(angle)) * random.NextFloat(10, 100));
        }
        ExpectCovered(star, fmt::format("star {}", run));
    }
}

}  // namespace
}  // namespace engine
