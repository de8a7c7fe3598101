#pragma once

#include "engine/render/PlayerInView.h"

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace engine {

// What houses hide from the eye. They stand on the ground, so whatever is behind one and lower is hidden: for each direction
// around the eye it is enough to know how steep one has to look up, and from which distance on.
class Horizon {
public:
    // Walls nearer than `clipped` may be left out of the picture in part, so they hide nothing. Nor do houses that are cut open
    // for the player.
    void Begin(const Vec3& eye, float clipped = 0, const std::optional<PlayerInView>& player = {});
    // Something solid from the ground to its top, in x and z; clockwise or not.
    void Add(std::span<const Vec2> outline, float top);
    void Finish();  // before the first question

    bool IsEmpty() const { return isEmpty_; }
    // Whether all of a ball, or of a box along the axes, is behind houses.
    bool Hides(const Vec3& center, float radius) const { return Hides(center, radius, center.y + radius); }
    bool Hides(const Vec3& center, const Vec3& size) const;

private:
    // One for each pixel or so of a wide view.
    static constexpr int Columns = 4096, Rings = 22;
    static constexpr float FirstRing = 6, RingGrowth = 1.25f;  // metres; each is so many times as far as the one before
    static constexpr float NoLimit = -1e9f;

    bool IsCutOpen(std::span<const Vec2> outline) const;
    static int RingWithin(float distance);  // the last one that begins no farther away; -1: none
    bool Hides(const Vec3& center, float radius, float top) const;
    bool Covers(float from, float to, int ring, float slope) const;

    Vec3 eye_{0, 0, 0};
    float clipped_ = 0;
    std::optional<PlayerInView> player_;
    bool isEmpty_ = true;
    std::vector<std::array<float, Columns>> slopes_;  // by ring: what is farther away and not as steep is hidden
};

}  // namespace engine
