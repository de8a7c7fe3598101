#pragma once

#include "city/pedestrians/Configs.h"

#include <optional>

namespace city {

// After how many seconds somebody who was frightened there and then screams, if at all.
std::optional<float> DrawScream(const ScaryTriggerConfig& config, float now, int entityIndex, const Vec3& position);

}  // namespace city
