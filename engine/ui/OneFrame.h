#pragma once

#include "engine/ui/Area.h"
#include "engine/ui/Elements.h"

// Labels and images that show in this frame only, in front of the canvases in the world and behind those on the screen.
// Places are pixels from the lower left; sizes of text and corners are canvas units. They take no pointer.
namespace engine::ui {

// The pivot says which point of the text lies there: 0 is its lower left, 1 its upper right.
void ShowLabel(Vec2 screenPoint, const LabelLook& look, Vec2 pivot = {0.5f, 0.5f});
void ShowImage(const Area& area, const ImageLook& look);
// Part of a circle's line, clockwise from the top. Its width is in canvas units.
struct ArcSpan {
    float Middle = 0, Degrees = 90;
};
void ShowArc(Vec2 center, float radius, ArcSpan span, float width, const Color& color);
const std::vector<std::string>& OneFrameTexts();  // of those labels
Vec2 MeasureLabel(const LabelLook& look);         // pixels

// What the debug layers have to say, in the upper left corner.
QuadList PaintNotes(std::span<const std::string> lines);

}  // namespace engine::ui
