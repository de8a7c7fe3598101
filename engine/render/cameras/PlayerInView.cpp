/*
 * Tells how much of a wall's point to leave out, 1 being all, within a cone that widens from the
 * eye towards the chest.
 */
#include "engine/render/PlayerInView.h"

namespace engine {

float PlayerInView::ShareLeftOut(const Vec3& wall, const Vec3& eye) const {
    const Vec3 way = Chest() - eye;
    const float share = Dot(wall - eye, way) / std::max(LengthSquared(way), 1e-6f), radius = Opening * share;
    if (radius <= 0 || Dot(Feet - wall, Flat(way)) < 0 || wall.y < Feet.y + Outline) return 0;
    return 1 - glm::smoothstep(SoftFrom * radius, radius, Distance(wall, eye + way * share));
}

}  // namespace engine
