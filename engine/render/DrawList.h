#pragma once

#include "engine/render/Rgb.h"

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

enum class ShapeKind : uint8_t { Line, Arrow, Polygon, Disc, Text };

struct DrawShape {
    ShapeKind Kind;
    Color Tint;
    float Size;             // metres: width of a line or arrow, radius of a disc, height of a text
    uint32_t First, Count;  // its points; a text has one, and its letters at the same index of their own table
    uint32_t Letters;
};

// What is to be seen, as data in world metres: a window shows it, a test reads it, a Picture keeps it.
//
//   DrawList list;
//   list.SetLayer(1);
//   list.Line(from, to, Rgb(0xFFFFFF), 0.15f);
//
// Sizes are metres. Size 0 looks the same from any distance: the thinnest line, a small label, a dot.
class DrawList {
public:
    // Where the shapes that follow go. Higher layers cover lower ones; within a layer, later shapes cover earlier ones.
    void SetLayer(int layer) { layer_ = layer; }

    void Line(const Vec3& from, const Vec3& to, const Color& color, float width = 0);
    void Line(std::span<const Vec3> points, const Color& color, float width = 0);
    void Arrow(const Vec3& from, const Vec3& to, const Color& color, float width = 0);  // its tip is at `to`
    void Polygon(std::span<const Vec3> corners, const Color& color);                    // filled; need not be convex
    void Disc(const Vec3& center, float radius, const Color& color);                    // filled, lies flat
    void Text(const Vec3& center, std::string_view text, const Color& color, float height = 0);

    void Append(const DrawList& other);  // each shape in its layer

    const std::map<int, std::vector<DrawShape>>& Layers() const { return layers_; }
    std::span<const Vec3> Points(const DrawShape& shape) const { return {&points_[shape.First], shape.Count}; }
    std::string_view Text(const DrawShape& shape) const { return texts_[shape.Letters]; }
    size_t Count() const;
    bool IsEmpty() const { return points_.empty(); }
    void Clear();

private:
    void Add(ShapeKind kind, std::span<const Vec3> points, const Color& color, float size);

    int layer_ = 0;
    std::map<int, std::vector<DrawShape>> layers_;
    std::vector<Vec3> points_;
    std::vector<std::string> texts_;
};

}  // namespace engine
