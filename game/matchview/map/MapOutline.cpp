#include "game/matchview/MapOutline.h"

namespace game {

namespace {

constexpr float Inset = 0.88f;  // half a mark stays inside

float Cross(Vec2 a, Vec2 b) { return a.x * b.y - a.y * b.x; }

}  // namespace

bool MapOutline::FitsCircle() const {
    return std::ranges::all_of(Corners, [](Vec2 corner) { return glm::length(corner) <= 1; });
}

MapOutline MapOutline::Round() {
    constexpr int Corners = 32;
    MapOutline outline;
    for (int i = 0; i < Corners; ++i) {
        const float angle = 2 * Pi * static_cast<float>(i) / Corners;
        outline.Corners.push_back(Vec2(std::sin(angle), std::cos(angle)) * Inset);
    }
    return outline;
}

MapOutline MapOutline::Square() { return {{{-Inset, -Inset}, {-Inset, Inset}, {Inset, Inset}, {Inset, -Inset}}}; }

std::optional<Vec2> FirstCrossing(Vec2 from, Vec2 to, std::span<const Vec2> polygon) {
    std::optional<float> first;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Vec2 way = to - from, side = polygon[(i + 1) % polygon.size()] - polygon[i], gap = polygon[i] - from;
        const float slant = Cross(way, side);
        if (slant == 0) continue;  // side by side
        const float alongWay = Cross(gap, side) / slant, alongSide = Cross(gap, way) / slant;
        const bool isCrossed = alongWay >= 0 && alongWay <= 1 && alongSide >= 0 && alongSide <= 1;
        if (isCrossed && alongWay < first.value_or(INFINITY)) first = alongWay;
    }
    return first ? std::optional(from + (to - from) * *first) : std::nullopt;
}

}  // namespace game
