#pragma once

#include "engine/render/Text.h"
#include "engine/render/Texture.h"

#include <span>
#include <vector>

namespace engine {

// Takes the points of something flat to pixels of the screen, which count from the lower left.
struct FlatPlace {
    Vec2 Origin{0, 0}, X{1, 0}, Y{0, 1};

    Vec2 operator()(Vec2 point) const { return Origin + X * point.x + Y * point.y; }
    // The place of what has its origin at that point, and is that many times as large.
    FlatPlace At(Vec2 point, float scale = 1) const { return {(*this)(point), X * scale, Y * scale}; }
    Vec2 Back(Vec2 pixel) const;  // not finite when the place has no area
    bool IsUpright() const { return X.y == 0 && Y.x == 0 && X.x > 0 && Y.y > 0; }
};

// Which part of a quad is drawn.
enum class FillWay : uint8_t {
    Rightwards,
    Upwards,
    Around,  // clockwise from the top
};
struct QuadFill {
    float Fraction = 1;
    FillWay Way = FillWay::Rightwards;
};

// What a quad is cut to, in pixels: a rectangle, and another with round corners. Both are left, bottom, right, top.
struct QuadClip {
    static constexpr float Far = 1e5f;
    Vec4 Bounds{-Far, -Far, Far, Far};
    Vec4 RoundBounds{-Far, -Far, Far, Far};
    float Radius = 0;
};

// A parallelogram on the screen, as the graphics card reads it.
struct Quad {
    enum class Source : uint8_t { Plain, Glyphs, Picture };

    FlatPlace Place;      // of the unit square
    Vec4 Uv{0, 1, 1, 0};  // at its lower left and upper right
    Color Tint;
    float Radius = 0;  // pixels, of its corners
    float Ring = 0;    // pixels; above 0 only a band along the border is drawn
    float Fraction = 1;
    FillWay Way = FillWay::Rightwards;
    Source From = Source::Plain;
    QuadClip Clip;
};

struct ShapeLook {
    Color Tint;
    float Radius = 0, Ring = 0;  // in the measure of the shape's size
    QuadFill Fill;
    const Texture* Picture = nullptr;
    Vec4 Uv{0, 1, 1, 0};
};

struct GlyphLook {
    Typeface Face = Typeface::Regular;
    Color Tint;
    bool IsRim = false;  // the glyphs grown on all sides: add this first, then the glyphs themselves
    // False for a text that changes its size all the time. It is stretched from a few sizes, and is not quite as sharp.
    bool IsSteady = true;
    QuadFill Fill;
};

// Shapes, pictures and text on the screen, as data; later ones cover earlier ones. All quads between two different
// pictures are one draw call.
class QuadList {
public:
    struct Run {
        Ref<const Texture> Picture;
        uint32_t First = 0, Count = 0;
    };

    void Clear();
    void SetClip(const QuadClip& clip) { clip_ = clip; }  // for what follows

    // From the place's origin to `size`. The edges of an upright shape lie on whole pixels.
    void AddShape(const FlatPlace& place, Vec2 size, const ShapeLook& look);
    // The place measures in ems, from the start of the line's base line.
    void AddGlyphs(const FlatPlace& place, std::span<const Glyph> glyphs, const GlyphLook& look);
    void Append(const QuadList& other);

    std::span<const Quad> Quads() const { return quads_; }
    std::span<const Run> Runs() const { return runs_; }
    uint64_t Version() const;  // no two lists with different quads have the same
    // The texture that glyphs are cut from; null while the list has none.
    const Texture* Glyphs() const;
    // The glyphs' texture was full and started over since the first was added: fill the list again.
    bool IsStale() const;

private:
    void AddFrame(const Quad& quad);
    void AddPanel(const Quad& quad);
    void AddToRuns(const Texture* picture, size_t count);

    std::vector<Quad> quads_;
    std::vector<Run> runs_;
    QuadClip clip_;
    std::optional<uint32_t> atlasRestarts_;  // when the first glyph came
    mutable uint64_t version_ = 0;           // 0 until it is asked for
};

}  // namespace engine
