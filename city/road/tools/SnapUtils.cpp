#include "city/road/tools/SnapUtils.h"

#include "engine/physics/Queries.h"

namespace city {

void SnapUtils::SnapToSurface(SceneObject& object, uint32_t snapLayerMask, float surfaceOffset, bool includeRotation,
                              const SceneObject* customSnapObject) {
    const Vec3 above = object.Position() + Up * 100.0f;
    for (const Hit& hit : CastRayAll(above, -Up, Endless, {.Layers = snapLayerMask, .Triggers = false})) {
        if (customSnapObject && hit.Object != customSnapObject) continue;
        const Vec3 target = hit.Point + Up * surfaceOffset;
        if (includeRotation && target != object.Position()) {
            object.SetRotation(LookRotation(Cross(object.Right(), hit.Normal)));
        }
        object.SetPosition(target);
        return;
    }
}

}  // namespace city
