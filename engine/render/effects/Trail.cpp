/*
 * Draws a ribbon behind a moving object. OnLateFrame records where the object was, oldest point
 * first, and drops points that are past their time. AddTo turns each pair of neighbours into one
 * sprite whose width, colour and opacity follow the age of the points. The points must stay in
 * order of time, since the search for expired ones relies on it.
 */
#include "engine/render/Effects.h"
#include "engine/render/effects/Sprites.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(Trail) {
    field.Order(1000);  // after those that move its object
    field("time", &Trail::time).Range(0.01, 600).Unit("s").Help("After which a point has vanished");
    field("width", &Trail::width).Range(0, 100).Unit("m");
    field("endWidth", &Trail::endWidth).Range(0, 100).Unit("m");
    field("color", &Trail::color);
    field("endColor", &Trail::endColor);
    field("glow", &Trail::glow).Range(0, 1);
    field("addsLight", &Trail::addsLight);
}

void Trail::OnLateFrame() {
    constexpr float ShortestStep = 0.05f;  // metres
    const Point head{Owner().Position(), GetStage().Time.Now().Elapsed};
    // The last point follows the object until it is a step away from the one before it.
    if (points_.size() >= 2 && Distance(points_.end()[-2].Position, points_.back().Position) < ShortestStep) points_.pop_back();
    points_.push_back(head);
    const auto living = std::ranges::lower_bound(points_, head.Time - static_cast<double>(time), {}, &Point::Time);
    // One expired point stays, so that the ribbon still reaches back to its full age instead of
    // losing a whole step at once.
    if (living != points_.begin()) points_.erase(points_.begin(), living - 1);
}

void Trail::AddTo(MeshList& list, double now) const {
    struct Rib {
        Vec3 Position, Side;
        Color Tint;
    };
    const auto ribAt = [&](size_t i) {
        // 0 at the object and 1 at the end; the limit holds the expired point at 1.
        const float age = std::clamp(static_cast<float>(now - points_[i].Time) / time, 0.0f, 1.0f);
        // Taken across both neighbours, so two strips that meet at a point share the same side
        // there and leave no gap. The first and last points use their only neighbour.
        const Vec3 &at = points_[i].Position,
                   way = points_[std::min(i + 1, points_.size() - 1)].Position - points_[i ? i - 1 : 0].Position;
        return Rib{at,
                   NormalizedSafe(Cross(TowardsEye(list.Eyes(), at), way)) * (Lerp(width, endWidth, age) / 2),
                   {Lerp(color.R, endColor.R, age), Lerp(color.G, endColor.G, age), Lerp(color.B, endColor.B, age),
                    Lerp(color.A, endColor.A, age)}};
    };
    std::vector<DrawnInstance> sprites;
    for (size_t i = 1; i < points_.size(); ++i) {
        const float length = Distance(points_[i - 1].Position, points_[i].Position);
        if (!(length > 0) || !list.Sees(points_[i].Position, length + std::max(width, endWidth))) continue;
        const Rib newer = ribAt(i), older = ribAt(i - 1);
        DrawnInstance& sprite = sprites.emplace_back(SpriteOf(SpriteShape::Ribbon, newer.Tint, glow, addsLight));
        // The foot lies at the newer point and the tip at the older, each with its own side.
        sprite.Place = {newer.Side, older.Position - newer.Position, older.Side, newer.Position};
        // Replaces the newer point's opacity, which SpriteOf had put here.
        sprite.Opacity = PackShare(older.Tint.A);
    }
    if (!sprites.empty()) list.AddSprites(sprites, sprites[sprites.size() / 2].Place.Position);
}

}  // namespace engine
