#include "engine/ui/Theme.h"
#include "engine/ui/layout/Sheets.h"
#include "engine/ui/painting/Brush.h"

namespace engine::ui {

namespace {

Color Over(const Color& below, const Color& above) {
    const float opacity = above.A + below.A * (1 - above.A);
    if (opacity <= 0) return below;
    const float part = above.A / opacity;
    return {Lerp(below.R, above.R, part), Lerp(below.G, above.G, part), Lerp(below.B, above.B, part), opacity};
}

void PaintFace(const Brush& brush, ImageLook face, Mood mood) {
    const Theme& theme = Theme::Current();
    if (HasAny(mood, Mood::Pressed)) face.color = Over(face.color, theme.pressed);
    else if (HasAny(mood, Mood::Hovered)) face.color = Over(face.color, theme.hovered);
    brush.Paint(face);
    if (HasAny(mood, Mood::Focused)) brush.Paint(ImageLook{.color = theme.text, .corner = face.corner, .ring = theme.stroke});
}

void PaintScrollBar(const Node& view, QuadList& quads) {
    const Theme& theme = Theme::Current();
    const Area thumb = ScrollBarOf(view).Thumb;
    quads.SetClip(view.Clip);
    quads.AddShape(view.Place.At(thumb.Low), thumb.Size(), {WithOpacity(theme.note, view.Opacity / 2), theme.corner});
}

}  // namespace

void Paint(std::span<const Node> nodes, QuadList& quads) {
    const Area screen = WholeScreen();
    for (const Node& node : nodes) {
        if (node.Scrolls) PaintScrollBar(node, quads);
        const Area seen = node.ClipArea().Within(screen);
        if (!(node.Picture || node.Words) || node.Opacity <= 0 || node.Bounds.Grown(1).Within(seen).IsEmpty()) continue;
        quads.SetClip(node.Clip);
        const Brush brush{quads, node.Place, node.Size, node.Opacity, node.IsSteady};
        if (const Image* image = node.Picture) {
            if (image->isFace && node.Shows != Mood::None) PaintFace(brush, *image, node.Shows);
            else brush.Paint(*image);
        }
        if (const Label* label = node.Words) {
            brush.Paint(*label, label->Lines(node.Size.x), label->Colors(), seen.Low.y, seen.High.y);
        }
    }
}

}  // namespace engine::ui
