/*
 * Turns the stretches of road that lie above other ground into triangles for a deck, its underside
 * and the parapets along its sides. Edges are handled as shares from 0 to 1: SpanWithin finds the
 * share inside a triangle, OpenSpans takes away what neighbouring roads cover, and LinesOnto lifts
 * the rest onto the facets, where AddParapets builds walls. AddDeck and AddParapets append to
 * their lists and don't depend on each other.
 */
#include "city/run/Bridges.h"

#include "city/ground/Region.h"
#include "city/run/RoadSurface.h"
#include "engine/render/Triangulate.h"

namespace city {

namespace {

// Shares of an edge.
struct Span {
    float From = 0, To = 1;
};

// Clips the edge against the three sides in turn, seen from above. The inside must lie to the left
// of each side; with the corners in the other order, an edge inside would count as outside.
std::optional<Span> SpanWithin(const Edge& edge, const FlatTriangle& triangle) {
    Span within;
    for (size_t i = 0; i < 3; ++i) {
        const Vec2 corner = triangle[i], inward = LeftOf(triangle[(i + 1) % 3] - corner);
        const float from = Dot(inward, edge.From - corner), to = Dot(inward, edge.To - corner);
        if (from < 0 && to < 0) return std::nullopt;
        // One value is negative and the other isn't, so the divisor can't be 0. From -1 to 3 the
        // edge enters at -1 / -4 = 0.25; from 3 to -1 it leaves at 3 / 4 = 0.75.
        if (from < 0) within.From = std::max(within.From, from / (from - to));
        if (to < 0) within.To = std::min(within.To, from / (from - to));
    }
    return within.From < within.To ? std::optional(within) : std::nullopt;
}

// Cuts the covered share out of each open one: 0 to 1 less 0.3 to 0.6 leaves 0 to 0.3 and 0.6 to
// 1.
void Remove(const Span& covered, std::vector<Span>& open) {
    std::vector<Span> rest;
    for (const Span& span : open) {
        if (span.From < covered.From) rest.push_back({span.From, std::min(span.To, covered.From)});
        if (span.To > covered.To) rest.push_back({std::max(span.From, covered.To), span.To});
    }
    open = std::move(rest);
}

// The parts of a road's edge that no other road lies beside.
std::vector<Span> OpenSpans(const Edge& edge, const RoadTriangle& road, std::span<const RoadTriangle> roads) {
    constexpr float Shortest = 0.1f;  // metres
    std::vector<Span> open{{}};
    for (const RoadTriangle& other : roads) {
        if (&other == &road) continue;
        const std::optional<Span> covered = SpanWithin(edge, other.Corners);
        if (!covered) continue;
        // Heights are compared at the middle of the covered stretch. A road that passes over or
        // under by more than the clearance is no neighbour, so the edge stays open there.
        const Vec2 middle = edge.At(edge.Length() * (covered->From + covered->To) / 2);
        const float step = RoadHeightNear(other.Points, middle) - RoadHeightNear(road.Points, middle);
        if (std::abs(step) > RoadSurface::Clearance) continue;
        Remove(*covered, open);
        if (open.empty()) return open;
    }
    std::erase_if(open, [&](const Span& span) { return (span.To - span.From) * edge.Length() < Shortest; });
    return open;
}

using Line = std::vector<Vec3>;

// The edge in pieces that lie on the facets, as few as follow them.
std::vector<Line> LinesOnto(std::span<const Facet> facets, const Edge& edge, std::span<const Span> open) {
    constexpr float Gap = 0.01f, Tolerance = 0.04f;  // metres
    std::vector<std::pair<Vec3, Vec3>> sides;
    for (const Facet& facet : facets) {
        const auto within = SpanWithin(edge, {FromAbove(facet[0]), FromAbove(facet[1]), FromAbove(facet[2])});
        for (const Span& span : open) {
            // Without a match the range is 1 to 0, which is empty and skipped below.
            const float from = within ? std::max(within->From, span.From) : 1, to = within ? std::min(within->To, span.To) : 0;
            const float length = edge.Length();
            if (from < to) sides.emplace_back(RaisedTo(facet, edge.At(from * length)), RaisedTo(facet, edge.At(to * length)));
        }
    }
    const Vec3 along = AtHeight(edge.Direction());
    // The joining below compares each side with the last line alone, so the sides must come in
    // their order along the edge.
    std::ranges::sort(sides, {}, [&](const auto& side) { return Dot(side.first, along); });
    std::vector<Line> lines;
    for (const auto& [from, to] : sides) {
        if (lines.empty() || Dot(from - lines.back().back(), along) > Gap) {
            lines.push_back({from, to});
            continue;
        }
        Line& line = lines.back();
        const Vec3 before = line[line.size() - 2], last = line.back();
        const float length = Dot(last - before, along), next = Dot(to - last, along);
        if (next <= 0) continue;
        // The height the line would reach if its last stretch went on. After a rise of 1 m over 2
        // m, another 2 m gives 2 m: a side that ends at 2.03 m lengthens the stretch, one at 2.1 m
        // adds a point.
        const float straightOn = last.y + (length > 0 ? (last.y - before.y) / length * next : 0);
        if (std::abs(straightOn - to.y) < Tolerance) line.back() = to;
        else line.push_back(to);
    }
    return lines;
}

}  // namespace

// Distances are measured from above, so heights don't sway the choice. There must be at least one
// point; a single one gives its own height.
float RoadHeightNear(std::span<const Vec3> points, Vec2 place) {
    Vec3 nearest = points.front();
    for (size_t i = 1; i < points.size(); ++i) {
        const Vec3 other = RoadSurface::Piece{points[i - 1], points[i]}.NearestTo(place);
        if (LengthOf(FromAbove(other) - place) < LengthOf(FromAbove(nearest) - place)) nearest = other;
    }
    return nearest.y;
}

void Bridges::AddDeck(const Facet& facet, std::span<const Ring> parts) {
    for (const Ring& piece : Region::Of(parts).Pieces()) {
        const std::vector<uint32_t> corners = Triangulate(piece);
        for (size_t i = 0; i < corners.size(); i += 3) {
            const auto at = [&](size_t corner) { return RaisedTo(facet, piece[corners[i + corner]]); };
            // The deck takes the corners in turned order to face up; the underside keeps their
            // order and faces down.
            Decks.push_back({at(0), at(2), at(1)});
            Undersides.push_back({at(0) - Up * Thickness, at(1) - Up * Thickness, at(2) - Up * Thickness});
        }
    }
}

void Bridges::AddParapets(std::span<const RoadTriangle> roads) {
    constexpr float Height = 0.9f, Width = 0.2f, Beside = 0.01f;  // metres
    const auto addQuad = [&](const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
        Parapets.push_back({a, b, c});
        Parapets.push_back({a, c, d});
    };
    for (const RoadTriangle& road : roads) {
        for (size_t i = 0; i < 3 && !road.Above.empty(); ++i) {
            const Edge edge{road.Corners[i], road.Corners[(i + 1) % 3]};
            const Vec2 inward = LeftOf(edge.Direction());
            const auto shifted = [&](float metres) { return Edge{edge.From + inward * metres, edge.To + inward * metres}; };
            // The edge is tested 1 cm outside the triangle, where a neighbour would lie, and laid
            // 1 cm inside, where the road's own facets are. Both are equally long, so shares found
            // on one fit the other.
            const std::vector<Span> open = OpenSpans(shifted(-Beside), road, roads);
            if (open.empty()) continue;
            const Vec3 top = Up * Height, bottom = -Up * Thickness, inner = AtHeight(inward * Width);
            for (const Line& line : LinesOnto(road.Above, shifted(Beside), open)) {
                for (size_t at = 1; at < line.size(); ++at) {
                    const Vec3 from = line[at - 1], to = line[at];
                    // The outer face reaches from 0.5 m below the road to 0.9 m above it, and so
                    // covers the side of the deck too. The inner face starts at the road.
                    addQuad(from + bottom, from + top, to + top, to + bottom);
                    addQuad(from + top, from + inner + top, to + inner + top, to + top);
                    addQuad(to + inner, to + inner + top, from + inner + top, from + inner);
                }
                addQuad(line.front() + inner, line.front() + inner + top, line.front() + top, line.front());
                addQuad(line.back(), line.back() + top, line.back() + inner + top, line.back() + inner);
            }
        }
    }
}

}  // namespace city
