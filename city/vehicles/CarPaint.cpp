#include "city/vehicles/CarPaint.h"

#include "city/core/EntityPools.h"
#include "engine/render/MeshComponents.h"
#include "engine/render/MeshRenderer.h"

namespace city {

Color PaintOf(const EntityManager& entities, Entity car) {
    if (const auto* tint = entities.TryGet<MeshTint>(car)) return tint->Value;
    const auto* mesh = entities.TryGet<MeshReference>(car);
    if (mesh) return UsualPaint(mesh->Mesh, static_cast<uint32_t>(car.Index));
    const auto* link = entities.TryGet<SceneObjectLink>(car);
    const auto* hull = link && link->Object ? link->Object->GetInChildren<MeshRenderer>() : nullptr;
    return hull ? hull->tint : Color{1, 1, 1, 1};
}

}  // namespace city
