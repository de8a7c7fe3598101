#include "engine/render/Triangulate.h"

#include <algorithm>
#include <numeric>

namespace engine {

namespace {

// Above 0: c lies to the left of the way from a to b.
double Side(Vec2 a, Vec2 b, Vec2 c) {
    return (static_cast<double>(b.x) - a.x) * (static_cast<double>(c.y) - a.y) -
           (static_cast<double>(b.y) - a.y) * (static_cast<double>(c.x) - a.x);
}

struct Cutter {
    std::span<const Vec2> Points;
    std::vector<uint32_t> Ring;  // what is left

    Vec2 At(size_t corner) const { return Points[Ring[corner % Ring.size()]]; }

    // Whether the triangle at `corner` can be cut off: no other part of the outline reaches into it. To do so it needs a
    // corner that points inwards.
    bool IsEar(size_t corner) const {
        const size_t count = Ring.size();
        const Vec2 a = At(corner + count - 1), b = At(corner), c = At(corner + 1);
        for (size_t i = corner + 2; i + 1 < corner + count; ++i) {
            const Vec2 point = At(i);
            if (point == a || point == c || Side(a, b, point) < 0 || Side(b, c, point) < 0 || Side(c, a, point) < 0) continue;
            if (Side(At(i - 1), point, At(i + 1)) <= 0) return false;
        }
        return true;
    }

    std::vector<uint32_t> Cut() {
        std::vector<uint32_t> triangles;
        for (size_t i = 0, tried = 0; Ring.size() > 2;) {
            const size_t count = Ring.size();
            i %= count;
            const double turn = Side(At(i + count - 1), At(i), At(i + 1));
            // An outline that touches itself may leave no ear. Then any corner must do.
            const bool isCut = turn == 0 || (turn > 0 && (tried > count || IsEar(i))) || tried > 2 * count;
            if (!isCut) {
                ++i;
                ++tried;
                continue;
            }
            if (turn > 0) triangles.insert(triangles.end(), {Ring[(i + count - 1) % count], Ring[i], Ring[(i + 1) % count]});
            Ring.erase(Ring.begin() + static_cast<std::ptrdiff_t>(i));
            ++i;  // not a fan around one corner
            tried = 0;
        }
        return triangles;
    }
};

}  // namespace

std::vector<uint32_t> Triangulate(std::span<const Vec2> outline) {
    if (outline.size() < 3) return {};
    Cutter cutter{outline, std::vector<uint32_t>(outline.size())};
    std::iota(cutter.Ring.begin(), cutter.Ring.end(), 0);
    double turn = 0;
    for (size_t i = 1; i + 1 < outline.size(); ++i) turn += Side(outline[0], outline[i], outline[i + 1]);
    if (turn < 0) std::reverse(cutter.Ring.begin(), cutter.Ring.end());
    return cutter.Cut();
}

}  // namespace engine
