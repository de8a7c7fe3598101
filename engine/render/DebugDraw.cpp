/*
 * Keeps one list of lines for the whole process: Keep appends, Advance counts their time down, and
 * viewers read them.
 */
#include "engine/render/DebugDraw.h"

namespace engine::DebugDraw {

// Kept until the process ends, so that a viewer may outlive main.
static std::vector<KeptLine>& Kept() {
    static auto& lines = *new std::vector<KeptLine>;
    return lines;
}

void Keep(const Vec3& from, const Vec3& to, const Color& color, float seconds) {
    Kept().push_back({from, to, color, seconds});
}

void Advance(float seconds) {
    // A line kept for 0 seconds goes at the next call, even when no time went by.
    std::erase_if(Kept(), [seconds](KeptLine& line) { return (line.Left -= seconds) <= 0; });
}

Viewer::Viewer() {
    ++viewers;
}

Viewer::~Viewer() {
    if (--viewers == 0) Kept().clear();
}

const std::vector<KeptLine>& Viewer::Lines() const {
    return Kept();
}

void Viewer::AddTo(DrawList& list) const {
    for (const KeptLine& line : Kept()) list.Line(line.From, line.To, line.Tint);
}

}  // namespace engine::DebugDraw
