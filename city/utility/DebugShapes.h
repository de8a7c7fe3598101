#pragma once

#include "city/City.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Maths.h"

#include <array>

// Shapes made of debug lines. A duration of 0 is one frame.

namespace city::BoxCastExtension {

struct Box {
    Vec3 origin;
    // Seen from the origin, and already turned. Each corner of the back lies opposite one of these.
    Vec3 localFrontTopLeft, localFrontTopRight, localFrontBottomLeft, localFrontBottomRight;

    Box(const Vec3& origin, const Vec3& halfExtents, const Quat& orientation = Identity);
    void Rotate(const Quat& orientation);  // further

    // In the world: front top left, top right, bottom right, bottom left; then the back in the same order.
    std::array<Vec3, 8> Corners() const;
};

void DrawBox(const Box& box, const Color& color, float duration = 0);
// A box on its way: where it starts, where it ends, and the ways of its corners.
void DrawBoxCastBox(const Vec3& origin, const Vec3& halfExtents, const Quat& orientation, const Vec3& direction, float distance,
                    const Color& color, float duration = 0);
// The centre of a swept box where it hit.
inline Vec3 CastCenterOnCollision(const Vec3& origin, const Vec3& direction, float hitInfoDistance) {
    return origin + Normalized(direction) * hitInfoDistance;
}

}  // namespace city::BoxCastExtension

namespace city::DebugLine {

// Its barbs lie flat.
void DrawSlimArrow(const Vec3& startPoint, const Quat& rotation, const Color& color, float arrowLength = 3,
                   float arrowWidth = 0.8f, float arrowAngle = 40);
void DrawSlimArrow(const Vec3& start, const Vec3& direction, const Color& color, float arrowLength = 3, float arrowWidth = 0.8f,
                   float arrowAngle = 40);

}  // namespace city::DebugLine

namespace city::VectorExtensions {

void DebugDrawSquare(const Square& square, const Color& color, float duration = 0);

}  // namespace city::VectorExtensions
