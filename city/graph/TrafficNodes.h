#pragma once

#include "city/graph/Components.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

namespace city::TrafficNodes {

// A lane or sub node that no path leaves yet.
inline Entity Create(EntityManager& entities, const Vec3& position, const Quat& rotation,
                     const TrafficNodeSettingsComponent& settings = {}) {
    const Entity node =
        entities.Create(TrafficNodeComponent(), settings, TrafficNodeCapacityComponent(), TrafficNodeAvailableComponent(),
                        TrafficNodeAvailableTag(), LocalTransform{.Position = position, .Rotation = rotation},
                        LocalToWorld{.Position = position, .Rotation = rotation});
    entities.Add<PathConnectionElement>(node);
    return node;
}

}  // namespace city::TrafficNodes
