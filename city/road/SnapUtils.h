#pragma once

#include "city/road/PointerRay.h"
#include "engine/scene/SceneObject.h"

#include <cstdint>

namespace city::SnapUtils {

// The layers with surfaces among these. The colliders of nodes are there for the road tools.
uint32_t OnlySurfaces(uint32_t layers);

// Drops an object onto what lies below it (or below the sky above it): the nearest surface, or that of one object.
void SnapToSurface(SceneObject& object, uint32_t snapLayerMask, float surfaceOffset = 0, bool includeRotation = false,
                   const SceneObject* customSnapObject = nullptr);

// Where a tool's pointer meets the ground: hills, or a plane where there are none.
std::optional<Vec3> GroundAt(const PointerRay& pointer, float heightOfPlane = 0);

struct MeshHit {
    SceneObject* Object;
    Vec3 Point;
};
// The nearest triangle of the meshes that are drawn on these layers, with or without a collider. It tries them one by one,
// which suits a tool's pointer and nothing faster.
std::optional<MeshHit> CastAtMeshes(const Stage& stage, const PointerRay& pointer, uint32_t layers);

}  // namespace city::SnapUtils
