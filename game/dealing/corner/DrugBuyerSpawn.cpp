#include "game/dealing/corner/DrugBuyerSpawn.h"

#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(DrugBuyerSpawn) {
    field("spawnpoints", &DrugBuyerSpawn::spawnpoints);
    field("buyer", &DrugBuyerSpawn::buyer);
    field("dealerForHire", &DrugBuyerSpawn::dealerForHire);
}
ROOM_CALLS(DrugBuyerSpawn) { calls.Add<&DrugBuyerSpawn::SetPointCurrentPlayer>(); }

void DrugBuyerSpawn::SetPlayer(int32_t) {}
void DrugBuyerSpawn::SetPointCurrentPlayer(int32_t, const RoomMessage&) {}
void DrugBuyerSpawn::StartSpawning() {}
void DrugBuyerSpawn::RequestStartSpawning() {}
void DrugBuyerSpawn::StopSpawning() {}
void DrugBuyerSpawn::DestroyAllSpawnedCustomers() {}

}  // namespace game
