#include "engine/render/Triangulate.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace engine {

namespace {

// Above 0: c lies to the left of the way from a to b.
double Side(Vec2 a, Vec2 b, Vec2 c) {
    return (static_cast<double>(b.x) - a.x) * (static_cast<double>(c.y) - a.y) -
           (static_cast<double>(b.y) - a.y) * (static_cast<double>(c.x) - a.x);
}

// Ear clipping. An outline may touch itself, as one does that was cut where it had a hole.
struct Cutter {
    std::span<const Vec2> Points;
    std::vector<uint32_t> Ring;  // what is left

    Vec2 At(size_t corner) const { return Points[Ring[corner % Ring.size()]]; }
    double TurnAt(size_t corner) const { return Side(At(corner + Ring.size() - 1), At(corner), At(corner + 1)); }

    // Whether the outline has a point inside the triangle: a corner, or what follows on a corner that lies on its border.
    bool Enters(size_t corner, const std::array<Vec2, 3>& triangle) const {
        const Vec2 point = At(corner), before = At(corner + Ring.size() - 1), after = At(corner + 1);
        bool leadsBack = true, leadsOn = true;
        for (size_t i = 0; i < 3; ++i) {
            const Vec2 from = triangle[i], to = triangle[(i + 1) % 3];
            const double side = Side(from, to, point);
            if (side < 0) return false;
            if (side > 0) continue;
            leadsBack = leadsBack && Side(from, to, before) > 0;
            leadsOn = leadsOn && Side(from, to, after) > 0;
        }
        return leadsBack || leadsOn;
    }

    // Whether the triangle at a corner can be cut off.
    bool IsEar(size_t corner) const {
        const double turn = TurnAt(corner);
        if (turn <= 0) return turn == 0;
        const size_t count = Ring.size();
        const std::array triangle{At(corner + count - 1), At(corner), At(corner + 1)};
        for (size_t i = corner + 1; i < corner + count; ++i) {
            if (Enters(i, triangle)) return false;
        }
        return true;
    }

    size_t SmallestCorner() const {
        size_t smallest = 0;
        for (size_t i = 1; i < Ring.size(); ++i) {
            if (std::abs(TurnAt(i)) < std::abs(TurnAt(smallest))) smallest = i;
        }
        return smallest;
    }

    std::vector<uint32_t> Cut() {
        std::vector<uint32_t> triangles;
        for (size_t i = 0, tried = 0; Ring.size() > 2;) {
            const size_t count = Ring.size();
            i %= count;
            if (tried < count && !IsEar(i)) {
                ++i;
                ++tried;
                continue;
            }
            if (tried == count) i = SmallestCorner();  // edges cross, mostly by rounding: that costs least
            if (TurnAt(i) > 0)
                triangles.insert(triangles.end(), {Ring[(i + count - 1) % count], Ring[i], Ring[(i + 1) % count]});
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
