#include "city/ground/Outline.h"

#include <glm/common.hpp>

namespace city {

namespace {

// Half the length of a footprint's shadow on a line of this direction.
float ReachAlong(const Footprint& footprint, Vec2 direction) {
    return std::abs(Dot(footprint.Along, direction)) * footprint.Half.x +
           std::abs(Dot(footprint.Across(), direction)) * footprint.Half.y;
}

// One of the four directions of the sides of a rectangle: the same one whichever is given, also when rounding tilts it a little
// off x or z.
Vec2 MainDirection(Vec2 side) {
    constexpr float Tilt = 0.34f;  // it points between 20 degrees to the right of x and 70 to the left
    for (int i = 0; i < 3 && (side.x < Tilt || side.y < -Tilt); ++i) side = LeftOf(side);
    return side;
}

Footprint FootprintAlong(Vec2 along, const Ring& ring) {
    Extent local;
    for (const Vec2 point : ring) local.Include({Dot(point - ring[0], along), Dot(point - ring[0], LeftOf(along))});
    const Vec2 middle = local.Middle();
    return {ring[0] + along * middle.x + LeftOf(along) * middle.y, along, local.High - middle};
}

}  // namespace

void Extent::Include(const Extent& other) {
    Low = glm::min(Low, other.Low);
    High = glm::max(High, other.High);
}

Extent ExtentOf(const Ring& ring) {
    Extent extent;
    for (const Vec2 point : ring) extent.Include(point);
    return extent;
}

Vec2 Edge::Direction() const {
    const float length = Length();
    return length > 1e-6f ? (To - From) / length : Vec2(1, 0);
}

float Edge::MetresTo(Vec2 point) const { return std::clamp(Dot(point - From, Direction()), 0.0f, Length()); }

Footprint Footprint::Around(const Edge& edge, float halfWidth) {
    return {(edge.From + edge.To) * 0.5f, edge.Direction(), {edge.Length() / 2, halfWidth}};
}

Footprint Footprint::Around(const Ring& ring) {
    constexpr float ShortestEdge = 3;   // shorter ones are pieces of round corners
    constexpr float Smaller = 0.9999f;  // rounding must not choose between rectangles of one size
    Footprint least = FootprintAlong({1, 0}, ring);
    for (size_t i = 0; i < ring.size(); ++i) {
        const Edge edge = EdgeOf(ring, i);
        if (edge.Length() < ShortestEdge) continue;
        const Footprint other = FootprintAlong(MainDirection(edge.Direction()), ring);
        if (other.Half.x * other.Half.y < least.Half.x * least.Half.y * Smaller) least = other;
    }
    return least;
}

Ring Footprint::Corners() const { return {At(-Half.x, -Half.y), At(Half.x, -Half.y), At(Half.x, Half.y), At(-Half.x, Half.y)}; }

Extent Footprint::Bounds() const {
    const Vec2 reach(ReachAlong(*this, {1, 0}), ReachAlong(*this, {0, 1}));
    return {Center - reach, Center + reach};
}

bool Footprint::Contains(Vec2 point) const {
    return std::abs(Dot(point - Center, Along)) <= Half.x && std::abs(Dot(point - Center, Across())) <= Half.y;
}

// The separating axis test.
bool Footprint::Overlaps(const Footprint& other) const {
    for (const Vec2 axis : {Along, Across(), other.Along, other.Across()}) {
        if (std::abs(Dot(other.Center - Center, axis)) >= ReachAlong(*this, axis) + ReachAlong(other, axis)) return false;
    }
    return true;
}

bool Footprint::Overlaps(const Ring& ring) const {
    for (size_t i = 0; i < ring.size(); ++i) {
        if (Overlaps(Around(EdgeOf(ring, i), 0))) return true;
    }
    return IsInside(ring, Center);
}

float AreaOf(const Ring& ring) {
    float sum = 0;
    for (size_t i = 1; i + 1 < ring.size(); ++i) sum += Dot(LeftOf(ring[i] - ring[0]), ring[i + 1] - ring[0]);
    return sum / 2;
}

// The even-odd rule.
bool IsInside(const Ring& ring, Vec2 point) {
    bool inside = false;
    for (size_t i = 0, last = ring.size() - 1; i < ring.size(); last = i++) {
        const Vec2 a = ring[last], b = ring[i];
        if ((a.y > point.y) != (b.y > point.y) && point.x < a.x + (b.x - a.x) * (point.y - a.y) / (b.y - a.y)) inside = !inside;
    }
    return inside;
}

bool IsInside(const std::vector<Ring>& outlinesAndHoles, Vec2 point) {
    return std::ranges::count_if(outlinesAndHoles, [&](const Ring& ring) { return IsInside(ring, point); }) % 2 == 1;
}

Ring Shifted(const Ring& ring, float distance) {
    constexpr float Sharpest = 0.2f;  // limits the mitre
    Ring shifted;
    shifted.reserve(ring.size());
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vec2 in = EdgeOf(ring, (i + ring.size() - 1) % ring.size()).Direction(), out = EdgeOf(ring, i).Direction();
        shifted.push_back(ring[i] + LeftOf(in + out) * (distance / std::max(1 + Dot(in, out), Sharpest)));
    }
    return shifted;
}

Ring Inset(const Ring& ring, float distance) {
    Ring inner = Shifted(ring, distance);
    for (size_t i = 0; i < ring.size(); ++i) {  // edges that turned round have crossed each other
        const Edge before = EdgeOf(ring, i), after = EdgeOf(inner, i);
        if (Dot(before.To - before.From, after.To - after.From) <= 0) return {};
    }
    return inner;
}

}  // namespace city
