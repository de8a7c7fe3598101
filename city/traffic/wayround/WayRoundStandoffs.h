#pragma once

#include "city/traffic/wayround/WayRoundRoad.h"

namespace city {

// Whether a car has stood for long beside its lane, as after a way round something that led it towards others.
bool IsStuckBesideLane(const EntityManager& entities, const PathGraph& graph, Entity car);

// When it stands face to face with somebody, each would wait for the other for ever. So it gives up its way and backs up into
// its lane, or else the other one makes room. If neither can, it is taken away as soon as nobody sees it.
void EndStandoff(const WayRoundRoad& road, Entity car);

}  // namespace city
