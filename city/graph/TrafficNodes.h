#pragma once

#include "city/graph/Components.h"
#include "engine/entities/EntityManager.h"

namespace engine {
class Baker;
}

namespace city::TrafficNodes {

// A lane or sub node that no path leaves yet.
Entity Create(EntityManager& entities, const Vec3& position, const Quat& rotation,
              const TrafficNodeSettingsComponent& settings = {});

struct Lane {
    int Index = 0;
    bool IsExternal = false;
};
// Has a lane watched for cars: it gets a TrafficNodeAvailableComponent. Any baker may ask, before or after that of the node.
void Watch(Baker& baker, const TrafficNode& node, Lane lane);

}  // namespace city::TrafficNodes
