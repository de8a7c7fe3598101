// Joins the quads of all canvases with what is shown for one frame.
#include "engine/base/FramePoints.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Theme.h"
#include "engine/ui/elements/ColorMarks.h"
#include "engine/ui/layout/Sheets.h"
#include "engine/ui/painting/Brush.h"

namespace engine::ui {

namespace {

struct Easel {
    std::vector<std::function<void(QuadList&)>> OneFrame;  // painted only when somebody looks
    std::vector<std::string> OneFrameTexts;
    QuadList OneFrameQuads;
    std::vector<uint64_t> Versions;  // of the lists that All was joined from
    QuadList All;
};
PerPeer<Easel> easel;

void ForgetLastFrame() {
    easel->OneFrame.clear();
    easel->OneFrameTexts.clear();
}
AT_FRAME_POINT(Begin, -100, ForgetLastFrame);

struct SetText {
    TextBlock Lines;
    std::vector<ColorChange> Colors;
};
SetText Set(const LabelLook& look) {
    MarkedText text = LettersOf(look);
    return {ShapedText(std::move(text.Letters), look.face, look.digits).Arrange(), std::move(text.Colors)};
}

FlatPlace UnitsFrom(Vec2 screenPoint) { return FlatPlace().At(screenPoint, ScreenScale()); }

void PaintLabel(QuadList& quads, const FlatPlace& place, const LabelLook& look, Vec2 pivot) {
    const SetText text = Set(look);
    const Vec2 size = text.Lines.Size * look.size;
    Brush{quads, place.At(-size * pivot), size}.Paint(look, text.Lines, text.Colors, 0, WholeScreen().High.y);
}

std::vector<const QuadList*> PaintAll(std::span<Canvas* const> canvases) {
    std::vector<const QuadList*> lists;
    for (const Canvas* canvas : canvases) lists.push_back(&canvas->GetSheet().Quads());
    if (easel->OneFrame.empty()) return lists;
    easel->OneFrameQuads.Clear();
    for (const auto& paint : easel->OneFrame) paint(easel->OneFrameQuads);
    lists.insert(lists.begin() + std::ranges::count(canvases, true, &Canvas::isInWorld), &easel->OneFrameQuads);
    return lists;
}

}  // namespace

void ShowLabel(Vec2 screenPoint, const LabelLook& look, Vec2 pivot) {
    easel->OneFrame.emplace_back([=](QuadList& quads) { PaintLabel(quads, UnitsFrom(screenPoint), look, pivot); });
    easel->OneFrameTexts.push_back(look.text);
}

const std::vector<std::string>& OneFrameTexts() { return easel->OneFrameTexts; }

void ShowImage(const Area& area, const ImageLook& look) {
    easel->OneFrame.emplace_back([=](QuadList& quads) {
        Brush{quads, UnitsFrom(area.Low), area.Size() / ScreenScale()}.Paint(look);
    });
}

void ShowArc(Vec2 center, float radius, ArcSpan span, float width, const Color& color) {
    const float scale = ScreenScale(), start = (span.Middle - span.Degrees / 2) * DegreesToRadians;
    const Vec2 up{std::sin(start), std::cos(start)}, size(2 * radius / scale);
    const FlatPlace turned{center, Vec2(up.y, -up.x) * scale, up * scale};
    const ImageLook look{
        .color = color, .corner = size.x / 2, .ring = width, .fill = span.Degrees / 360, .fillWay = FillWay::Around};
    easel->OneFrame.emplace_back([=](QuadList& quads) { Brush{quads, turned.At(-size / 2.0f), size}.Paint(look); });
}

Vec2 MeasureLabel(const LabelLook& look) { return Set(look).Lines.Size * look.size * ScreenScale(); }

QuadList PaintNotes(std::span<const std::string> lines) {
    const Theme& theme = Theme::Current();
    LabelLook look{.color = theme.text, .size = theme.noteSize, .face = Typeface::Mono};
    for (const std::string& line : lines) look.text += line + '\n';
    const Vec2 size = MeasureLabel(look) / ScreenScale() + 2 * theme.smallGap;
    const FlatPlace plate = UnitsFrom({0, WholeScreen().High.y}).At({theme.largeGap, -theme.largeGap - size.y});
    QuadList quads;
    quads.AddShape(plate, size, {theme.panel, theme.corner});
    PaintLabel(quads, plate.At(size / 2.0f), look, {0.5f, 0.5f});
    return quads;
}

const QuadList& Painted() {
    const std::vector<Canvas*> canvases = LaidOutCanvases();
    std::vector<const QuadList*> lists = PaintAll(canvases);
    if (std::ranges::any_of(lists, &QuadList::IsStale)) lists = PaintAll(canvases);

    if (std::ranges::equal(lists, easel->Versions, {}, &QuadList::Version)) return easel->All;
    easel->Versions.clear();
    easel->All.Clear();
    for (const QuadList* list : lists) {
        easel->Versions.push_back(list->Version());
        easel->All.Append(*list);
    }
    return easel->All;
}

}  // namespace engine::ui
