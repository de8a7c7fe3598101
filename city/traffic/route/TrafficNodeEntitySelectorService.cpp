#include "city/traffic/TrafficNodeEntitySelectorService.h"

#include "city/core/CullComponents.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/graph/Components.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficNodeEntitySelectorService) { field.Base<EntitySceneSelectorServiceBase>(); }

void TrafficNodeEntitySelectorService::OnCreate() {
    if (const SceneObject* button = prefab ? nullptr : Assets::LoadTemplate("City/WorldButton"))
        prefab = button->Get<WorldInteractView>();
    EntitySceneSelectorServiceBase::OnCreate();
}

// Until a lane is culled for the first time, all its tags are on.
std::vector<Entity> TrafficNodeEntitySelectorService::GetSceneEntities(EntityManager& entities) const {
    return Query<On<TrafficNodeSettingsComponent, LocalToWorld, InViewOfCameraTag>, NotOn<CulledEventTag>>(entities).Snapshot();
}

std::vector<TrafficNodeEntitySelectorService::NextNodeData> TrafficNodeEntitySelectorService::GetNextEntities(Entity node) {
    std::vector<NextNodeData> next;
    for (const PathConnectionElement& way : DefaultWorldUtils::EntityManager().TryGet<PathConnectionElement>(node))
        if (way.ConnectedNodeEntity) next.push_back({way.ConnectedNodeEntity, way.GlobalPathIndex, way.GlobalPathIndex});
    return next;
}

}  // namespace city
