#pragma once

#include "engine/render/DrawList.h"
#include "engine/render/Text.h"

namespace engine {

// Where world points lie in a picture: a parallel projection, in pixels from the upper left.
struct PictureCamera {
    Vec3 Right{1, 0, 0}, Up{0, 0, 1};  // of the picture
    Vec2 UpperLeft{0, 0};              // metres along these two
    float PixelsPerMetre = 1;

    Vec2 PixelsAlong(const Vec3& way) const { return Vec2(Dot(Right, way), -Dot(Up, way)) * PixelsPerMetre; }
    Vec2 PixelAt(const Vec3& point) const {
        return Vec2(Dot(Right, point) - UpperLeft.x, UpperLeft.y - Dot(Up, point)) * PixelsPerMetre;
    }
};

struct Edge {
    Vec2 From, To;
};

// The area that a shape covers, in pixels, bounded by edges.
struct Outline {
    uint32_t First, Count;  // its edges
    Color Tint;
    Vec2 Low, High;
};

// Turns shapes into outlines.
class Outlines {
public:
    // Texts get a rim in the colour of the background, so that they can be read on top of anything.
    Outlines(const PictureCamera& camera, const Color& background) : camera_(camera), background_(background) {}

    void Add(const DrawList& list, const DrawShape& shape);
    const std::vector<Outline>& All() const { return outlines_; }
    const Edge* EdgesOf(const Outline& outline) const { return &edges_[outline.First]; }

private:
    Vec2 SideOf(const Vec3& from, const Vec3& to, float width) const;
    void AddArea(std::span<const Vec2> corners);
    void AddStroke(std::span<const Vec2> points, std::span<const Vec2> sides);
    void AddLine(std::span<const Vec3> points, float width);
    void AddArrow(const Vec3& from, const Vec3& to, float width);
    void AddDisc(const Vec3& center, float radius);
    void AddText(Vec2 center, const TextBlock& text, float height, bool isRim);
    void Finish(const Color& color);

    PictureCamera camera_;
    Color background_;
    std::vector<Outline> outlines_;
    std::vector<Edge> edges_;
    std::vector<Vec2> points_, sides_, corners_;  // kept between calls
};

}  // namespace engine
