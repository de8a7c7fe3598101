#pragma once

#include "city/graph/Components.h"
#include "engine/entities/EntityManager.h"

namespace city::TrafficNodes {

// A lane or sub node that no path leaves yet.
Entity Create(EntityManager& entities, const Vec3& position, const Quat& rotation,
              const TrafficNodeSettingsComponent& settings = {});

}  // namespace city::TrafficNodes
