#pragma once

#include "city/pedestrians/Configs.h"

namespace city {

// Applies the first request by the table, or drops it, and moves the second one up. True when it was an accepted Reset, after
// which the pedestrian is to walk on.
bool ApplyNextState(const CommonStateData& table, StateComponent& now, NextStateComponent& next);

}  // namespace city
