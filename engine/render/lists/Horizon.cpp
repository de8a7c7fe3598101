/*
 * Keeps a slope for each direction around the eye and each of a series of distance rings, up to
 * which walls block the view, and tells whether a ball or a box stays below it. Begin sets the eye
 * and drops the earlier walls, Add enters one outline at a time, and Finish carries the limits
 * outwards. Hides relies on that last step, as it looks at one ring only.
 */
#include "engine/render/Horizon.h"

#include <algorithm>

namespace engine {

namespace {

// Through the middles of the columns.
template <size_t Count>
const std::array<Vec2, Count>& Rays() {
    static const auto rays = [] {
        std::array<Vec2, Count> made;
        for (size_t i = 0; i < Count; ++i) {
            const float angle = (static_cast<float>(i) + 0.5f) * 2 * Pi / Count;
            made[i] = {std::cos(angle), std::sin(angle)};
        }
        return made;
    }();
    return rays;
}

Vec2 InPlan(const Vec3& point) { return {point.x, point.z}; }
float Cross2(Vec2 a, Vec2 b) { return a.x * b.y - a.y * b.x; }

// From its border, in metres.
float DistanceTo(std::span<const Vec2> outline, Vec2 point) {
    float nearest = INFINITY;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Vec2 along = outline[(i + 1) % outline.size()] - outline[i], to = point - outline[i];
        const float share = std::clamp(Dot(to, along) / std::max(Dot(along, along), 1e-6f), 0.0f, 1.0f);
        nearest = std::min(nearest, glm::length(to - along * share));
    }
    return nearest;
}

}  // namespace

int Horizon::RingWithin(float distance) {
    if (!(distance >= FirstRing)) return -1;
    static const float PerRing = 1 / std::log(RingGrowth);
    // Ring n begins at FirstRing * RingGrowth^n, and the last one takes all beyond. With a growth
    // of 2, five times FirstRing gives 2.3, so ring 2.
    return std::min(static_cast<int>(std::log(distance / FirstRing) * PerRing), Rings - 1);
}

void Horizon::Begin(const Vec3& eye, float clipped, const std::optional<PlayerInView>& player) {
    eye_ = eye;
    clipped_ = clipped;
    player_ = player;
    if (!std::exchange(isEmpty_, true))
        for (auto& ring : slopes_) ring.fill(NoLimit);
}

// By the near plane, or for the player: looks at some points of the line to him.
bool Horizon::IsCutOpen(std::span<const Vec2> outline) const {
    constexpr int Points = 16;
    const Vec2 eye = InPlan(eye_);
    if (DistanceTo(outline, eye) < clipped_) return true;
    if (!player_) return false;
    const Vec2 way = InPlan(player_->Feet) - eye;
    // Widened by the gap between two points, or a thin wall between them could be missed: over 32
    // metres they are 2 metres apart.
    const float margin = player_->Opening + glm::length(way) / Points;
    for (int point = 0; point <= Points; ++point)
        if (DistanceTo(outline, eye + way * (static_cast<float>(point) / Points)) < margin) return true;
    return false;
}

