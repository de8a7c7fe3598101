/*
 * Collects shapes and glyphs as quads in drawing order, grouped into runs that need at most one
 * picture each. AddShape snaps upright shapes to whole pixels and splits large frames and panels
 * into cheaper quads; AddGlyphs fetches each glyph from the shared atlas. The list remembers the
 * atlas's restart count from before its first glyph, and once that has changed IsStale tells that
 * its texture coordinates no longer hold. Every added quad also voids the version number, which
 * Version draws anew when asked.
 */
#include "engine/render/QuadList.h"

#include "engine/render/text/GlyphAtlas.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

namespace engine {

namespace {

constexpr float SmallestText = 2;         // pixels per em; below, letters are only noise
constexpr float LargestShiftedText = 32;  // larger glyphs stand on whole pixels, and nobody notices
constexpr float LeastPanel = 20000;       // pixels; for smaller ones further quads aren't worth it

Vec2 Snapped(Vec2 pixel) { return glm::floor(pixel + 0.5f); }

// The size that a glyph is rasterized at.
float SizeInAtlas(float pixelsPerEm, bool isSharp) {
    constexpr float StepsPerDoubling = 4;
    // Text that is not sharp gets four sizes per doubling, rounded up, so that text that grows
    // smoothly does not fill the atlas with a new size each frame: 20 becomes 22.63, then 22.75 as
    // the nearest step. GlyphAtlas::Find relies on that last rounding.
    const float size =
        isSharp ? pixelsPerEm : std::exp2(std::ceil(std::log2(pixelsPerEm) * StepsPerDoubling) / StepsPerDoubling);
    return std::min(std::round(size / GlyphAtlas::SizeStep) * GlyphAtlas::SizeStep, GlyphAtlas::LargestSize);
}

}  // namespace

Vec2 FlatPlace::Back(Vec2 pixel) const {
    const Vec2 way = pixel - Origin;
    // Solves pixel = Origin + x * X + y * Y. With X = (2, 0), Y = (0, 4) and the origin at zero,
    // the pixel (1, 2) gives (4, 4) / 8, the middle. X and Y must not be parallel, or the divisor
    // is zero.
    return Vec2(way.x * Y.y - way.y * Y.x, way.y * X.x - way.x * X.y) / (X.x * Y.y - X.y * Y.x);
}

void QuadList::Clear() {
    quads_.clear();
    runs_.clear();
    clip_ = {};
    atlasRestarts_.reset();
    version_ = 0;
}

void QuadList::AddShape(const FlatPlace& place, Vec2 size, const ShapeLook& look) {
    FlatPlace square{place.Origin, place.X * size.x, place.Y * size.y};
    const float area = std::abs(square.X.x * square.Y.y - square.X.y * square.Y.x);
    const bool shows = area > 0 && look.Tint.A > 0 && look.Fill.Fraction > 0;
    // The sum is infinite or NaN as soon as one of its parts is, so one test covers them all.
    if (!shows || !std::isfinite(area + place.Origin.x + place.Origin.y)) return;
    if (square.IsUpright()) {
        // Both corners are snapped, not the size, so shapes that share an edge still meet without
        // a gap: 10.4 to 20.6 becomes 10 to 21. A very thin shape keeps at least one pixel.
        const Vec2 low = Snapped(square.Origin), extent = glm::max(Snapped(square({1, 1})) - low, 1.0f);
        square = {low, {extent.x, 0}, {0, extent.y}};
    }
    // Radius and ring are single numbers, so under an uneven scale the shorter axis decides.
    const float scale = std::min(glm::length(place.X), glm::length(place.Y));
    const Quad quad{.Place = square,
                    .Uv = look.Uv,
                    .Tint = look.Tint,
                    .Radius = look.Radius * scale,
                    .Ring = look.Ring > 0 ? std::max(std::round(look.Ring * scale), 1.0f) : 0,
                    .Fraction = look.Fill.Fraction,
                    .Way = look.Fill.Way,
                    .From = look.Picture ? Quad::Source::Picture : Quad::Source::Plain,
                    .Clip = clip_};
    // The two shortcuts below read only X.x and Y.y and cut the shape apart, so they take just
    // upright, completely filled shapes without a picture.
    const bool isBox = quad.Fraction >= 1 && !look.Picture && square.IsUpright();
    const float shortest = std::min(square.X.x, square.Y.y), pixels = square.X.x * square.Y.y;
    // The ring must leave something open in the middle, or the sides would overlap.
    if (isBox && quad.Ring > 0 && quad.Radius == 0 && 2 * quad.Ring < shortest) return AddFrame(quad);
    if (isBox && quad.Ring == 0 && quad.Radius > 0 && 4 * quad.Radius < shortest && pixels > LeastPanel) return AddPanel(quad);
    quads_.push_back(quad);
    AddToRuns(look.Picture, 1);
}

// Its four sides, so that nothing is worked out for the pixels inside: it may go around the whole screen.
void QuadList::AddFrame(const Quad& quad) {
    const Vec2 low = quad.Place.Origin, size(quad.Place.X.x, quad.Place.Y.y);
    const float width = quad.Ring;
    const auto add = [&](Vec2 from, Vec2 extent) {
        Quad& side = quads_.emplace_back(quad);
        side.Place = {low + from, {extent.x, 0}, {0, extent.y}};
        side.Ring = 0;
    };
    // The lower and upper sides take the corners and the other two fit between, so no pixel is
    // tinted twice. A frame of 100 by 50 with a ring of 2 gives two quads of 100 by 2 and two of 2
    // by 46.
    add({0, 0}, {size.x, width});
    add({0, size.y - width}, {size.x, width});
    add({0, width}, {width, size.y - 2 * width});
    add({size.x - width, width}, {width, size.y - 2 * width});
    AddToRuns(nullptr, 4);
}

// Only its lower and upper ends have round corners: what lies between is filled much faster.
void QuadList::AddPanel(const Quad& quad) {
    const Vec2 low = quad.Place.Origin, size(quad.Place.X.x, quad.Place.Y.y);
    const float end = std::ceil(quad.Radius);
    const auto add = [&](float from, float to) -> Quad& {
        Quad& part = quads_.emplace_back(quad);
        // Only the clip is cut, within the one already set. Place stays that of the whole panel,
        // so the corners keep their shape.
        part.Clip.Bounds.y = std::max(part.Clip.Bounds.y, low.y + from);
        part.Clip.Bounds.w = std::min(part.Clip.Bounds.w, low.y + to);
        return part;
    };
    add(0, end);
    add(size.y - end, size.y);
    // With a radius of 12 and a height of 300 this is the part from 12 to 288. The reference is
    // used at once, as the next add may move the quads.
    add(end, size.y - end).Radius = 0;
    AddToRuns(nullptr, 3);
}

void QuadList::AddGlyphs(const FlatPlace& place, std::span<const Glyph> glyphs, const GlyphLook& look) {
    const float pixelsPerEm = glm::length(place.Y);
    const bool shows = !glyphs.empty() && pixelsPerEm >= SmallestText && look.Tint.A > 0;
    if (!shows || !std::isfinite(pixelsPerEm + place.X.x + place.Origin.x + place.Origin.y)) return;
    GlyphAtlas& atlas = GlyphAtlas::Shared();
    // Taken before the first Find: should the atlas start over in the middle of this text, the
    // quads already added are void and the list must count as stale.
    if (!atlasRestarts_) atlasRestarts_ = atlas.Restarts();

    // A sharp glyph is copied pixel for pixel. It stands on a whole pixel, and is rasterized for its place between two.
    const bool isSharp = look.IsSteady && place.IsUpright() && place.X.x == place.Y.y && pixelsPerEm <= GlyphAtlas::LargestSize;
    const float size = SizeInAtlas(pixelsPerEm, isSharp);
    // With three shifts a glyph may stand at thirds of a pixel, at the price of up to three images
    // in the atlas.
    const float shifts = isSharp && size <= LargestShiftedText ? GlyphAtlas::Shifts : 1;
    const FlatPlace line = isSharp ? FlatPlace{Snapped(place.Origin), place.X, place.Y} : place;
    const size_t before = quads_.size();
    for (const Glyph& glyph : glyphs) {
        // Pen and offset are in ems; the scale of 1 / size lets the entry's atlas pixels be used
        // as lengths from here on.
        FlatPlace pen = line.At(Vec2(glyph.Pen, 0) + glyph.Offset, 1 / size);
        int shift = 0;
        if (isSharp) {
            // With three shifts, x = 10.4 is 31.2 thirds, rounded to 31: pixel 10 and shift 1. An
            // x of 10.9 rounds to 33, which is pixel 11 and shift 0. The clamp keeps a rounding
            // error from leaving the valid shifts.
            const Vec2 steps = Snapped(pen.Origin * Vec2(shifts, 1));
            pen = {.Origin = {std::floor(steps.x / shifts), steps.y}};
            shift = static_cast<int>(std::clamp(steps.x - pen.Origin.x * shifts, 0.0f, shifts - 1));
        }
        const GlyphAtlas::Entry entry = atlas.Find({look.Face, glyph.Index, look.IsRim}, size, shift);
        if (entry.Size.x == 0) continue;
        const Vec2 from = entry.InAtlas, to = from + entry.Size;
        quads_.push_back({.Place = {pen(entry.LowerLeft), pen.X * entry.Size.x, pen.Y * entry.Size.y},
                          .Uv = Vec4(from.x, to.y, to.x, from.y) / static_cast<float>(GlyphAtlas::Side),
                          .Tint = look.Tint,
                          .Fraction = look.Fill.Fraction,
                          .Way = look.Fill.Way,
                          .From = Quad::Source::Glyphs,
                          .Clip = clip_});
    }
    AddToRuns(nullptr, quads_.size() - before);
}

void QuadList::Append(const QuadList& other) {
    quads_.insert(quads_.end(), other.quads_.begin(), other.quads_.end());
    for (const Run& run : other.runs_) AddToRuns(run.Picture.Get(), run.Count);
    // The older count wins, so the joined list is stale as soon as either of its sources is.
    if (other.atlasRestarts_) atlasRestarts_ = std::min(*other.atlasRestarts_, atlasRestarts_.value_or(UINT32_MAX));
}

void QuadList::AddToRuns(const Texture* picture, size_t count) {
    if (count == 0) return;
    version_ = 0;
    if (runs_.empty()) runs_.emplace_back();
    // Quads without a picture fit into any run. Plain, picture A, plain, picture B gives one run
    // of three quads and one of a single quad, which keeps the drawing order.
    if (const Run& last = runs_.back(); picture && last.Picture && last.Picture != picture) {
        runs_.push_back({.First = last.First + last.Count});
    }
    if (picture) runs_.back().Picture = picture;
    runs_.back().Count += static_cast<uint32_t>(count);
}

uint64_t QuadList::Version() const {
    // One counter serves all lists, so two lists filled separately never share a number. It starts
    // at 1, since 0 marks a list that changed after it was last asked.
    static uint64_t last = 0;
    if (version_ == 0) version_ = ++last;
    return version_;
}

// Null as long as no text has needed the atlas.
const Texture* QuadList::Glyphs() const { return atlasRestarts_ ? &GlyphAtlas::Shared().Pixels() : nullptr; }

bool QuadList::IsStale() const { return atlasRestarts_ && *atlasRestarts_ != GlyphAtlas::Shared().Restarts(); }

}  // namespace engine
