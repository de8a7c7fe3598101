#include "engine/render/DebugDraw.h"

namespace engine::DebugDraw {
namespace {

struct KeptLine {
    Vec3 From, To;
    Color Tint;
    float Left;  // seconds
};

std::vector<KeptLine>& Lines() {
    static std::vector<KeptLine> lines;
    return lines;
}

}  // namespace

void Keep(const Vec3& from, const Vec3& to, const Color& color, float seconds) {
    Lines().push_back({from, to, color, seconds});
}

void Advance(float seconds) {
    std::erase_if(Lines(), [seconds](KeptLine& line) { return (line.Left -= seconds) <= 0; });
}

Viewer::Viewer() {
    ++viewers;
}

Viewer::~Viewer() {
    if (--viewers == 0) Lines().clear();
}

void Viewer::AddTo(DrawList& list) const {
    for (const KeptLine& line : Lines()) list.Line(line.From, line.To, line.Tint);
}

}  // namespace engine::DebugDraw
