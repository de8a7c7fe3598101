#include "game/generator/BlockBorderPoint.h"
#include "game/generator/CityGen.h"

namespace game {

void BlockBorderPoint::create_connecting_routes() {}
void CityGen::SpawnVehicles() {}
void CityGen::ConnectPedestrianNodes() {}

}  // namespace game
