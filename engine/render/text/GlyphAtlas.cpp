/*
 * Keeps rasterized glyphs in one square texture and hands out where each lies. Find looks a glyph
 * up by form, size and shift; a new one is rasterized, given a free rectangle by the packer and
 * written to the texture. When no room is left, everything is dropped and the restart counted, so
 * that holders of old entries can tell.
 */
#include "engine/render/text/GlyphAtlas.h"

#define STB_RECT_PACK_IMPLEMENTATION
#define STBRP_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_rect_pack.h>
#pragma GCC diagnostic pop

namespace engine {

namespace {

constexpr int Margin = 1;  // of empty pixels, so that a stretched glyph takes nothing from its neighbours

uint64_t KeyOf(const GlyphForm& form, float pixelsPerEm, int shift) {
    // From the lowest bit: one for the rim, three for the shift, four for the typeface, 32 for the
    // index, then the size in steps. A size of 14.5 is 58 steps; one between two steps would share
    // a key with the step below.
    const auto steps = static_cast<uint64_t>(pixelsPerEm / GlyphAtlas::SizeStep);
    return steps << 40 | static_cast<uint64_t>(form.Index) << 8 | static_cast<uint64_t>(form.Face) << 4 |
           static_cast<uint64_t>(shift) << 1 | form.IsRim;
}

}  // namespace

// Context points into Nodes and into itself, so a Packer must not be moved or copied once it is
// set up.
struct GlyphAtlas::Packer {
    stbrp_context Context;
    stbrp_node Nodes[Side];

    std::optional<Int2> Place(Int2 size) {
        stbrp_rect place{.w = size.x + 2 * Margin, .h = size.y + 2 * Margin};
        if (!stbrp_pack_rects(&Context, &place, 1)) return std::nullopt;
        return Int2(place.x, place.y) + Margin;
    }
};

GlyphAtlas::GlyphAtlas() : packer_(std::make_unique<Packer>()) { StartOver(); }
GlyphAtlas::~GlyphAtlas() = default;

GlyphAtlas& GlyphAtlas::Shared() {
    static GlyphAtlas atlas;
    return atlas;
}

void GlyphAtlas::StartOver() {
    stbrp_init_target(&packer_->Context, Side, Side, packer_->Nodes, Side);
    pixels_.Reset({Side, Side}, PixelFormat::Alpha);
    entries_.clear();
}

GlyphAtlas::Entry GlyphAtlas::Find(const GlyphForm& form, float pixelsPerEm, int shift) {
    const uint64_t key = KeyOf(form, pixelsPerEm, shift);
    if (const auto known = entries_.find(key); known != entries_.end()) return known->second;
    const Entry entry = Add(RasterizeGlyph(form, pixelsPerEm, static_cast<float>(shift) / Shifts));
    // Stored only after Add, which may clear all entries when it starts over. Blanks are stored
    // too, so a space is rasterized just once.
    return entries_[key] = entry;
}

GlyphAtlas::Entry GlyphAtlas::Add(const GlyphImage& image) {
    if (image.Coverage.empty()) return {};
    std::optional<Int2> corner = packer_->Place(image.Size);
    if (!corner) {
        StartOver();
        ++restarts_;
        corner = packer_->Place(image.Size);
    }
    // Even an empty atlas has no room for it, so it is treated as a blank.
    if (!corner) return {};
    pixels_.Write(*corner, image.Size, image.Coverage);
    // Bitmaps are placed by their top, quads by their bottom: a top at 10 with 12 rows puts the
    // bottom at -2.
    return {.LowerLeft = Vec2(image.UpperLeft.x, image.UpperLeft.y - image.Size.y),
            .Size = Vec2(image.Size),
            .InAtlas = Vec2(*corner)};
}

}  // namespace engine
