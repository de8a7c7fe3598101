/*
 * Keeps coloured lines for a number of seconds, so that a debug layer or a Viewer can show them
 * later. Keep adds a line, Advance ages the lines and drops those whose time is up, and both ways
 * of showing them copy what is left into a DrawList.
 */
#include "engine/render/DebugDraw.h"

#include "engine/render/DebugLayers.h"

namespace engine::DebugDraw {

static PerPeer<std::vector<KeptLine>> kept;
static PerPeer<int> viewers;

static void AddLines(DrawList& list) {
    for (const KeptLine& line : *kept) list.Line(line.From, line.To, line.Tint);
}

static void DrawDebugLines(LayerCanvas& canvas, World&, const Camera&) { AddLines(canvas.Shapes); }
DEBUG_LAYER("debug", "The lines that code draws with DebugDraw", DrawDebugLines);

bool IsSeen() {
    // All layers are registered before main, so the reference stays good.
    static const DebugLayer& layer = *std::ranges::find(DebugLayers(), "debug", &DebugLayer::Name);
    return layer.IsOn || *viewers > 0;
}

void Keep(const Vec3& from, const Vec3& to, const Color& color, float seconds) { kept->push_back({from, to, color, seconds}); }

void Advance(float seconds) {
    // A line kept for 0 seconds goes at the next Advance.
    std::erase_if(*kept, [seconds](KeptLine& line) { return (line.Left -= seconds) <= 0; });
}

Viewer::Viewer() { ++*viewers; }

Viewer::~Viewer() {
    // The last viewer takes the lines with it.
    if (--*viewers == 0) kept->clear();
}

const std::vector<KeptLine>& Viewer::Lines() const { return *kept; }

void Viewer::AddTo(DrawList& list) const { AddLines(list); }

}  // namespace engine::DebugDraw
