#pragma once

#include "engine/base/Peer.h"
#include "engine/render/DrawList.h"

// Lines that explain what the code is doing: a car's path, a ray that hit. Main thread only.
// The layer "debug" shows them. They are kept only while it is on or a Viewer lives; otherwise a call costs next to nothing.
namespace engine::DebugDraw {

bool IsSeen();

struct KeptLine {
    Vec3 From, To;
    Color Tint;
    float Left;  // seconds
};

void Keep(const Vec3& from, const Vec3& to, const Color& color, float seconds);

// Stays for `seconds` of game time; 0 is this frame.
inline void Line(const Vec3& from, const Vec3& to, const Color& color = Rgb(0xFFFFFF), float seconds = 0) {
    if (IsSeen()) Keep(from, to, color, seconds);
}
inline void Ray(const Vec3& from, const Vec3& way, const Color& color = Rgb(0xFFFFFF), float seconds = 0) {
    Line(from, from + way, color, seconds);
}

// The frame loop says how much game time went by; lines whose time is over vanish.
void Advance(float seconds);

// Reads the lines, for a test or a tool. When the last one leaves, all lines are forgotten.
class Viewer {
public:
    Viewer();
    ~Viewer();
    Viewer(const Viewer&) = delete;
    Viewer& operator=(const Viewer&) = delete;

    const std::vector<KeptLine>& Lines() const;  // those there are now
    void AddTo(DrawList& list) const;            // on the list's current layer
};

}  // namespace engine::DebugDraw
