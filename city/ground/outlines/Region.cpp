#include "city/ground/Region.h"

#include <polyclipping/clipper.hpp>

#include <optional>

namespace city {

using ClipperLib::Clipper;
using ClipperLib::ClipperOffset;
using ClipperLib::IntPoint;
using ClipperLib::Orientation;
using ClipperLib::Paths;

namespace {

constexpr double Units = 1000;  // a millimetre each
constexpr double Smallest = 0.04 * Units;

IntPoint ToPoint(Vec2 at) { return {std::llround(at.x * Units), std::llround(at.y * Units)}; }

Ring ToRing(const ClipperLib::Path& path) {
    Ring ring;
    ring.reserve(path.size());
    for (const IntPoint& point : path) {
        ring.emplace_back(static_cast<float>(static_cast<double>(point.X) / Units),
                          static_cast<float>(static_cast<double>(point.Y) / Units));
    }
    return ring;
}

// Rounding can leave two edges on top of each other, where a hole was cut open: such a crease goes. A sliver has nothing else,
// and stays.
Ring WithoutCreases(const ClipperLib::Path& path) {
    ClipperLib::Path clean;
    CleanPolygon(path, clean);
    return ToRing(clean.empty() ? path : clean);
}

// What rounding leaves between two edges that should be one.
bool IsSliver(const ClipperLib::Path& path) {
    constexpr double Widest = 0.005 * Units;
    const Extent extent = ExtentOf(ToRing(path));
    return std::abs(ClipperLib::Area(path)) < Widest * Units * LengthOf(extent.High - extent.Low);
}

// Most lanes and markings are straight, and need no offsetting.
std::optional<Edge> AsStraightEdge(std::span<const Vec3> line) {
    constexpr float Tolerance = 0.002f;
    if (line.empty()) return std::nullopt;
    const Edge chord{FromAbove(line.front()), FromAbove(line.back())};
    const auto isOnChord = [&](const Vec3& point) { return chord.DistanceTo(FromAbove(point)) < Tolerance; };
    if (chord.Length() < Tolerance || !std::ranges::all_of(line, isOnChord)) return std::nullopt;
    return chord;
}

}  // namespace

struct Region::Inside {
    Paths Rings;  // outlines turn left, holes right