// Where rays through the middles of the columns enter and leave the outline.
void Horizon::Add(std::span<const Vec2> outline, float top) {
    constexpr float PerColumn = 2 * Pi / Columns, Plaster = 0.2f;  // metres that doors and ledges stand out
    const Vec2 eye = InPlan(eye_);
    // The angles are added up from corner to corner, so that they don't wrap around.
    float angle = 0, low = 0, high = 0;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Vec2 from = outline[i] - eye, to = outline[(i + 1) % outline.size()] - eye;
        // The signed angle that one edge fills as seen from the eye. Around the outline these add
        // up to about 0 from outside and to about 2 pi, either way round, from inside; hence the
        // test against 1.
        angle += std::atan2(Cross2(from, to), Dot(from, to));
        low = std::min(low, angle);
        high = std::max(high, angle);
    }
    if (outline.size() < 3 || std::abs(angle) > 1 || IsCutOpen(outline)) return;  // or the eye is inside
    const Vec2 first = outline[0] - eye;
    const float start = std::atan2(first.y, first.x);
    // The first column whose middle is not before the edge: an edge at 3.2 columns gives ceil(2.7)
    // = 3, with its middle at 3.5, and one at 3.6 gives 4. The end is found alike and is not
    // included.
    const int begin = static_cast<int>(std::ceil((start + low) / PerColumn - 0.5f));
    const int end = static_cast<int>(std::ceil((start + high) / PerColumn - 0.5f));
    const float height = top - eye_.y;
    for (int column = begin; column < end; ++column) {
        // The column may be negative or past the end; the mask wraps it, which needs a power of
        // two for Columns.
        const Vec2 ray = Rays<Columns>()[static_cast<size_t>(column & (Columns - 1))];
        float enters = INFINITY, leaves = 0;
        for (size_t i = 0; i < outline.size(); ++i) {
            const Vec2 from = outline[i] - eye, along = outline[(i + 1) % outline.size()] - outline[i];
            const float side = Cross2(ray, from), other = Cross2(ray, from + along);
            if ((side < 0) == (other < 0)) continue;
            // The ends lie on different sides of the ray, so the divisor is not zero: sides of -1
            // and 3 put the crossing at a quarter of the edge.
            const float distance = Dot(ray, from + along * (side / (side - other)));
            enters = std::min(enters, distance);
            leaves = std::max(leaves, distance);
        }
        // Above the eye its front counts, below the eye the far side of its roof.
        const float distance = (height > 0 ? enters : leaves) + Plaster;
        // One ring farther out, so that whatever is looked up there begins behind this wall.
        const int ring = RingWithin(distance) + 1;
        if (!(enters < INFINITY) || ring >= Rings) continue;
        if (slopes_.empty()) {
            slopes_.resize(Rings);
            for (auto& each : slopes_) each.fill(NoLimit);
        }
        isEmpty_ = false;
        float& slope = slopes_[ring][column & (Columns - 1)];
        slope = std::max(slope, height / distance);
    }
}

void Horizon::Finish() {
    if (isEmpty_) return;
    // A wall also covers what is farther away than its own ring: going outwards, 0.5, 0.2, 0.7
    // become 0.5, 0.5, 0.7.
    for (int ring = 1; ring < Rings; ++ring) {
        for (int column = 0; column < Columns; ++column)
            slopes_[ring][column] = std::max(slopes_[ring][column], slopes_[ring - 1][column]);
    }
}

// One column with too low a limit is enough to show the thing. There are no rings before Add has
// entered a first wall, so ask IsEmpty beforehand, as MeshList::Add does.
bool Horizon::Covers(float from, float to, int ring, float slope) const {
    constexpr float ColumnsPerRadian = Columns / (2 * Pi);
    const int first = static_cast<int>(std::floor(from * ColumnsPerRadian));
    const int last = static_cast<int>(std::floor(to * ColumnsPerRadian));
    const std::array<float, Columns>& limits = slopes_[ring];
    for (int column = first; column <= last; ++column)
        if (limits[column & (Columns - 1)] < slope) return false;
    return true;
}

bool Horizon::Hides(const Vec3& center, float radius, float top) const {
    const Vec2 way = InPlan(center - eye_);
    const float distance = glm::length(way), nearest = distance - radius;
    const int ring = RingWithin(nearest);
    if (ring < 0) return false;
    // Takes the side of the top that stands highest in the picture. At 50 metres with a radius of
    // 10, a top 10 above the eye gives 10 / 40 from its near side, and one 6 below gives -6 / 60
    // from its far side.
    const float height = top - eye_.y, slope = height / (height > 0 ? nearest : distance + radius);
    const float angle = std::atan2(way.y, way.x), half = std::asin(radius / distance);
    return Covers(angle - half, angle + half, ring, slope);
}

bool Horizon::Hides(const Vec3& center, const Vec3& size) const {
    const Vec2 way = InPlan(center - eye_), half = InPlan(size) / 2.0f;
    const float nearest = glm::length(glm::max(glm::abs(way) - half, Vec2(0)));
    const int ring = RingWithin(nearest);
    if (ring < 0) return false;
    const float height = center.y + size.y / 2 - eye_.y;
    const float slope = height / (height > 0 ? nearest : glm::length(glm::abs(way) + half));
    const float angle = std::atan2(way.y, way.x);
    float low = 0, high = 0;
    for (const Vec2 corner : {half, -half, Vec2(half.x, -half.y), Vec2(-half.x, half.y)}) {
        // Measured from the direction of the middle, so that a box across the seam at pi does not
        // seem to span the whole circle.
        const float off = std::atan2(Cross2(way, way + corner), Dot(way, way + corner));
        low = std::min(low, off);
        high = std::max(high, off);
    }
    return Covers(angle + low, angle + high, ring, slope);
}

}  // namespace engine
