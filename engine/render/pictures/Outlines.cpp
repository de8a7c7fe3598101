/*
 * Turns the shapes of a draw list into closed polygons in pixels. Add projects a shape with the
 * camera and lets the function for its kind append edges through AddArea. Finish then gathers all
 * edges since the last outline into a new one with a colour and bounds, so whatever is added
 * between two calls of it is filled together. The vectors for corners, points and sides are
 * scratch space that the next shape overwrites.
 */
#include "engine/render/pictures/Outlines.h"

#include "engine/render/text/Fonts.h"

#include <glm/common.hpp>

namespace engine {
namespace {

// Pixels, for shapes of size 0
constexpr float ThinLine = 1.3f;
// This is a radius, while ThinLine is a full width.
constexpr float SmallDot = 2.5f;
constexpr float SmallText = 9;

constexpr float SmallestText = 4;  // pixels; below, letters are only noise

float Length(Vec2 v) { return std::sqrt(v.x * v.x + v.y * v.y); }
// A vector without length stays zero instead of dividing by zero; callers use that to recognize a
// missing direction.
Vec2 Unit(Vec2 v) {
    const float length = Length(v);
    return length > 0 ? v / length : Vec2(0, 0);
}
Vec2 LeftOf(Vec2 v) { return {-v.y, v.x}; }

// From each point of a line to the same side of it. Corners are mitred, unless they are very sharp.
void FindSides(std::span<const Vec2> points, float halfWidth, std::vector<Vec2>& sides) {
    // Needs at least one point, or the subtraction wraps around.
    const size_t last = points.size() - 1;
    // A line that returns to its first point gets a mitre there too, with the last stretch as the
    // way in.
    const bool closed = last > 1 && points[0] == points[last];
    const auto way = [&](size_t from) { return Unit(points[from + 1] - points[from]); };
    sides.clear();
    for (size_t i = 0; i <= last; ++i) {
        Vec2 in = i > 0 ? way(i - 1) : closed ? way(last - 1) : Vec2(0, 0);
        Vec2 out = i < last ? way(i) : closed ? way(0) : Vec2(0, 0);
        // At an open end, or next to a repeated point, the one known direction serves for both.
        if (in == Vec2(0, 0)) in = out;
        if (out == Vec2(0, 0)) out = in;
        const Vec2 both = in + out;
        const float square = both.x * both.x + both.y * both.y;
        // Scaling by 2 / square keeps the sides parallel at full width. Straight on, the square is
        // 4 and the offset 1; at a right angle it is 2 and the offset about 1.41 half widths. The
        // limit of 0.4 keeps it below 3.2. Sharper corners use the way in alone.
        sides.push_back(LeftOf(square > 0.4f ? both * (2 / square) : in) * halfWidth);
    }
}

}  // namespace

void Outlines::Add(const DrawList& list, const DrawShape& shape) {
    const std::span<const Vec3> points = list.Points(shape);
    switch (shape.Kind) {
        case ShapeKind::Line:
            AddLine(points, shape.Size);
            break;
        case ShapeKind::Arrow:
            AddArrow(points[0], points[1], shape.Size);
            break;
        case ShapeKind::Disc:
            AddDisc(points[0], shape.Size);
            break;
        case ShapeKind::Polygon:
            corners_.clear();
            for (const Vec3& point : points) corners_.push_back(camera_.PixelAt(point));
            AddArea(corners_);
            break;
        case ShapeKind::Text: {
            const float height = shape.Size > 0 ? shape.Size * camera_.PixelsPerMetre : SmallText;
            // No edges have been added yet, so leaving without Finish is fine.
            if (height < SmallestText) return;
            const TextBlock text = ShapedText(DecodeUtf8(list.Text(shape)), Typeface::SemiBold).Arrange();
            AddText(camera_.PixelAt(points[0]), text, height, /*isRim=*/true);
            // Finished on its own before the letters are added, so that the rim becomes a separate
            // outline with its own colour, ahead of them in the list.
            Finish({background_.R, background_.G, background_.B, 0.8f * shape.Tint.A});
            AddText(camera_.PixelAt(points[0]), text, height, /*isRim=*/false);
            break;
        }
    }
    Finish(shape.Tint);
}

void Outlines::Finish(const Color& color) {
    // The edges of finished outlines lie one after another without gaps, so the new ones start
    // where the last outline ends.
    const uint32_t first = outlines_.empty() ? 0 : outlines_.back().First + outlines_.back().Count;
    const auto count = static_cast<uint32_t>(edges_.size()) - first;
    if (count == 0) return;
    Outline outline{first, count, color, edges_[first].From, edges_[first].From};
    float sum = 0;
    for (uint32_t i = first; i < first + count; ++i) {
        const Vec2 point = edges_[i].From;  // each corner begins an edge
        outline.Low = glm::min(outline.Low, point);
        outline.High = glm::max(outline.High, point);
        sum += point.x + point.y;
    }
    // One coordinate that is infinite or not a number spoils the whole sum, so a single test
    // covers all corners.
    if (std::isfinite(sum)) {
        outlines_.push_back(outline);
    } else {
        // The edges have to go as well, or the next call would count them as part of its own
        // outline.
        edges_.resize(first);
    }
}

void Outlines::AddArea(std::span<const Vec2> corners) {
    // Starting from the last corner closes the ring. There has to be at least one corner.
    Vec2 before = corners.back();
    for (const Vec2 corner : corners) {
        edges_.push_back({before, corner});
        before = corner;
    }
}

void Outlines::AddStroke(std::span<const Vec2> points, std::span<const Vec2> sides) {
    const size_t count = points.size();
    corners_.resize(count * 2);
    for (size_t i = 0; i < count; ++i) {
        corners_[i] = points[i] + sides[i];
        // The second side is stored backwards, so the ring runs out along one side and returns
        // along the other. With three points, corners 0, 1, 2 face 5, 4, 3.
        corners_[count * 2 - 1 - i] = points[i] - sides[i];
    }
    AddArea(corners_);
}

// Pixels from the middle of a line to one side. A line lies flat on the ground, unless it goes straight up.
Vec2 Outlines::SideOf(const Vec3& from, const Vec3& to, float width) const {
    const Vec2 way(to.x - from.x, to.z - from.z);
    if (width > 0 && way != Vec2(0, 0)) {
        // The width is laid out on the ground first and then projected, so the line looks narrower
        // or wider depending on its direction.
        const Vec2 side = LeftOf(Unit(way)) * (width / 2);
        return camera_.PixelsAlong({side.x, 0, side.y});
    }
    const float pixels = width > 0 ? width * camera_.PixelsPerMetre : ThinLine;
    // Here the offset is at right angles to the line on the screen.
    return LeftOf(Unit(camera_.PixelsAlong(to - from))) * (pixels / 2);
}

void Outlines::AddLine(std::span<const Vec3> points, float width) {
    if (points.size() == 2) {
        const Vec2 from = camera_.PixelAt(points[0]), to = camera_.PixelAt(points[1]);
        const Vec2 side = SideOf(points[0], points[1], width);
        AddArea(std::array{from + side, to + side, to - side, from - side});
        return;
    }
    points_.clear();
    if (width > 0) {
        // `points_` holds ground positions for now, as the mitres have to be found there. Once the
        // sides are known, they and the points are both turned into pixels.
        for (const Vec3& point : points) points_.emplace_back(point.x, point.z);
        FindSides(points_, width / 2, sides_);
        for (Vec2& side : sides_) side = camera_.PixelsAlong({side.x, 0, side.y});
        for (size_t i = 0; i < points.size(); ++i) points_[i] = camera_.PixelAt(points[i]);
    } else {
        for (const Vec3& point : points) points_.push_back(camera_.PixelAt(point));
        FindSides(points_, ThinLine / 2, sides_);
    }
    AddStroke(points_, sides_);
}

void Outlines::AddArrow(const Vec3& from, const Vec3& to, float width) {
    const Vec2 side = SideOf(from, to, width);
    const Vec2 start = camera_.PixelAt(from), tip = camera_.PixelAt(to);
    const float length = Length(tip - start);
    // Seven half widths, at least 8 pixels, but no longer than the arrow. With a side of 2 pixels
    // the head is 14 long; an arrow of 10 pixels is all head, and its neck falls on the start.
    const float head = std::min(std::max(Length(side) * 7, 8.0f), length);
    const Vec2 neck = length > 0 ? tip - (tip - start) * (head / length) : start;
    const Vec2 wing = Unit(side) * (head * 0.45f);
    AddArea(std::array{start + side, neck + side, neck + wing, tip, neck - wing, neck - side, start - side});
}

void Outlines::AddDisc(const Vec3& center, float radius) {
    const Vec2 middle = camera_.PixelAt(center);
    const Vec2 right = radius > 0 ? camera_.PixelsAlong({radius, 0, 0}) : Vec2(SmallDot, 0);
    const Vec2 up = radius > 0 ? camera_.PixelsAlong({0, 0, radius}) : Vec2(0, SmallDot);
    // The number of corners grows with the root of the size, which is enough for a smooth border.
    // Two radii of 50 pixels give 4 * 10 = 40 corners.
    const int count = std::clamp(static_cast<int>(4 * std::sqrt(Length(right) + Length(up))), 8, 128);
    corners_.clear();
    for (int i = 0; i < count; ++i) {
        const float angle = 2 * Pi * static_cast<float>(i) / static_cast<float>(count);
        // The two projected radii span an ellipse, so a disc on the ground is foreshortened by the
        // camera.
        corners_.push_back(middle + right * std::cos(angle) + up * std::sin(angle));
    }
    AddArea(corners_);
}

void Outlines::AddText(Vec2 center, const TextBlock& text, float height, bool isRim) {
    // Whole pixels for the base line and the height of capitals keep letters crisp.
    const Vec2 em = Vec2(1, -1) * (std::round(height) / CapitalHeightOf(text.Face));
    for (size_t row = 0; row < text.Lines.size(); ++row) {
        const Vec2 start = glm::round(center + text.StartAroundMiddle(row) * em);
        for (const Glyph& glyph : text.GlyphsOf(text.Lines[row])) {
            const Vec2 pen = Vec2(glyph.Pen, 0) + glyph.Offset;
            for (const Contour& contour : ContoursOf({text.Face, glyph.Index, isRim})) {
                corners_.clear();
                for (const Vec2 point : contour) corners_.push_back(start + (pen + point) * em);
                // All contours of the text end up in one outline, where a contour that runs the
                // other way round cancels coverage and so leaves a hole.
                AddArea(corners_);
            }
        }
    }
}

}  // namespace engine
