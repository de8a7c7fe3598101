#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <cstdint>

namespace city::SnapUtils {

// Drops an object onto what lies below it (or below the sky above it): the nearest surface, or that of one object.
void SnapToSurface(SceneObject& object, uint32_t snapLayerMask, float surfaceOffset = 0, bool includeRotation = false,
                   const SceneObject* customSnapObject = nullptr);

}  // namespace city::SnapUtils
