#pragma once

#include "engine/render/Texture.h"
#include "engine/render/text/Fonts.h"

#include <memory>
#include <unordered_map>

namespace engine {

// One texture with every glyph that was drawn lately, each at the very size that it is shown at. Shared by all peers;
// main thread only.
class GlyphAtlas {
public:
    static constexpr int Side = 2048;
    static constexpr int Shifts = 3;                             // places of a glyph within one pixel
    static constexpr float SizeStep = 0.25f, LargestSize = 256;  // pixels per em

    struct Entry {
        Vec2 LowerLeft{0, 0}, Size{0, 0};  // pixels from the pen; no size for a blank
        Vec2 InAtlas{0, 0};                // of the upper left corner
    };

    static GlyphAtlas& Shared();
    ~GlyphAtlas();

    // The size is a multiple of SizeStep up to LargestSize. A full atlas starts over, which voids all earlier entries.
    Entry Find(const GlyphForm& form, float pixelsPerEm, int shift);
    uint32_t Restarts() const { return restarts_; }
    const Texture& Pixels() const { return pixels_; }

private:
    GlyphAtlas();
    void StartOver();
    Entry Add(const GlyphImage& image);

    struct Packer;
    std::unique_ptr<Packer> packer_;
    Texture pixels_;
    std::unordered_map<uint64_t, Entry> entries_;
    uint32_t restarts_ = 0;
};

}  // namespace engine
