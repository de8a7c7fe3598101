/*
 * Records shapes for later drawing, grouped by layer. The points of all shapes share one array and
 * the texts another, and each shape holds only indices into them, so a list can grow or be joined
 * to another without pointers to repair. The drawing methods all end in Add, which files the shape
 * under the current layer.
 */
#include "engine/render/DrawList.h"

namespace engine {

void DrawList::Add(ShapeKind kind, std::span<const Vec3> points, const Color& color, float size) {
    const auto first = static_cast<uint32_t>(points_.size());
    points_.insert(points_.end(), points.begin(), points.end());
    // Letters is the index that the next text will get. It means something only for a Text, which
    // adds its string right after this.
    layers_[layer_].push_back({.Kind = kind,
                               .Tint = color,
                               .Size = size,
                               .First = first,
                               .Count = static_cast<uint32_t>(points.size()),
                               .Letters = static_cast<uint32_t>(texts_.size())});
}

void DrawList::Line(const Vec3& from, const Vec3& to, const Color& color, float width) {
    Add(ShapeKind::Line, std::array{from, to}, color, width);
}

void DrawList::Line(std::span<const Vec3> points, const Color& color, float width) {
    // One point makes no line, so it leaves no shape behind.
    if (points.size() >= 2) Add(ShapeKind::Line, points, color, width);
}

void DrawList::Arrow(const Vec3& from, const Vec3& to, const Color& color, float width) {
    Add(ShapeKind::Arrow, std::array{from, to}, color, width);
}

void DrawList::Polygon(std::span<const Vec3> corners, const Color& color) {
    if (corners.size() >= 3) Add(ShapeKind::Polygon, corners, color, 0);
}

void DrawList::Disc(const Vec3& center, float radius, const Color& color) { Add(ShapeKind::Disc, {&center, 1}, color, radius); }

void DrawList::Text(const Vec3& center, std::string_view text, const Color& color, float height) {
    Add(ShapeKind::Text, {&center, 1}, color, height);
    texts_.emplace_back(text);
}

void DrawList::Append(const DrawList& other) {
    for (const auto& [layer, shapes] : other.layers_) {
        std::vector<DrawShape>& all = layers_[layer];
        for (DrawShape shape : shapes) {
            // The sizes are those from before the insertions below: with 10 points here, a shape
            // that began at point 4 of the other list begins at 14.
            shape.First += static_cast<uint32_t>(points_.size());
            shape.Letters += static_cast<uint32_t>(texts_.size());
            all.push_back(shape);
        }
    }
    points_.insert(points_.end(), other.points_.begin(), other.points_.end());
    texts_.insert(texts_.end(), other.texts_.begin(), other.texts_.end());
}

size_t DrawList::Count() const {
    size_t count = 0;
    for (const auto& [layer, shapes] : layers_) count += shapes.size();
    return count;
}

void DrawList::Clear() {
    layers_.clear();
    points_.clear();
    texts_.clear();
}

}  // namespace engine
