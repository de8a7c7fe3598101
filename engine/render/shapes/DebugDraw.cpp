#include "engine/render/DebugDraw.h"

namespace engine::DebugDraw {

static PerPeer<std::vector<KeptLine>> kept;

void Keep(const Vec3& from, const Vec3& to, const Color& color, float seconds) { kept->push_back({from, to, color, seconds}); }

void Advance(float seconds) {
    std::erase_if(*kept, [seconds](KeptLine& line) { return (line.Left -= seconds) <= 0; });
}

Viewer::Viewer() { ++*viewers; }

Viewer::~Viewer() {
    if (--*viewers == 0) kept->clear();
}

const std::vector<KeptLine>& Viewer::Lines() const { return *kept; }

void Viewer::AddTo(DrawList& list) const {
    for (const KeptLine& line : *kept) list.Line(line.From, line.To, line.Tint);
}

}  // namespace engine::DebugDraw