    static Region Combine(const Paths& a, ClipperLib::ClipType how, const Paths& b) {
        Clipper clipper;
        clipper.AddPaths(a, ClipperLib::ptSubject, true);
        clipper.AddPaths(b, ClipperLib::ptClip, true);
        auto result = std::make_unique<Inside>();
        clipper.Execute(how, result->Rings, ClipperLib::pftNonZero, ClipperLib::pftNonZero);
        return Region(std::move(result));
    }
};

Region::Region() : inside_(std::make_unique<Inside>()) {}
Region::Region(std::unique_ptr<Inside> inside) : inside_(std::move(inside)) {}
Region::Region(Region&&) noexcept = default;
Region& Region::operator=(Region&&) noexcept = default;
Region::~Region() = default;

Region Region::Of(std::span<const Ring> rings) {
    Paths paths;
    for (const Ring& ring : rings) {
        ClipperLib::Path& path = paths.emplace_back();
        for (const Vec2 point : ring) path.push_back(ToPoint(point));
        if (!Orientation(path)) ReversePath(path);
    }
    return Inside::Combine(paths, ClipperLib::ctUnion, {});
}

Region Region::OfLand(const Land& land) { return Of(land.front()).Without(Of(std::span(land).subspan(1))); }

Region Region::Rectangle(Vec2 low, Vec2 high) { return Of(Ring{low, {high.x, low.y}, high, {low.x, high.y}}); }

std::vector<Ring> Region::Ribbon(std::span<const Vec3> line, float width) {
    if (const std::optional<Edge> straight = AsStraightEdge(line)) return {Footprint::Around(*straight, width / 2).Corners()};
    ClipperLib::Path path;
    for (const Vec3& point : line) path.push_back(ToPoint({point.x, point.z}));
    ClipperOffset offset(2, 0.02 * Units);
    offset.AddPath(path, ClipperLib::jtMiter, ClipperLib::etOpenButt);
    auto around = std::make_unique<Inside>();
    offset.Execute(around->Rings, static_cast<double>(width) / 2 * Units);
    return Region(std::move(around)).Pieces();
}

Region Region::Grown(float metres) const {
    ClipperOffset offset(2, 0.03 * Units);
    // Clipper tells outlines from holes by how the outermost ring turns. A sliver there would turn the region inside out.
    for (const ClipperLib::Path& ring : inside_->Rings) {
        if (!IsSliver(ring)) offset.AddPath(ring, ClipperLib::jtRound, ClipperLib::etClosedPolygon);
    }
    auto result = std::make_unique<Inside>();
    offset.Execute(result->Rings, static_cast<double>(metres) * Units);
    CleanPolygons(result->Rings, Smallest);
    std::erase_if(result->Rings, [](const ClipperLib::Path& ring) { return ring.size() < 3; });
    return Region(std::move(result));
}

Region Region::And(const Region& other) const {
    return Inside::Combine(inside_->Rings, ClipperLib::ctIntersection, other.inside_->Rings);
}
Region Region::Without(const Region& other) const {
    return Inside::Combine(inside_->Rings, ClipperLib::ctDifference, other.inside_->Rings);
}

Region Region::Filled() const {
    auto result = std::make_unique<Inside>();
    for (const ClipperLib::Path& ring : inside_->Rings) {
        if (Orientation(ring)) result->Rings.push_back(ring);
    }
    return Region(std::move(result));
}

std::vector<Land> Region::Holes() const {
    std::vector<Land> holes;
    std::vector<Ring> pieces;
    for (const ClipperLib::Path& path : inside_->Rings) {
        Ring ring = ToRing(path);
        std::ranges::reverse(ring);
        if (Orientation(path)) pieces.push_back(std::move(ring));
        else holes.push_back({std::move(ring)});
    }
    for (Ring& piece : pieces) {
        Land* smallest = nullptr;
        for (Land& hole : holes) {
            if (IsInside(hole.front(), piece.front()) && (!smallest || AreaOf(hole.front()) < AreaOf(smallest->front())))
                smallest = &hole;
        }
        if (smallest) smallest->push_back(std::move(piece));
    }
    return holes;
}

bool Region::IsEmpty() const { return inside_->Rings.empty(); }

std::vector<Ring> Region::Pieces() const {
    constexpr float Speck = 0.02f;  // too narrow to be cut: it is filled
    // Rounding lets edges of a result cross by a millimetre, where two run side by side. Another pass parts such rings.
    Paths rings;
    SimplifyPolygons(inside_->Rings, rings, ClipperLib::pftNonZero);
    std::vector<Ring> pieces;
    for (const ClipperLib::Path& path : rings) {
        if (Orientation(path)) {
            pieces.push_back(WithoutCreases(path));
            continue;
        }
        const Ring ring = ToRing(path);
        const auto [left, right] = std::minmax_element(ring.begin(), ring.end(), [](Vec2 a, Vec2 b) { return a.x < b.x; });
        if (right->x - left->x < Speck || IsSliver(path)) continue;
        const float middle = (left->x + right->x) / 2;
        const auto [low, high] = Bounds();
        pieces = And(Rectangle(low - 1.0f, {middle, high.y + 1})).Pieces();
        for (Ring& piece : And(Rectangle({middle, low.y - 1}, high + 1.0f)).Pieces()) pieces.push_back(std::move(piece));
        return pieces;
    }
    return pieces;
}

std::vector<Ring> Region::Rings() const {
    std::vector<Ring> rings;
    for (const ClipperLib::Path& ring : inside_->Rings) rings.push_back(ToRing(ring));
    return rings;
}

Extent Region::Bounds() const {
    Extent bounds;
    for (const Ring& ring : Rings()) bounds.Include(ExtentOf(ring));
    return bounds;
}

}  // namespace city
