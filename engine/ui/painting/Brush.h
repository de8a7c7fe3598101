#pragma once

#include "engine/ui/Elements.h"

namespace engine::ui {

// Paints into the box of one element, which reaches from the place's origin to `Size`.
struct Brush {
    QuadList& Quads;
    FlatPlace Place;
    Vec2 Size;
    float Opacity = 1;
    bool IsSteady = true;

    void Paint(const ImageLook& image) const;
    // Lines outside of the pixel rows from `bottom` to `top` are left out.
    void Paint(const LabelLook& label, const TextBlock& lines, std::span<const ColorChange> colors, float bottom,
               float top) const;

private:
    void PaintTexture(const ImageLook& image, const Texture& texture) const;
    void PaintIcon(const ImageLook& image) const;
};

float StartOfLine(const LabelLook& label, const TextLine& line, float width);  // units from the box's left

}  // namespace engine::ui
