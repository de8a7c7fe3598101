/*
 * Does the geometry of areas with holes, on Clipper's whole-number paths. Input in metres is
 * rounded to millimetres, united by Of, and then combined, grown or cut; each operation leaves its
 * region as it is and returns a new one. All of them rely on one rule: in Inside::Rings outlines
 * turn left and holes right. Rings gives these back as they are, while Pieces cuts the region up
 * until no ring has a hole.
 */
#include "city/ground/Region.h"

#include "city/ground/outlines/Union.h"
#include "engine/base/Workers.h"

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
        // Divided as a double, so that it is rounded to a float only once: a float counts single
        // millimetres only up to about 16.8 km.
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
    // Compares with a strip 5 mm wide and as long as the ring's diagonal. A ring of 10 m by 4 mm
    // has 40,000 square millimetres, less than 50,000, and is a sliver. Area is negative for
    // holes, hence the abs.
    return std::abs(ClipperLib::Area(path)) < Widest * Units * LengthOf(extent.High - extent.Low);
}

// Most lanes and markings are straight, and need no offsetting.
std::optional<Edge> AsStraightEdge(std::span<const Vec3> line) {
    constexpr float Tolerance = 0.002f;
    if (line.empty()) return std::nullopt;
    const Edge chord{FromAbove(line.front()), FromAbove(line.back())};
    const auto isOnChord = [&](const Vec3& point) { return chord.DistanceTo(FromAbove(point)) < Tolerance; };
    // A line that ends where it began has no direction to build a rectangle on, and is left to the
    // offsetting.
    if (chord.Length() < Tolerance || !std::ranges::all_of(line, isOnChord)) return std::nullopt;
    return chord;
}

// Below 0 it shrinks.
Paths Grow(const Paths& rings, float metres) {
    ClipperOffset offset(2, 0.03 * Units);
    // Clipper tells outlines from holes by how the outermost ring turns. A sliver there would turn the region inside out.
    for (const ClipperLib::Path& ring : rings) {
        if (!IsSliver(ring)) offset.AddPath(ring, ClipperLib::jtRound, ClipperLib::etClosedPolygon);
    }
    Paths result;
    offset.Execute(result, static_cast<double>(metres) * Units);
    CleanPolygons(result, Smallest);
    // Cleaning empties the rings that collapse. They must go, since SplitAtHoles takes the front
    // point of each outline.
    std::erase_if(result, [](const ClipperLib::Path& ring) { return ring.size() < 3; });
    return result;
}

}  // namespace

struct Region::Inside {
    Paths Rings;  // outlines turn left, holes right

    struct Parts {
        Paths Outlines;            // that lie in no hole
        std::vector<Paths> Holes;  // each as an outline, with the pieces of the region in it as its holes
    };
    Parts SplitAtHoles() const {
        Parts parts;
        Paths outlines;
        for (const ClipperLib::Path& ring : Rings) {
            if (Orientation(ring)) outlines.push_back(ring);
            else parts.Holes.push_back({{ring.rbegin(), ring.rend()}});
        }
        for (ClipperLib::Path& outline : outlines) {
            Paths* smallest = nullptr;
            for (Paths& hole : parts.Holes) {
                // The holes were turned round to the left, so their areas are positive and the
                // least one is the innermost. PointInPolygon gives -1 on the border, which counts
                // as inside here.
                if (PointInPolygon(outline.front(), hole.front()) &&
                    (!smallest || Area(hole.front()) < Area(smallest->front())))
                    smallest = &hole;
            }
            // Seen from the hole, a piece of the region in it is itself a hole, so it has to turn
            // right.
            if (smallest) ReversePath(outline);
            (smallest ? *smallest : parts.Outlines).push_back(std::move(outline));
        }
        return parts;
    }

    // For steps that never lead below 0. Holes only shrink then, so each is dealt with apart, on all cores.
    Region GrownInSteps(std::initializer_list<float> steps) const {
        constexpr size_t FewRings = 500;
        if (Rings.size() <= FewRings) {
            Paths grown = Rings;
            for (const float step : steps) grown = Grow(grown, step);
            return Region(std::make_unique<Inside>(std::move(grown)));
        }
        auto [outlines, holes] = SplitAtHoles();
        engine::Workers::Shared().Run(static_cast<int>(holes.size()) + 1, [&](int number) {
            Paths& part = number == 0 ? outlines : holes[static_cast<size_t>(number) - 1];
            // Where the region grows by 2 m, a hole shrinks by 2 m and the pieces in it grow by 2
            // m. Each run changes only its own part, so they need no lock.
            for (const float step : steps) part = Grow(part, number == 0 ? step : -step);
        });
        for (Paths& hole : holes) {
            // Back to the region's view: the holes turn right again and the pieces in them left.
            ReversePaths(hole);
            std::ranges::move(hole, std::back_inserter(outlines));
        }
        return Region(std::make_unique<Inside>(std::move(outlines)));
    }

