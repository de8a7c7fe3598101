/*
 * Builds boxes, swept boxes, arrows and squares out of single debug lines. A Box keeps its centre
 * and four turned front offsets, from which Corners derives all eight corners. DrawBox and
 * DrawBoxCastBox both rely on the order of those corners, and the sweep is two boxes plus a line
 * between each pair of like corners.
 */
#include "city/utility/DebugShapes.h"

#include "engine/render/DebugDraw.h"

namespace city {

BoxCastExtension::Box::Box(const Vec3& center, const Vec3& half, const Quat& orientation)
    : origin(center),
      localFrontTopLeft(-half.x, half.y, -half.z),
      localFrontTopRight(half.x, half.y, -half.z),
      localFrontBottomLeft(-half.x, -half.y, -half.z),
      localFrontBottomRight(half.x, -half.y, -half.z) {
    // The offsets start out along the axes and are turned only here, so the constructor and later
    // calls share one path.
    Rotate(orientation);
}

void BoxCastExtension::Box::Rotate(const Quat& orientation) {
    // Only the offsets turn, so the box spins about its origin, and repeated calls add up.
    for (Vec3* corner : {&localFrontTopLeft, &localFrontTopRight, &localFrontBottomLeft, &localFrontBottomRight})
        *corner = orientation * *corner;
}

std::array<Vec3, 8> BoxCastExtension::Box::Corners() const {
    // Negating a front offset gives the diagonally opposite back corner: minus bottom right is the
    // back's top left. That keeps the back in the front's order, with corner i + 4 behind corner
    // i.
    return {origin + localFrontTopLeft,    origin + localFrontTopRight,    origin + localFrontBottomRight,
            origin + localFrontBottomLeft, origin - localFrontBottomRight, origin - localFrontBottomLeft,
            origin - localFrontTopLeft,    origin - localFrontTopRight};
}

void BoxCastExtension::DrawBox(const Box& box, const Color& color, float duration) {
    const auto corners = box.Corners();
    for (int i = 0; i < 4; ++i) {
        // Wraps 3 to 0 to close each face. Each round draws one front edge, one back edge and the
        // edge joining them, twelve in all.
        const int next = (i + 1) % 4;
        DebugDraw::Line(corners[i], corners[next], color, duration);
        DebugDraw::Line(corners[4 + i], corners[4 + next], color, duration);
        DebugDraw::Line(corners[i], corners[4 + i], color, duration);
    }
}

void BoxCastExtension::DrawBoxCastBox(const Vec3& origin, const Vec3& halfExtents, const Quat& orientation,
                                      const Vec3& direction, float distance, const Color& color, float duration) {
    const Box start(origin, halfExtents, orientation);
    // The direction is normalised on the way, so its length does not stretch the sweep; only the
    // distance counts.
    const Box end(CastCenterOnCollision(origin, direction, distance), halfExtents, orientation);
    for (int i = 0; i < 8; ++i) DebugDraw::Line(start.Corners()[i], end.Corners()[i], color, duration);
    DrawBox(start, color, duration);
    DrawBox(end, color, duration);
}

void DebugLine::DrawSlimArrow(const Vec3& startPoint, const Quat& rotation, const Color& color, float arrowLength,
                              float arrowWidth, float arrowAngle) {
    const Vec3 tip = startPoint + rotation * Forward * arrowLength;
    // Points from the tip back to the start, so turning it by the angle to either side gives the
    // two barbs.
    const Vec3 back = Normalized(startPoint - tip) * arrowWidth;
    DebugDraw::Line(startPoint, tip, color);
    for (const float angle : {arrowAngle, -arrowAngle}) DebugDraw::Ray(tip, AngleAxis(angle, Up) * back, color);
}
void DebugLine::DrawSlimArrow(const Vec3& start, const Vec3& direction, const Color& color, float arrowLength, float arrowWidth,
                              float arrowAngle) {
    // The direction only sets where the arrow points; its length comes from arrowLength.
    DrawSlimArrow(start, LookRotation(direction), color, arrowLength, arrowWidth, arrowAngle);
}

void VectorExtensions::DebugDrawSquare(const Square& square, const Color& color, float duration) {
    const auto corners = square.Corners();
    for (int i = 0; i < 4; ++i) DebugDraw::Line(corners[i], corners[(i + 1) % 4], color, duration);
}

}  // namespace city
