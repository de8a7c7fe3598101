#include "city/graph/TrafficNodes.h"

#include "city/core/CullComponents.h"
#include "engine/entities/Transforms.h"

namespace city {

Entity TrafficNodes::Create(EntityManager& entities, const Vec3& position, const Quat& rotation,
                            const TrafficNodeSettingsComponent& settings) {
    // All at once: a city has a hundred thousand of them.
    static const ComponentSet components = [] {
        ComponentSet set = CullComponentsExtension::GetComponentSet();
        for (const ComponentType* type : {&TypeOf<TrafficNodeComponent>(), &TypeOf<TrafficNodeSettingsComponent>(),
                                          &TypeOf<TrafficNodeCapacityComponent>(), &TypeOf<TrafficNodeAvailableTag>(),
                                          &TypeOf<PathConnectionElement>(), &TypeOf<LocalTransform>(), &TypeOf<LocalToWorld>()})
            set.Add(*type);
        return set;
    }();
    const Entity node = entities.Create(components);
    if (settings.TrafficNodeType != TrafficNodeType::Default) entities.Add<TrafficNodeAvailableComponent>(node);
    entities.Set(node, settings);
    entities.Set(node, LocalTransform{.Position = position, .Rotation = rotation});
    entities.Set(node, LocalToWorld{.Position = position, .Rotation = rotation});
    return node;
}

}  // namespace city
