/*
 * Helpers shared by particles and trails: SpriteOf packs a look into an instance whose Place the
 * caller must fill in, and TowardsEye tells which way it should face.
 */
#pragma once

#include "engine/render/MeshList.h"

namespace engine {

// A sprite without a place, in one colour.
inline DrawnInstance SpriteOf(SpriteShape shape, const Color& color, float glow, bool addsLight) {
    const auto style = static_cast<int>(shape) * DrawnInstance::FirstShapeBit + (addsLight ? DrawnInstance::AddsLight : 0);
    return {
        .Tint = PackTint(color), .Glow = PackShare(glow), .Opacity = PackShare(color.A), .Style = static_cast<uint8_t>(style)};
}

// 1 m long.
inline Vec3 TowardsEye(const Camera& eyes, const Vec3& from) {
    // Without perspective all lines of sight are parallel.
    return eyes.OrthographicSize ? eyes.Rotation * -Forward : NormalizedSafe(eyes.Position - from);
}

}  // namespace engine