    static Region Combine(const Paths& a, ClipperLib::ClipType how, const Paths& b) {
        Clipper clipper;
        clipper.AddPaths(a, ClipperLib::ptSubject, true);
        clipper.AddPaths(b, ClipperLib::ptClip, true);
        auto result = std::make_unique<Inside>();
        // With the non-zero rule an outline counts 1 and a hole in it -1, which leaves 0: empty.
        // This holds only while the rings turn as they should.
        clipper.Execute(how, result->Rings, ClipperLib::pftNonZero, ClipperLib::pftNonZero);
        return Region(std::move(result));
    }
};

// Even an empty region has its Inside, so the methods use it unchecked. One that was moved from
// has none, and may only be assigned to or destroyed.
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
        // Rings may come in either direction. One left turning right could cancel another that it
        // overlaps, instead of adding to it.
        if (!Orientation(path)) ReversePath(path);
    }
    return Region(std::make_unique<Inside>(UnionOf(std::move(paths))));
}

// The first ring is the outline and must be there; the others are holes, whichever way they turn.
Region Region::OfLand(const Land& land) { return Of(land.front()).Without(Of(std::span(land).subspan(1))); }

Region Region::Rectangle(Vec2 low, Vec2 high) { return Of(Ring{low, {high.x, low.y}, high, {low.x, high.y}}); }

std::vector<Ring> Region::Ribbon(std::span<const Vec3> line, float width) {
    if (const std::optional<Edge> straight = AsStraightEdge(line)) return {Footprint::Around(*straight, width / 2).Corners()};
    ClipperLib::Path path;
    for (const Vec3& point : line) path.push_back(ToPoint({point.x, point.z}));
    ClipperOffset offset(2, 0.02 * Units);
    // Butt ends stop flush with the line's ends, as those of the rectangle for a straight line do.
    offset.AddPath(path, ClipperLib::jtMiter, ClipperLib::etOpenButt);
    auto around = std::make_unique<Inside>();
    offset.Execute(around->Rings, static_cast<double>(width) / 2 * Units);
    return Region(std::move(around)).Pieces();
}

Region Region::Grown(float metres) const {
    // When shrinking, holes grow and may run into each other or the outline, so all rings have to
    // be offset together.
    return metres > 0 ? inside_->GrownInSteps({metres}) : Region(std::make_unique<Inside>(Grow(inside_->Rings, metres)));
}

// Fills gaps narrower than this. With 4, both sides of a 3 m gap grow by 2 m and meet, and
// shrinking does not part them; a 6 m gap comes back.
Region Region::Closed(float metres) const { return inside_->GrownInSteps({metres / 2, -metres / 2}); }

Region Region::With(const Region& other) const {
    return Inside::Combine(inside_->Rings, ClipperLib::ctUnion, other.inside_->Rings);
}
Region Region::And(const Region& other) const {
    return Inside::Combine(inside_->Rings, ClipperLib::ctIntersection, other.inside_->Rings);
}
Region Region::Without(const Region& other) const {
    return Inside::Combine(inside_->Rings, ClipperLib::ctDifference, other.inside_->Rings);
}

Region Region::Within(const Extent& rectangle) const {
    Region whole, onBorder;
    for (const ClipperLib::Path& ring : inside_->Rings) {
        const Extent extent = ExtentOf(ToRing(ring));
        if (!rectangle.Touches(extent)) continue;
        const bool isInside = extent.Low.x > rectangle.Low.x && extent.Low.y > rectangle.Low.y &&
                              extent.High.x < rectangle.High.x && extent.High.y < rectangle.High.y;
        (isInside ? whole : onBorder).inside_->Rings.push_back(ring);
    }
    Region result = onBorder.And(Rectangle(rectangle.Low, rectangle.High));
    // Rings wholly inside need no clipping and keep their direction. If land of 100 m is cut to 10
    // to 50, a hole from 20 to 30 is added unchanged and still cuts the clipped outline.
    std::ranges::move(whole.inside_->Rings, std::back_inserter(result.inside_->Rings));
    return result;
}

Region Region::Filled() const {
    auto result = std::make_unique<Inside>();
    for (const ClipperLib::Path& ring : inside_->Rings) {
        // A piece that lay in a hole stays as a ring inside the filled outline. Combine counts
        // both as filled.
        if (Orientation(ring)) result->Rings.push_back(ring);
    }
    return Region(std::move(result));
}

std::vector<Land> Region::Holes() const {
    std::vector<Land> holes;
    // Each begins with the hole's own outline, followed by the pieces of the region in it: the
    // order that OfLand reads.
    for (const Paths& hole : inside_->SplitAtHoles().Holes)
        std::ranges::transform(hole, std::back_inserter(holes.emplace_back()), ToRing);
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
        // Skipping a hole here fills it, as only outlines reach the result.
        if (right->x - left->x < Speck || IsSliver(path)) continue;
        const float middle = (left->x + right->x) / 2;
        const auto [low, high] = Bounds();
        // The cut runs through the middle of the hole and opens it: one from x = 10 to 14 becomes
        // a bay in each half, cut at 12. Both halves are searched again for more holes, and
        // replace the pieces found so far. The extra metre keeps the rectangles' other sides clear
        // of the region's edges.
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
